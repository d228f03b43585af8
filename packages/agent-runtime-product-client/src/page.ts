/** What the page makes product records with, where replies reach it without the shell. */

// Only pages need these.
export { runtimeFailureDisplay, type RuntimeFailureDisplay } from './failure-display.ts'
export { productWorkspaceActivity, validateWorkspaceActivity } from './workspace-activity.ts'

export { fileIdentityKey, fileReferenceKey, validateFileIdentity, validateFileReference } from './file-reference.ts'
export { FileQueryProtocolError } from './file-query-rules.ts'
export {
  captureFilePreparation,
  validateFileEntry,
  validateFileInspection,
  validateFilePage,
  validateFileRead,
} from './file-query-validation.ts'
export {
  validateFileContentDescriptor,
  validateFileContentRef,
  validateFilePresentationPreview,
} from './file-content-descriptor.ts'
export { fileReferenceFromWire, fileReferenceToWire, fileSourceToWire } from './file-reference-wire.ts'
export {
  AgentFileQueryError,
  decodeFileContentDescriptor,
  decodeFileEntry,
  decodeFilePage,
  decodeFileRead,
  fileInspectRequest,
  fileListRequest,
  fileReadRequest,
} from './file-query-wire.ts'

export { decodeAgentLedgerCursor, encodeCursor } from './ledger-cursor.ts'
export { productContextBranch, productConversation, productParticipant } from './conversations.ts'
export { decodeRecord, decodeRecordPage, domainEvent, ledgerRecord, outputFrame } from './ledger-records.ts'
export { normalizeRuntimeFailureInfo } from './runtime-failure.ts'
export { productProjectTaskTarget, projectTaskTargetFromEvent } from './project-tasks.ts'

export { decodeConversationBootstrapFrame } from './bootstrap-frame.ts'
export {
  decodeConversationReadBootstrapPartsWithChecksum,
  decodeConversationReadBootstrapWithChecksum,
  decodeProjectionWindowWithChecksum,
  decodeProjectionWithChecksum,
  isSupportedProjectionSnapshotSchema,
  productProjection,
  projectionHydrationContentRefs,
} from './projection.ts'
export {
  projectedArtifact,
  projectedContextCompaction,
  projectedContextCompactionStatus,
  projectedInteraction,
  projectedMessage,
  projectedStreamOutput,
  projectedTool,
} from './projection-contents.ts'
export {
  projectedActivity,
  projectedRun,
  projectedRunFailure,
  validateActivityRunGraph,
  waitReason,
} from './activity-run-graph.ts'
