/*
 * Derives the types of the device's commands from the Protobuf services, so that requests and
 * answers aren't written out a second time. A command names a service method. `RequestOf` looks up
 * that method's input and `AnswerTo` its output in `Methods`, and `Call` makes a function type of
 * the two. Commands that depart from this pattern, by having no payload, an optional one or other
 * fields, are written as methods. `AgentCommands` takes in the whole set, so failures reject here
 * too.
 */
import type { DescMessage, MessageInitShape, MessageShape } from '@bufbuild/protobuf'
import type { ChannelProductService } from '@quillstead/agent-protocol/channel_product_services'
import type { EvolutionService } from '@quillstead/agent-protocol/evolution_services'
import type { LocalHostedClientService } from '@quillstead/agent-protocol/local_hosted_client'
import type { LocalHostedSharingService } from '@quillstead/agent-protocol/local_hosted_sharing'
import type { LocalReplicaMaintenanceService } from '@quillstead/agent-protocol/local_replica_maintenance'
import type {
  AutomationService,
  McpService,
  SkillService,
  TerminalService,
} from '@quillstead/agent-protocol/local_runtime'
import type { StandingGoalService } from '@quillstead/agent-protocol/standing_goal'
import type { PlainMessage } from '../plain-message.ts'

/** What is the device's own affair: it gets the page's request as it is, and the page its answer. */
export interface DeviceServiceCommands
  extends SkillCommands, EvolutionCommands, AutomationCommands, StandingGoalCommands, McpCommands, TerminalCommands {
  /**
   * The type argument is the one link between a command and its service method. The names needn't
   * match, but the argument must be a key of `Methods`, or it doesn't compile.
   */
  agent_runtime_channel_binding_create: Call<'channelCreate'>
  agent_runtime_hosted_status(): AnswerTo<'hostedStatus'>
  /**
   * Takes its fields at the top level, without a `request`. It answers the same type as
   * `agent_runtime_hosted_status`, so a page can treat both answers alike.
   */
  agent_runtime_hosted_configure(payload: {
    enabled: boolean
    expectedPreferenceRevision: string
  }): AnswerTo<'hostedStatus'>
  agent_runtime_hosted_sharing: Call<'hostedSharing'>
  agent_runtime_local_replica_maintenance: Call<'replicaMaintenance'>
}

export interface SkillCommands {
  /**
   * The payload may be left out altogether, which `Call` wouldn't allow. `PayloadOf` is then a
   * tuple with an optional element, and `KeyOfAny` drops the undefined, so `FieldOf` still gives
   * `request`.
   */
  agent_runtime_skill_list(payload?: { request: RequestOf<'skillList'> }): AnswerTo<'skillList'>
  agent_runtime_skill_inspect: Call<'skillInspect'>
  agent_runtime_skill_inspect_presentation: Call<'skillInspectPresentation'>
  agent_runtime_skill_list_resources: Call<'skillListResources'>
  agent_runtime_skill_read_resource: Call<'skillReadResource'>
  agent_runtime_skill_import_archive: Call<'skillImportArchive'>
  agent_runtime_skill_set_availability: Call<'skillSetAvailability'>
  /**
   * For previews the words change places: `skill_preview_create` belongs to `skillCreatePreview`.
   * Look at the argument and don't derive one name from the other.
   */
  agent_runtime_skill_preview_create: Call<'skillCreatePreview'>
  agent_runtime_skill_preview_get: Call<'skillGetPreview'>
  agent_runtime_skill_preview_list: Call<'skillListPreviews'>
  agent_runtime_skill_preview_update: Call<'skillUpdatePreview'>
  agent_runtime_skill_preview_inspect: Call<'skillInspectPreview'>
  agent_runtime_skill_preview_read_resource: Call<'skillReadPreviewResource'>
  agent_runtime_skill_preview_save: Call<'skillSavePreview'>
  agent_runtime_skill_preview_install: Call<'skillInstallPreview'>
  agent_runtime_skill_preview_archive: Call<'skillArchivePreview'>
}

export interface EvolutionCommands {
  agent_runtime_evolution_inspect_agent: Call<'evolutionInspectAgent'>
  agent_runtime_evolution_checkout_agent_memory_workspace: Call<'evolutionCheckoutAgentMemoryWorkspace'>
  agent_runtime_evolution_save_agent_memory_workspace: Call<'evolutionSaveAgentMemoryWorkspace'>
  agent_runtime_evolution_checkout_agent_memory: Call<'evolutionCheckoutAgentMemory'>
  agent_runtime_evolution_save_agent_memory_draft: Call<'evolutionSaveAgentMemoryDraft'>
  agent_runtime_evolution_submit_agent_memory_draft_batch: Call<'evolutionSubmitAgentMemoryDraftBatch'>
  agent_runtime_evolution_list_agent_memory_draft_batches: Call<'evolutionListAgentMemoryDraftBatches'>
  agent_runtime_evolution_review_agent_memory_draft_batch: Call<'evolutionReviewAgentMemoryDraftBatch'>
  agent_runtime_evolution_confirm_agent_memory_draft_batch: Call<'evolutionConfirmAgentMemoryDraftBatch'>
  agent_runtime_evolution_revoke_agent_memory: Call<'evolutionRevokeAgentMemory'>
  agent_runtime_evolution_permanently_forget_agent_memory: Call<'evolutionPermanentlyForgetAgentMemory'>
  agent_runtime_evolution_get_agent_memory_erasure: Call<'evolutionGetAgentMemoryErasure'>
  agent_runtime_evolution_list_agent_instincts: Call<'evolutionListAgentInstincts'>
  agent_runtime_evolution_set_agent_instinct_lifecycle: Call<'evolutionSetAgentInstinctLifecycle'>
  /**
   * The method's name says evolution twice, the command's once.
   */
  agent_runtime_evolution_approve_proposal: Call<'evolutionApproveEvolutionProposal'>
  agent_runtime_evolution_reject_proposal: Call<'evolutionRejectEvolutionProposal'>
  agent_runtime_evolution_get_growth_profile: Call<'evolutionGetGrowthProfile'>
  agent_runtime_evolution_save_growth_profile: Call<'evolutionSaveGrowthProfile'>
  agent_runtime_evolution_request_dream: Call<'evolutionRequestDream'>
  agent_runtime_evolution_list_dream_requests: Call<'evolutionListDreamRequests'>
  agent_runtime_evolution_list_dream_models: Call<'evolutionListDreamModels'>
}

export interface AutomationCommands {
  /**
   * Sends no request, so it is written as a method with `AnswerTo` alone. `Call` would demand a
   * payload.
   */
  agent_runtime_automation_list(): AnswerTo<'automationList'>
  agent_runtime_automation_get: Call<'automationGet'>
  agent_runtime_automation_create: Call<'automationCreate'>
  agent_runtime_automation_replace: Call<'automationReplace'>
  agent_runtime_automation_change_status: Call<'automationChangeStatus'>
  agent_runtime_automation_delete: Call<'automationDelete'>
  agent_runtime_automation_enqueue_now: Call<'automationEnqueueNow'>
}

export interface StandingGoalCommands {
  /**
   * Even the list wants a `request` here, unlike the lists of automations and of MCP servers.
   */
  agent_runtime_standing_goal_list: Call<'standingGoalList'>
  agent_runtime_standing_goal_get: Call<'standingGoalGet'>
  agent_runtime_standing_goal_create: Call<'standingGoalCreate'>
  agent_runtime_standing_goal_replace: Call<'standingGoalReplace'>
  agent_runtime_standing_goal_change_status: Call<'standingGoalChangeStatus'>
  agent_runtime_standing_goal_confirm_completion: Call<'standingGoalConfirmCompletion'>
  agent_runtime_standing_goal_delete: Call<'standingGoalDelete'>
}

export interface McpCommands {
  agent_runtime_mcp_list(): AnswerTo<'mcpList'>
  agent_runtime_mcp_read_component: Call<'mcpReadComponent'>
  agent_runtime_mcp_materialize_component: Call<'mcpMaterializeComponent'>
  agent_runtime_mcp_create: Call<'mcpCreate'>
  agent_runtime_mcp_set_enabled: Call<'mcpSetEnabled'>
  agent_runtime_mcp_set_tools: Call<'mcpSetTools'>
  agent_runtime_mcp_set_credentials: Call<'mcpSetCredentials'>
  agent_runtime_mcp_remove: Call<'mcpRemove'>
  agent_runtime_mcp_probe: Call<'mcpProbe'>
  agent_runtime_mcp_inspect: Call<'mcpInspect'>
  agent_runtime_mcp_update_tool_access: Call<'mcpUpdateToolAccess'>
}

export interface TerminalCommands {
  /**
   * `TerminalCall` differs from `Call` by the optional `diagnostic` beside the request. It isn't
   * part of the Protobuf message.
   */
  agent_runtime_terminal_session_open: TerminalCall<'terminalOpen'>
  agent_runtime_terminal_session_list: TerminalCall<'terminalList'>
  agent_runtime_terminal_session_select: TerminalCall<'terminalSelect'>
  /** Its pieces of output come in base64. */
  agent_runtime_terminal_session_read(payload: Diagnosed<'terminalRead'>): Omit<AnswerTo<'terminalRead'>, 'chunks'> & {
    /**
     * `Omit` first takes away the message's own `chunks`. A plain intersection would demand both
     * shapes of them at once. The cursor is unknown, so a page can't read its fields without a
     * check.
     */
    chunks: { cursor: unknown; dataBase64: string }[]
  }
  agent_runtime_terminal_session_write: TerminalCall<'terminalWrite'>
  agent_runtime_terminal_session_resize: TerminalCall<'terminalResize'>
  agent_runtime_terminal_session_close: TerminalCall<'terminalClose'>
}

/**
 * An intersection, since its keys are those of all the services together. A union would leave just
 * the names that they have in common, and `keyof Methods` would refuse nearly everything. A name
 * in two services would get both descriptors merged into one type, so names have to differ between
 * services. A new service must be added here before a command can name its methods.
 */
type Methods = (typeof AutomationService)['method'] &
  (typeof ChannelProductService)['method'] &
  (typeof EvolutionService)['method'] &
  (typeof LocalHostedClientService)['method'] &
  (typeof LocalHostedSharingService)['method'] &
  (typeof LocalReplicaMaintenanceService)['method'] &
  (typeof McpService)['method'] &
  (typeof SkillService)['method'] &
  (typeof StandingGoalService)['method'] &
  (typeof TerminalService)['method']

/**
 * For example, `Call<'mcpProbe'>` is a function from `{ request: RequestOf<'mcpProbe'> }` to
 * `AnswerTo<'mcpProbe'>`. `PayloadOf` and `AnswerOf` read such a property just as they read a
 * method.
 */
type Call<Method extends keyof Methods> = (payload: { request: RequestOf<Method> }) => AnswerTo<Method>

type TerminalCall<Method extends keyof Methods> = (payload: Diagnosed<Method>) => AnswerTo<Method>

/**
 * The diagnostic lies beside the request and not within it, so the request keeps the shape of its
 * Protobuf message.
 */
interface Diagnosed<Method extends keyof Methods> {
  request: RequestOf<Method>
  /** Which panel asks, and how often it has. The shell writes it down. */
  diagnostic?: { readonly surfaceId: string; readonly sequence: number }
}

/**
 * `MessageInitShape` is what `create` of Protobuf-ES accepts, and there fields may be left out. A
 * forgotten field is therefore no compile error. Without a message as input the result is `never`,
 * which shows only where someone tries to build the payload.
 */
export type RequestOf<Method extends keyof Methods> = Methods[Method] extends { input: infer Input extends DescMessage }
  ? MessageInitShape<Input>
  : never

/**
 * Uses the full `MessageShape` and not the init shape, as an answer has its fields filled in.
 * `PlainMessage` then turns it into the type that pages see. The command for reading a terminal
 * changes this result once more.
 */
type AnswerTo<Method extends keyof Methods> = Methods[Method] extends { output: infer Output extends DescMessage }
  ? PlainMessage<MessageShape<Output>>
  : never
