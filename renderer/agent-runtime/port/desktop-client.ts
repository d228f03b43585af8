import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import type {
  ProductConversationCatalogChangeV2,
  ProductConversationCatalogPageV2,
} from '@quillstead/types/conversation-catalog'
import type { ProductConversationPage } from '@quillstead/types/conversations'
import type { ProductCoordinationProjectPage } from '@quillstead/types/coordination-projects'
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import type { ProductFilePort } from '@quillstead/types/product-file-port'
import type { ContentRef } from '@quillstead/types/product-record'
import type { CatalogListOptions } from '@quillstead/types/product-requests'
import type { WorkspaceActivityPage } from '@quillstead/types/workspace-activity'
import { type ArtifactFileCommands, createArtifactFileCommands } from './artifact-files.ts'
import { cancellableRead } from './cancellable-read.ts'
import { DESKTOP_STREAMS } from './desktop-streams.ts'
import { createDeviceCommands, type DeviceCommands } from './device-commands.ts'
import { AgentRuntimeProductOperationUnavailableError } from './errors.ts'
import { patientInvoke } from './patient-invoke.ts'
import type { AgentRuntimeProductPort, StandingGoalPort } from './product-port.ts'
import { type StreamBridge, subscriptionStream } from './subscription-stream.ts'

/**
 * The page's client of the agent on this device. It doesn't wait until that is ready: whoever reads or sends does so
 * before. What the shell answers comes back unchanged.
 */
export interface DesktopAgentRuntimeClient extends AgentRuntimeProductPort, DeviceCommands, ArtifactFileCommands {
  listConversations(options?: object): Promise<ProductConversationPage>
  workspaceActivity(workspaceIds: Iterable<string>): Promise<WorkspaceActivityPage>
  listConversationCatalogV2(options: CatalogListOptions): Promise<ProductConversationCatalogPageV2>
  listCoordinationProjects(options?: object): Promise<ProductCoordinationProjectPage>
  /** For content that belongs to no conversation. */
  readTenantContent(reference: ContentRef): Promise<Uint8Array>
  /** Rejects whatever only other services offer. */
  operationUnavailable(operation: string): Promise<never>
}

export interface DesktopClientDependencies extends StreamBridge {
  standingGoals: StandingGoalPort
}

export function createDesktopAgentRuntimeClient({
  standingGoals,
  ...bridge
}: DesktopClientDependencies): DesktopAgentRuntimeClient {
  const { invoke } = bridge
  const send = patientInvoke(invoke)

  /** An operation that sends its arguments under these names. */
  function sends<Arguments extends unknown[], Answer>(command: string, ...names: NamesOf<NoInfer<Arguments>>) {
    return (...values: Arguments): Promise<Answer> =>
      send(command, withoutAbsent(Object.fromEntries(names.map((name, index) => [name, values[index]]))))
  }

  const read = <Answer>(command: string, payload: object, signal?: AbortSignal) =>
    cancellableRead<Answer>(invoke, command, withoutAbsent(payload), signal)

  const operationUnavailable = async (operation: string) => {
    throw new AgentRuntimeProductOperationUnavailableError(operation)
  }

  return {
    ...createDeviceCommands(invoke),
    ...createArtifactFileCommands(invoke),
    ...standingGoals,
    files: createFilePort(read),

    createConversation: sends('agent_runtime_product_create_conversation', 'request', 'idempotencyKey'),
    getConversation: (conversationId, { signal } = {}) =>
      read('agent_runtime_product_get_conversation', { conversationId }, signal),
    acknowledgeConversationSeenThrough: sends(
      'agent_runtime_product_acknowledge_conversation_seen_through',
      'conversationId',
      'request',
    ),
    listProjectTasks: (projectId, conversationId, options = {}) =>
      invoke('agent_runtime_product_list_project_tasks', { projectId, conversationId, options }),
    archiveConversation: sends('agent_runtime_product_archive_conversation', ...CONVERSATION_WRITE),
    setConversationTitle: sends('agent_runtime_product_set_conversation_title', ...CONVERSATION_WRITE),
    getConversationProjection: (conversationId, preferredSnapshotId, { signal } = {}) =>
      read('agent_runtime_product_get_projection', { conversationId, preferredSnapshotId }, signal),
    getConversationProjectionWindow: (conversationId, { signal, ...options }) =>
      read('agent_runtime_product_get_projection_window', { conversationId, options: withoutAbsent(options) }, signal),
    getConversationReadBootstrap: (conversationId, { signal, ...options } = {}) =>
      read('agent_runtime_product_get_read_bootstrap', { conversationId, options: withoutAbsent(options) }, signal),
    forkConversationContext: sends('agent_runtime_product_fork_conversation_context', ...CONVERSATION_WRITE),
    activateContextBranch: sends(
      'agent_runtime_product_activate_context_branch',
      'conversationId',
      'branchId',
      'request',
      'idempotencyKey',
    ),
    listConversations: (options = {}) => invoke('agent_runtime_product_list_conversations', { options }),
    workspaceActivity: (workspaceIds) =>
      invoke('agent_runtime_product_workspace_activity', { workspaceIds: [...workspaceIds] }),
    listConversationCatalogV2: sends('agent_runtime_product_list_conversation_catalog_v2', 'options'),
    listCoordinationProjects: (options = {}) => invoke('agent_runtime_product_list_coordination_projects', { options }),

    submitMessage: sends('agent_runtime_product_submit_message', ...CONVERSATION_WRITE),
    editAndResubmitMessage: sends(
      'agent_runtime_product_edit_and_resubmit_message',
      'conversationId',
      'targetMessageId',
      'request',
      'idempotencyKey',
    ),
    retractMessage: sends(
      'agent_runtime_product_retract_message',
      'conversationId',
      'messageId',
      'request',
      'idempotencyKey',
    ),

    retryRun: sends('agent_runtime_product_retry_run', 'conversationId', 'sourceRunId', 'request', 'idempotencyKey'),
    resumeRun: sends('agent_runtime_product_resume_run', 'runId', 'request', 'idempotencyKey'),
    cancelRun: sends('agent_runtime_product_cancel_run', 'runId', 'request', 'idempotencyKey'),
    enqueueRunControl: sends('agent_runtime_product_enqueue_run_control', 'runId', 'request', 'idempotencyKey'),
    getInteraction: sends('agent_runtime_product_get_interaction', 'interactionId'),
    respondInteraction: sends(
      'agent_runtime_product_respond_interaction',
      'interactionId',
      'request',
      'idempotencyKey',
    ),
    cancelInteraction: sends('agent_runtime_product_cancel_interaction', 'interactionId', 'request', 'idempotencyKey'),

    getArtifact: sends('agent_runtime_product_get_artifact', 'artifactId'),
    listArtifacts: (conversationId, options = {}) =>
      invoke('agent_runtime_product_list_artifacts', { conversationId, options }),

    listResourceChildren: (conversationId, options = {}) =>
      invoke('agent_runtime_product_list_resource_children', { conversationId, options }),
    mutateResourceNode: sends('agent_runtime_product_mutate_resource_node', ...CONVERSATION_WRITE),
    createResourceFile: sends('agent_runtime_product_create_resource_file', ...CONVERSATION_WRITE),
    commitResourceChangeSet: sends('agent_runtime_product_commit_resource_change_set', ...CONVERSATION_WRITE),
    beginFileEdit: sends('agent_runtime_product_begin_file_edit', ...CONVERSATION_WRITE),
    resumeFileEdit: sends('agent_runtime_product_resume_file_edit', 'conversationId', 'sessionId'),
    applyFileEdits: sends('agent_runtime_product_apply_file_edits', ...FILE_EDIT_WRITE),
    finalizeFileEdit: sends('agent_runtime_product_finalize_file_edit', ...FILE_EDIT_WRITE),
    abortFileEdit: sends('agent_runtime_product_abort_file_edit', ...FILE_EDIT_WRITE),

    putContent: sends('agent_runtime_product_put_content', 'request', 'idempotencyKey'),
    importContent: () => operationUnavailable('importContent'),
    attachContent: () => operationUnavailable('attachContent'),
    readContent: async (reference, signal, conversationId) =>
      asBytes(await read('agent_runtime_product_read_content', { reference, conversationId }, signal)),
    readTenantContent: async (reference) => asBytes(await invoke('agent_runtime_product_read_content', { reference })),
    operationUnavailable,

    listRecords: (conversationId, cursor, limit, { signal } = {}) =>
      read('agent_runtime_product_list_records', { conversationId, cursor, limit }, signal),
    subscribeRecords: (conversationId, cursor, signal, { onConnected } = {}) =>
      subscriptionStream<ProductLedgerRecord>(bridge, {
        kind: DESKTOP_STREAMS.records,
        payload: { conversationId, cursor },
        signal,
        onConnected,
      }),
    subscribeConversationCatalog: (signal) => subscriptionStream(bridge, { kind: DESKTOP_STREAMS.catalog, signal }),
    subscribeConversationCatalogV2: (lifecycle, signal) =>
      subscriptionStream<ProductConversationCatalogChangeV2>(bridge, {
        kind: DESKTOP_STREAMS.catalogV2,
        payload: { lifecycle },
        signal,
      }),
  }
}

const CONVERSATION_WRITE = ['conversationId', 'request', 'idempotencyKey'] as const
const FILE_EDIT_WRITE = ['conversationId', 'sessionId', 'request', 'idempotencyKey'] as const

/** One for each argument. */
type NamesOf<Arguments extends unknown[]> = { [Index in keyof Arguments]: string }

type Read = <Answer>(command: string, payload: object, signal?: AbortSignal) => Promise<Answer>

function createFilePort(read: Read): ProductFilePort {
  return {
    listFiles: (target, query, { signal } = {}) => read('agent_runtime_product_list_files', { target, query }, signal),
    inspectFile: (target, file, { signal, refreshReference } = {}) =>
      read('agent_runtime_product_inspect_file', { target, file, refreshReference }, signal),
    readFile: (target, query, { signal } = {}) => read('agent_runtime_product_read_file', { target, query }, signal),
    openFile: (target, file, { signal, includePreview } = {}) =>
      read('agent_runtime_product_open_file', { target, file, includePreview }, signal),
    // Its users may keep or change the bytes.
    readContent: async (target, file, reference, { signal } = {}) =>
      Uint8Array.from(
        await read<Uint8Array>('agent_runtime_product_read_file_content', { target, file, reference }, signal),
      ),
  }
}

function asBytes(answer: Uint8Array | readonly number[]): Uint8Array {
  return answer instanceof Uint8Array ? answer : Uint8Array.from(answer)
}
