import type { DeviceProductControlPlane } from '@quillstead/native-device-host/control-plane/product-control-plane'
import type { BackgroundDeviceRuntime } from '@quillstead/native-device-host/runtime/background-device-runtime'
import type { RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'
import { COMMANDS } from '../command-names.ts'
import { assertEmptyPayload } from '../empty-payload.ts'
import type { Payload, Routes } from '../handler-state.ts'

export interface RuntimeServiceRouteDependencies {
  runtime: Pick<BackgroundDeviceRuntime, 'runtimeServiceClient' | 'productContext'>
  controlPlane: Pick<DeviceProductControlPlane, 'configureHostedResident'>
  /** Has the supervisor look for due automations now. */
  wakeAutomations(): void
}

/** Commands that are the device's own affair: it gets the page's request as it is, and the page its answer. */
export function runtimeServiceRoutes({
  runtime,
  controlPlane,
  wakeAutomations,
}: RuntimeServiceRouteDependencies): Routes {
  async function call(method: keyof RuntimeServiceClient, request: unknown, options?: object): Promise<unknown> {
    const passOn = runtime.runtimeServiceClient()[method] as (request: unknown, options?: object) => Promise<unknown>
    return passOn(request, options)
  }

  const requestTo: Record<CallKind, (method: keyof RuntimeServiceClient, payload: Payload) => Promise<unknown>> = {
    plain: (method, { request }) => call(method, request),
    long: (method, { request }) => call(method, request, { deadlineMs: 30_000 }),
    hosted: (method, { request }) => call(method, request, { deadlineMs: 120_000 }),
    async keyed(method, { request }) {
      const { idempotencyKey } = request as { idempotencyKey: unknown }
      return call(method, request, { idempotencyKey })
    },
    async scheduling(method, { request }) {
      const answer = await call(method, request)
      wakeAutomations()
      return answer
    },
  }

  return [
    ...CALLS.map(
      ([command, method, kind = 'plain']) => [command, (payload: Payload) => requestTo[kind](method, payload)] as const,
    ),
    [COMMANDS.SKILL_LIST, ({ request }) => call('skillList', request ?? {})],
    [
      COMMANDS.AUTOMATION_LIST,
      (payload) => {
        assertEmptyPayload(payload)
        return call('automationList', {})
      },
    ],
    [COMMANDS.HOSTED_STATUS, () => call('hostedStatus', {})],
    [
      COMMANDS.HOSTED_CONFIGURE,
      ({ enabled, expectedPreferenceRevision }) =>
        controlPlane.configureHostedResident({
          deviceId: runtime.productContext().deviceId,
          runtimeClient: runtime.runtimeServiceClient(),
          enabled: enabled as boolean,
          expectedPreferenceRevision: expectedPreferenceRevision as string,
        }),
    ],
  ]
}

/** `keyed` requests carry an idempotency key, `scheduling` ones may make an automation due. */
type CallKind = 'plain' | 'long' | 'hosted' | 'keyed' | 'scheduling'

const CALLS: readonly (readonly [command: string, method: keyof RuntimeServiceClient, kind?: CallKind])[] = [
  [COMMANDS.SKILL_INSPECT, 'skillInspect'],
  [COMMANDS.SKILL_INSPECT_PRESENTATION, 'skillInspectPresentation'],
  [COMMANDS.SKILL_LIST_RESOURCES, 'skillListResources'],
  [COMMANDS.SKILL_READ_RESOURCE, 'skillReadResource'],
  [COMMANDS.SKILL_IMPORT_ARCHIVE, 'skillImportArchive', 'long'],
  [COMMANDS.SKILL_SET_AVAILABILITY, 'skillSetAvailability'],
  [COMMANDS.SKILL_PREVIEW_CREATE, 'skillCreatePreview', 'long'],
  [COMMANDS.SKILL_PREVIEW_GET, 'skillGetPreview'],
  [COMMANDS.SKILL_PREVIEW_LIST, 'skillListPreviews'],
  [COMMANDS.SKILL_PREVIEW_UPDATE, 'skillUpdatePreview', 'long'],
  [COMMANDS.SKILL_PREVIEW_INSPECT, 'skillInspectPreview'],
  [COMMANDS.SKILL_PREVIEW_READ_RESOURCE, 'skillReadPreviewResource'],
  [COMMANDS.SKILL_PREVIEW_SAVE, 'skillSavePreview', 'long'],
  [COMMANDS.SKILL_PREVIEW_INSTALL, 'skillInstallPreview', 'long'],
  [COMMANDS.SKILL_PREVIEW_ARCHIVE, 'skillArchivePreview'],
  [COMMANDS.EVOLUTION_INSPECT_AGENT, 'evolutionInspectAgent'],
  [COMMANDS.EVOLUTION_CHECKOUT_AGENT_MEMORY_WORKSPACE, 'evolutionCheckoutAgentMemoryWorkspace'],
  [COMMANDS.EVOLUTION_SAVE_AGENT_MEMORY_WORKSPACE, 'evolutionSaveAgentMemoryWorkspace', 'keyed'],
  [COMMANDS.EVOLUTION_CHECKOUT_AGENT_MEMORY, 'evolutionCheckoutAgentMemory'],
  [COMMANDS.EVOLUTION_SAVE_AGENT_MEMORY_DRAFT, 'evolutionSaveAgentMemoryDraft', 'keyed'],
  [COMMANDS.EVOLUTION_SUBMIT_AGENT_MEMORY_DRAFT_BATCH, 'evolutionSubmitAgentMemoryDraftBatch', 'keyed'],
  [COMMANDS.EVOLUTION_LIST_AGENT_MEMORY_DRAFT_BATCHES, 'evolutionListAgentMemoryDraftBatches'],
  [COMMANDS.EVOLUTION_REVIEW_AGENT_MEMORY_DRAFT_BATCH, 'evolutionReviewAgentMemoryDraftBatch'],
  [COMMANDS.EVOLUTION_CONFIRM_AGENT_MEMORY_DRAFT_BATCH, 'evolutionConfirmAgentMemoryDraftBatch', 'keyed'],
  [COMMANDS.EVOLUTION_REVOKE_AGENT_MEMORY, 'evolutionRevokeAgentMemory', 'keyed'],
  [COMMANDS.EVOLUTION_PERMANENTLY_FORGET_AGENT_MEMORY, 'evolutionPermanentlyForgetAgentMemory', 'keyed'],
  [COMMANDS.EVOLUTION_GET_AGENT_MEMORY_ERASURE, 'evolutionGetAgentMemoryErasure'],
  [COMMANDS.EVOLUTION_LIST_AGENT_INSTINCTS, 'evolutionListAgentInstincts'],
  [COMMANDS.EVOLUTION_SET_AGENT_INSTINCT_LIFECYCLE, 'evolutionSetAgentInstinctLifecycle', 'keyed'],
  [COMMANDS.EVOLUTION_APPROVE_PROPOSAL, 'evolutionApproveEvolutionProposal', 'keyed'],
  [COMMANDS.EVOLUTION_REJECT_PROPOSAL, 'evolutionRejectEvolutionProposal', 'keyed'],
  [COMMANDS.EVOLUTION_GET_GROWTH_PROFILE, 'evolutionGetGrowthProfile'],
  [COMMANDS.EVOLUTION_SAVE_GROWTH_PROFILE, 'evolutionSaveGrowthProfile'],
  [COMMANDS.EVOLUTION_REQUEST_DREAM, 'evolutionRequestDream'],
  [COMMANDS.EVOLUTION_LIST_DREAM_REQUESTS, 'evolutionListDreamRequests'],
  [COMMANDS.EVOLUTION_LIST_DREAM_MODELS, 'evolutionListDreamModels'],
  [COMMANDS.AUTOMATION_GET, 'automationGet'],
  [COMMANDS.AUTOMATION_CREATE, 'automationCreate', 'scheduling'],
  [COMMANDS.AUTOMATION_REPLACE, 'automationReplace', 'scheduling'],
  [COMMANDS.AUTOMATION_CHANGE_STATUS, 'automationChangeStatus', 'scheduling'],
  [COMMANDS.AUTOMATION_DELETE, 'automationDelete', 'scheduling'],
  [COMMANDS.AUTOMATION_ENQUEUE_NOW, 'automationEnqueueNow', 'scheduling'],
  [COMMANDS.STANDING_GOAL_LIST, 'standingGoalList'],
  [COMMANDS.STANDING_GOAL_GET, 'standingGoalGet'],
  [COMMANDS.STANDING_GOAL_CREATE, 'standingGoalCreate'],
  [COMMANDS.STANDING_GOAL_REPLACE, 'standingGoalReplace'],
  [COMMANDS.STANDING_GOAL_CHANGE_STATUS, 'standingGoalChangeStatus'],
  [COMMANDS.STANDING_GOAL_CONFIRM_COMPLETION, 'standingGoalConfirmCompletion'],
  [COMMANDS.STANDING_GOAL_DELETE, 'standingGoalDelete'],
  [COMMANDS.HOSTED_SHARING, 'hostedSharing', 'hosted'],
  [COMMANDS.LOCAL_REPLICA_MAINTENANCE, 'replicaMaintenance', 'hosted'],
]
