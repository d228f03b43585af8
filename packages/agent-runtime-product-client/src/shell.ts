/** What the shell makes product records with. It is built as a module of its own, so this list is all that it offers. */
export { AgentRuntimeProductProtocolError } from './scalars.ts'
export { decodeCommandAck, decodeConversation, decodeConversationPage, decodeInteraction } from './conversations.ts'
export {
  decodeConversationReadBootstrapPartsWithChecksum,
  decodeConversationReadBootstrapRpcWithChecksum,
  decodeConversationReadBootstrapWithChecksum,
  decodeProjectionWindowWithChecksum,
  decodeProjectionWithChecksum,
} from './projection.ts'
export { decodeRecord, decodeRecordPage } from './ledger-records.ts'
export { decodeArtifact, decodeArtifactPage } from './artifacts.ts'
export { decodeCoordinationProjectPage } from './coordination-projects.ts'
export { parseProjectTaskTarget } from '@quillstead/types/project-task-target'
export { decodeProjectTaskPage, preparedProjectTaskTargetMatches } from './project-tasks.ts'
export { decodeConversationCatalogPageV2, productConversationCatalogSummaryV2 } from './conversation-catalog.ts'
export {
  decodeEditCheckpointReceipt,
  decodeEditTerminalReceipt,
  decodeFileEditSession,
  decodeResourceChangeSetReceipt,
  decodeResourceMutationReceipt,
  decodeResourcePage,
} from './resources.ts'
export {
  decodeFileContentDescriptor,
  decodeFileEntry,
  decodeFilePage,
  decodeFileRead,
  fileIdentityRequest,
  fileInspectRequest,
  fileListRequest,
  fileReadRequest,
} from './file-query-wire.ts'
export { validateFileInspection, validateFilePage, validateFileRead } from './file-query-validation.ts'
export { validateFileContentDescriptor } from './file-content-descriptor.ts'
