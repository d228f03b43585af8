/**
 * What pages read and make product records with. Only what they import of it comes along: most of it without the
 * protocol's schemas, which only replies that reach a page without the shell need.
 */

// Only pages need these.
export { runtimeFailureDisplay, type RuntimeFailureDisplay } from './failure-display.ts'
export { activityKindFromEvent, projectTaskTargetFromEvent, type RunWait, runWaitFromEvent } from './event-readers.ts'
export { lenientContentRef } from './lenient-content-ref.ts'
export { validateWorkspaceActivity } from './workspace-activity.ts'
export { productWorkspaceActivity } from './workspace-activity-wire.ts'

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

export { decodeAgentLedgerCursor, encodeAgentLedgerCursor, encodeCursor } from './ledger-cursor.ts'
export { productContextBranch, productConversation, productParticipant } from './conversations.ts'
export { decodeRecord, decodeRecordPage, domainEvent, ledgerRecord, outputFrame } from './ledger-records.ts'
export { normalizeRuntimeFailureInfo, projectRecoveryErrorCode } from './runtime-failure.ts'
export { productProjectTaskTarget } from './project-tasks.ts'

export { decodeConversationBootstrapFrame } from './bootstrap-frame.ts'
export {
  decodeConversationReadBootstrapPartsWithChecksum,
  decodeConversationReadBootstrapWithChecksum,
  decodeProjectionWindowWithChecksum,
  decodeProjectionWithChecksum,
  productProjection,
} from './projection.ts'
export { projectionHydrationContentRefs } from './projection-content-refs.ts'
export { isSupportedProjectionSnapshotSchema } from './projection-schema.ts'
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
