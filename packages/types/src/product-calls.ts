import type { AgentRuntimeProductPort, DesktopCatalogPort } from './product-port.ts'

/**
 * The operations of the product port that are commands just as they are: each with the names under which its arguments
 * travel, in their order. By this table the page sends them, the shell hands them on, and its port takes them.
 */
export const PRODUCT_CALLS = {
  agent_runtime_product_create_conversation: ['createConversation', 'request', 'idempotencyKey'],
  agent_runtime_product_list_conversations: ['listConversations', 'options'],
  agent_runtime_product_workspace_activity: ['workspaceActivity', 'workspaceIds'],
  agent_runtime_product_list_conversation_catalog_v2: ['listConversationCatalogV2', 'options'],
  agent_runtime_product_acknowledge_conversation_seen_through: [
    'acknowledgeConversationSeenThrough',
    'conversationId',
    'request',
  ],
  agent_runtime_product_list_project_tasks: ['listProjectTasks', 'projectId', 'conversationId', 'options'],
  agent_runtime_product_list_coordination_projects: ['listCoordinationProjects', 'options'],
  agent_runtime_product_archive_conversation: ['archiveConversation', 'conversationId', 'request', 'idempotencyKey'],
  agent_runtime_product_set_conversation_title: ['setConversationTitle', 'conversationId', 'request', 'idempotencyKey'],
  agent_runtime_product_fork_conversation_context: [
    'forkConversationContext',
    'conversationId',
    'request',
    'idempotencyKey',
  ],
  agent_runtime_product_activate_context_branch: [
    'activateContextBranch',
    'conversationId',
    'branchId',
    'request',
    'idempotencyKey',
  ],

  agent_runtime_product_submit_message: ['submitMessage', 'conversationId', 'request', 'idempotencyKey'],
  agent_runtime_product_edit_and_resubmit_message: [
    'editAndResubmitMessage',
    'conversationId',
    'targetMessageId',
    'request',
    'idempotencyKey',
  ],
  agent_runtime_product_retract_message: ['retractMessage', 'conversationId', 'messageId', 'request', 'idempotencyKey'],

  agent_runtime_product_retry_run: ['retryRun', 'conversationId', 'sourceRunId', 'request', 'idempotencyKey'],
  agent_runtime_product_resume_run: ['resumeRun', 'runId', 'request', 'idempotencyKey'],
  agent_runtime_product_cancel_run: ['cancelRun', 'runId', 'request', 'idempotencyKey'],
  agent_runtime_product_enqueue_run_control: ['enqueueRunControl', 'runId', 'request', 'idempotencyKey'],
  agent_runtime_product_get_interaction: ['getInteraction', 'interactionId'],
  agent_runtime_product_respond_interaction: ['respondInteraction', 'interactionId', 'request', 'idempotencyKey'],
  agent_runtime_product_cancel_interaction: ['cancelInteraction', 'interactionId', 'request', 'idempotencyKey'],

  agent_runtime_product_get_artifact: ['getArtifact', 'artifactId'],
  agent_runtime_product_list_artifacts: ['listArtifacts', 'conversationId', 'options'],
  agent_runtime_product_list_resource_children: ['listResourceChildren', 'conversationId', 'options'],
  agent_runtime_product_mutate_resource_node: ['mutateResourceNode', 'conversationId', 'request', 'idempotencyKey'],
  agent_runtime_product_create_resource_file: ['createResourceFile', 'conversationId', 'request', 'idempotencyKey'],
  agent_runtime_product_commit_resource_change_set: [
    'commitResourceChangeSet',
    'conversationId',
    'request',
    'idempotencyKey',
  ],
  agent_runtime_product_begin_file_edit: ['beginFileEdit', 'conversationId', 'request', 'idempotencyKey'],
  agent_runtime_product_resume_file_edit: ['resumeFileEdit', 'conversationId', 'sessionId'],
  agent_runtime_product_apply_file_edits: [
    'applyFileEdits',
    'conversationId',
    'sessionId',
    'request',
    'idempotencyKey',
  ],
  agent_runtime_product_finalize_file_edit: [
    'finalizeFileEdit',
    'conversationId',
    'sessionId',
    'request',
    'idempotencyKey',
  ],
  agent_runtime_product_abort_file_edit: ['abortFileEdit', 'conversationId', 'sessionId', 'request', 'idempotencyKey'],
  agent_runtime_product_put_content: ['putContent', 'request', 'idempotencyKey'],
} as const satisfies Record<string, readonly [operation: keyof ProductOperations, ...names: string[]]>

type Calls = typeof PRODUCT_CALLS
type ProductOperations = Omit<AgentRuntimeProductPort, 'files'> & DesktopCatalogPort

/** Those operations, as the page has them. */
export type ProductCalls = Pick<ProductOperations, Calls[keyof Calls][0]>

/** Those operations as commands. */
export type ProductCallCommands = {
  [Command in keyof Calls]: Calls[Command] extends readonly [infer Operation extends keyof ProductCalls, ...infer Names]
    ? (
        payload: Named<Names, Required<Parameters<ProductCalls[Operation]>>>,
      ) => Awaited<ReturnType<ProductCalls[Operation]>>
    : never
}

/** The values under their names. What may be absent is for the operation to say. */
type Named<Names extends readonly unknown[], Values extends readonly unknown[]> = {
  [Index in Extract<keyof Names, `${number}`> as Names[Index] & string]?: Index extends keyof Values
    ? Values[Index]
    : never
}
