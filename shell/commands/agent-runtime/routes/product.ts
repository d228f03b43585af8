import type { ProductContext } from '@quillstead/native-device-host/runtime/background-device-runtime'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { COMMANDS } from '../command-names.ts'
import type { GetProductPort, Routes } from '../handler-state.ts'
import { localProjectDirectory } from '../project-directory.ts'

export interface ProductRouteDependencies {
  port: GetProductPort
  runtime: { productContext(): ProductContext }
  listProjectWorkspaces(): Promise<readonly WorkspaceRecord[]>
}

/** What pages do with conversations, runs, questions, artifacts and resources. The port tests every argument. */
export function productRoutes({ port, runtime, listProjectWorkspaces }: ProductRouteDependencies): Routes {
  return [
    [COMMANDS.PRODUCT_CREATE_CONVERSATION, (p) => port().createConversation(p.request, p.idempotencyKey)],
    [COMMANDS.PRODUCT_LIST_CONVERSATIONS, (p) => port().listConversations(p.options ?? {})],
    [COMMANDS.PRODUCT_WORKSPACE_ACTIVITY, (p) => port().workspaceActivity(p.workspaceIds)],
    [COMMANDS.PRODUCT_LIST_CONVERSATION_CATALOG_V2, (p) => port().listConversationCatalogV2(p.options)],
    [
      COMMANDS.PRODUCT_ACKNOWLEDGE_CONVERSATION_SEEN_THROUGH,
      (p) => port().acknowledgeConversationSeenThrough(p.conversationId, p.request),
    ],
    [
      COMMANDS.PRODUCT_LIST_PROJECT_TASKS,
      (p) => port().listProjectTasks(p.projectId, p.conversationId, p.options ?? {}),
    ],
    [COMMANDS.PRODUCT_LIST_COORDINATION_PROJECTS, (p) => port().listCoordinationProjects(p.options ?? {})],
    [COMMANDS.PRODUCT_RESUME_RUN, (p) => port().resumeRun(p.runId, p.request, p.idempotencyKey)],
    [COMMANDS.PRODUCT_CANCEL_RUN, (p) => port().cancelRun(p.runId, p.request, p.idempotencyKey)],
    [COMMANDS.PRODUCT_ENQUEUE_RUN_CONTROL, (p) => port().enqueueRunControl(p.runId, p.request, p.idempotencyKey)],
    [
      COMMANDS.PRODUCT_ARCHIVE_CONVERSATION,
      (p) => port().archiveConversation(p.conversationId, p.request, p.idempotencyKey),
    ],
    [
      COMMANDS.PRODUCT_SET_CONVERSATION_TITLE,
      (p) => port().setConversationTitle(p.conversationId, p.request, p.idempotencyKey),
    ],
    [COMMANDS.PRODUCT_PUT_CONTENT, (p) => port().putContent(p.request, p.idempotencyKey)],
    [COMMANDS.PRODUCT_SUBMIT_MESSAGE, (p) => port().submitMessage(p.conversationId, p.request, p.idempotencyKey)],
    [
      COMMANDS.PRODUCT_EDIT_AND_RESUBMIT_MESSAGE,
      (p) => port().editAndResubmitMessage(p.conversationId, p.targetMessageId, p.request, p.idempotencyKey),
    ],
    [COMMANDS.PRODUCT_RETRY_RUN, (p) => port().retryRun(p.conversationId, p.sourceRunId, p.request, p.idempotencyKey)],
    [
      COMMANDS.PRODUCT_FORK_CONVERSATION_CONTEXT,
      (p) => port().forkConversationContext(p.conversationId, p.request, p.idempotencyKey),
    ],
    [
      COMMANDS.PRODUCT_ACTIVATE_CONTEXT_BRANCH,
      (p) => port().activateContextBranch(p.conversationId, p.branchId, p.request, p.idempotencyKey),
    ],
    [
      COMMANDS.PRODUCT_RETRACT_MESSAGE,
      (p) => port().retractMessage(p.conversationId, p.messageId, p.request, p.idempotencyKey),
    ],
    [COMMANDS.PRODUCT_GET_INTERACTION, (p) => port().getInteraction(p.interactionId)],
    [COMMANDS.PRODUCT_GET_ARTIFACT, (p) => port().getArtifact(p.artifactId)],
    [COMMANDS.PRODUCT_LIST_ARTIFACTS, (p) => port().listArtifacts(p.conversationId, p.options ?? {})],
    [COMMANDS.PRODUCT_LIST_RESOURCE_CHILDREN, (p) => port().listResourceChildren(p.conversationId, p.options ?? {})],
    [
      COMMANDS.PRODUCT_MUTATE_RESOURCE_NODE,
      (p) => port().mutateResourceNode(p.conversationId, p.request, p.idempotencyKey),
    ],
    [
      COMMANDS.PRODUCT_CREATE_RESOURCE_FILE,
      (p) => port().createResourceFile(p.conversationId, p.request, p.idempotencyKey),
    ],
    [
      COMMANDS.PRODUCT_COMMIT_RESOURCE_CHANGE_SET,
      (p) => port().commitResourceChangeSet(p.conversationId, p.request, p.idempotencyKey),
    ],
    [COMMANDS.PRODUCT_BEGIN_FILE_EDIT, (p) => port().beginFileEdit(p.conversationId, p.request, p.idempotencyKey)],
    [COMMANDS.PRODUCT_RESUME_FILE_EDIT, (p) => port().resumeFileEdit(p.conversationId, p.sessionId)],
    [
      COMMANDS.PRODUCT_APPLY_FILE_EDITS,
      (p) => port().applyFileEdits(p.conversationId, p.sessionId, p.request, p.idempotencyKey),
    ],
    [
      COMMANDS.PRODUCT_FINALIZE_FILE_EDIT,
      (p) => port().finalizeFileEdit(p.conversationId, p.sessionId, p.request, p.idempotencyKey),
    ],
    [
      COMMANDS.PRODUCT_ABORT_FILE_EDIT,
      (p) => port().abortFileEdit(p.conversationId, p.sessionId, p.request, p.idempotencyKey),
    ],
    [
      COMMANDS.PRODUCT_RESPOND_INTERACTION,
      (p) => port().respondInteraction(p.interactionId, p.request, p.idempotencyKey),
    ],
    [
      COMMANDS.PRODUCT_CANCEL_INTERACTION,
      (p) => port().cancelInteraction(p.interactionId, p.request, p.idempotencyKey),
    ],
    [
      COMMANDS.PRODUCT_PROJECT_DIRECTORY,
      ({ after, workspaceId }) =>
        localProjectDirectory({
          context: runtime.productContext(),
          currentContext: () => runtime.productContext(),
          listWorkspaces: listProjectWorkspaces,
          after,
          workspaceId,
        }),
    ],
  ]
}
