import { FileQueryCoverage, FileQueryFailureCode, FileQueryScope } from '@quillstead/agent-protocol/file_query'
import { DeviceFailure } from './failure.ts'
import type { DeviceHandlers } from './handlers.ts'

/**
 * What this version can't hold yet, where "there is nothing" is the whole truth. Whatever would have to act is refused
 * by the server instead. A table of real handlers takes the place of its lines here.
 */
export const EMPTY_CAPABILITIES: DeviceHandlers = {
  listConversationArtifacts: () => ({}),
  getArtifact() {
    throw new DeviceFailure('ARTIFACT_NOT_FOUND', 'This artifact does not exist')
  },
  listCoordinationProjects: () => ({}),
  listResourceChildren: ({ conversationId }) => ({ conversationScopeId: conversationId, revision: 0n }),

  queryFiles: ({ scope }) => ({
    result: { case: 'page', value: { revision: 'empty', coverage: COVERAGE_OF_SCOPE[scope] } },
  }),
  inspectFile: () => FILES_UNSUPPORTED,
  resolveFileIdentity: () => FILES_UNSUPPORTED,
  readFileQuery: () => FILES_UNSUPPORTED,
  openFileQuery: () => FILES_UNSUPPORTED,

  skillList: () => ({}),
  skillListPreviews: () => ({}),
  mcpList: () => ({}),
  evolutionListAgentMemoryDraftBatches: () => ({}),
  evolutionListAgentInstincts: () => ({}),
  hostedStatus: () => ({}),

  automationList: () => ({}),
  // Asked all the time. No claims are ever handed out, so none can be acknowledged or fail.
  automationClaimDue: () => ({}),
}

const COVERAGE_OF_SCOPE = {
  [FileQueryScope.UNSPECIFIED]: FileQueryCoverage.UNSPECIFIED,
  [FileQueryScope.CONVERSATION]: FileQueryCoverage.PROJECTED_CONVERSATION,
  [FileQueryScope.PROJECT]: FileQueryCoverage.PROJECT_CHILDREN,
  [FileQueryScope.WORK]: FileQueryCoverage.WORK_CHILDREN,
}

const FILES_UNSUPPORTED = {
  result: {
    case: 'failure',
    value: { code: FileQueryFailureCode.UNSUPPORTED, message: 'Files are not available in this version' },
  },
} as const
