/*
 * Routes skill, evolution, automation, standing goal and hosting commands to the device's runtime
 * service. Most come from the `CALLS` table, which pairs a command with a client method and a
 * kind; the kind decides the options sent along and whether automations are woken afterwards. A
 * few routes are written out because they default, refuse or ignore the payload, or go to the
 * control plane. The client is fetched from the runtime for each command and is not kept.
 */
import type { DeviceProductControlPlane } from '@quillstead/native-device-host/control-plane/product-control-plane'
import type { BackgroundDeviceRuntime } from '@quillstead/native-device-host/runtime/background-device-runtime'
import type { RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'
import type { DeviceServiceCommands } from '@quillstead/types/desktop-commands/device-services'
import { assertEmptyPayload } from '../empty-payload.ts'
import type { Payload, Routes } from '../handler-state.ts'
import type { MethodLike } from '../method-like.ts'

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
  // The method is taken off the client and called without it as `this`, so methods named in
  // `CALLS` must work detached. Being async, `call` also turns a throw while getting the client
  // into a rejection.
  async function call(method: keyof RuntimeServiceClient, request: unknown, options?: object): Promise<unknown> {
    const passOn = runtime.runtimeServiceClient()[method] as (request: unknown, options?: object) => Promise<unknown>
    return passOn(request, options)
  }

  // Typed as a record over `CallKind`, so a new kind doesn't compile until it has a handler here.
  const requestTo: Record<CallKind, (method: keyof RuntimeServiceClient, payload: Payload) => Promise<unknown>> = {
    // No options are given, so the client gets undefined as its second argument.
    plain: (method, { request }) => call(method, request),
    // Allows 30 seconds. Importing an archive and creating, updating, saving or installing a
    // preview use it.
    long: (method, { request }) => call(method, request, { deadlineMs: 30_000 }),
    // Allows 120 seconds, four times the `long` deadline. Local replica maintenance uses it as
    // well as hosted sharing.
    hosted: (method, { request }) => call(method, request, { deadlineMs: 120_000 }),
    // Copies the key into the options and leaves the request whole: `{ idempotencyKey: 'k' }` is
    // sent with options `{ idempotencyKey: 'k' }`. A missing `request` rejects with a TypeError
    // before the client is called; a request without the key passes undefined as the key.
    async keyed(method, { request }) {
      const { idempotencyKey } = request as { idempotencyKey: unknown }
      return call(method, request, { idempotencyKey })
    },
    // The wake-up has to follow the awaited answer. Earlier, the supervisor could look before the
    // change was made; and when the client rejects, the line is never reached, so a refused change
    // wakes nobody.
    async scheduling(method, { request }) {
      const answer = await call(method, request)
      wakeAutomations()
      return answer
    },
  }

  // The annotation widens the literal tuples so that the kind may be absent. `['skillInspect']`
  // then reads as `plain`, and `['skillImportArchive', 'long']` keeps its own.
  const calls: [string, readonly [keyof RuntimeServiceClient, CallKind?]][] = Object.entries(CALLS)
  const routes = calls.map(([command, [method, kind = 'plain']]) => [
    command,
    (payload: Payload) => requestTo[kind](method, payload),
  ])
  // The written-out routes come after the spread, so they would win over a table entry for the
  // same command.
  return {
    ...(Object.fromEntries(routes) as Routes),
    // Listing may come without a request and then sends `{}`, where a `plain` entry would pass
    // undefined.
    agent_runtime_skill_list: ({ request }) => runtime.runtimeServiceClient().skillList(request ?? {}),
    // The payload check comes first, so a refused command never asks for the client. The list
    // itself is always requested with `{}`.
    agent_runtime_automation_list(payload) {
      assertEmptyPayload(payload)
      return runtime.runtimeServiceClient().automationList({})
    },
    // Ignores the payload: a page that sends a request still gets the status asked for with `{}`.
    agent_runtime_hosted_status: () => runtime.runtimeServiceClient().hostedStatus({}),
    // The page supplies only the switch and the revision it expects. The device id and the client
    // come from the runtime, so a page can't name another device. The casts only change types; the
    // values go on as sent.
    agent_runtime_hosted_configure: ({ enabled, expectedPreferenceRevision }) =>
      controlPlane.configureHostedResident({
        deviceId: runtime.productContext().deviceId,
        runtimeClient: runtime.runtimeServiceClient(),
        enabled: enabled as boolean,
        expectedPreferenceRevision: expectedPreferenceRevision as string,
      }),
  }
}

/** `keyed` requests carry an idempotency key, `scheduling` ones may make an automation due. */
type CallKind = 'plain' | 'long' | 'hosted' | 'keyed' | 'scheduling'

/**
 * `as const` keeps the method names literal, and `satisfies` checks each command and method pair
 * without widening them. The mapped type is partial because some device commands are routed by
 * hand above. An entry without a kind is `plain`, so one that changes automations must say
 * `scheduling`, or the supervisor isn't woken.
 */
const CALLS = {
  agent_runtime_skill_inspect: ['skillInspect'],
  agent_runtime_skill_inspect_presentation: ['skillInspectPresentation'],
  agent_runtime_skill_list_resources: ['skillListResources'],
  agent_runtime_skill_read_resource: ['skillReadResource'],
  agent_runtime_skill_import_archive: ['skillImportArchive', 'long'],
  agent_runtime_skill_set_availability: ['skillSetAvailability'],
  agent_runtime_skill_preview_create: ['skillCreatePreview', 'long'],
  agent_runtime_skill_preview_get: ['skillGetPreview'],
  agent_runtime_skill_preview_list: ['skillListPreviews'],
  agent_runtime_skill_preview_update: ['skillUpdatePreview', 'long'],
  agent_runtime_skill_preview_inspect: ['skillInspectPreview'],
  agent_runtime_skill_preview_read_resource: ['skillReadPreviewResource'],
  agent_runtime_skill_preview_save: ['skillSavePreview', 'long'],
  agent_runtime_skill_preview_install: ['skillInstallPreview', 'long'],
  agent_runtime_skill_preview_archive: ['skillArchivePreview'],
  agent_runtime_evolution_inspect_agent: ['evolutionInspectAgent'],
  agent_runtime_evolution_checkout_agent_memory_workspace: ['evolutionCheckoutAgentMemoryWorkspace'],
  agent_runtime_evolution_save_agent_memory_workspace: ['evolutionSaveAgentMemoryWorkspace', 'keyed'],
  agent_runtime_evolution_checkout_agent_memory: ['evolutionCheckoutAgentMemory'],
  agent_runtime_evolution_save_agent_memory_draft: ['evolutionSaveAgentMemoryDraft', 'keyed'],
  agent_runtime_evolution_submit_agent_memory_draft_batch: ['evolutionSubmitAgentMemoryDraftBatch', 'keyed'],
  agent_runtime_evolution_list_agent_memory_draft_batches: ['evolutionListAgentMemoryDraftBatches'],
  agent_runtime_evolution_review_agent_memory_draft_batch: ['evolutionReviewAgentMemoryDraftBatch'],
  agent_runtime_evolution_confirm_agent_memory_draft_batch: ['evolutionConfirmAgentMemoryDraftBatch', 'keyed'],
  agent_runtime_evolution_revoke_agent_memory: ['evolutionRevokeAgentMemory', 'keyed'],
  agent_runtime_evolution_permanently_forget_agent_memory: ['evolutionPermanentlyForgetAgentMemory', 'keyed'],
  agent_runtime_evolution_get_agent_memory_erasure: ['evolutionGetAgentMemoryErasure'],
  agent_runtime_evolution_list_agent_instincts: ['evolutionListAgentInstincts'],
  agent_runtime_evolution_set_agent_instinct_lifecycle: ['evolutionSetAgentInstinctLifecycle', 'keyed'],
  agent_runtime_evolution_approve_proposal: ['evolutionApproveEvolutionProposal', 'keyed'],
  agent_runtime_evolution_reject_proposal: ['evolutionRejectEvolutionProposal', 'keyed'],
  agent_runtime_evolution_get_growth_profile: ['evolutionGetGrowthProfile'],
  agent_runtime_evolution_save_growth_profile: ['evolutionSaveGrowthProfile'],
  agent_runtime_evolution_request_dream: ['evolutionRequestDream'],
  agent_runtime_evolution_list_dream_requests: ['evolutionListDreamRequests'],
  agent_runtime_evolution_list_dream_models: ['evolutionListDreamModels'],
  agent_runtime_automation_get: ['automationGet'],
  agent_runtime_automation_create: ['automationCreate', 'scheduling'],
  agent_runtime_automation_replace: ['automationReplace', 'scheduling'],
  agent_runtime_automation_change_status: ['automationChangeStatus', 'scheduling'],
  agent_runtime_automation_delete: ['automationDelete', 'scheduling'],
  agent_runtime_automation_enqueue_now: ['automationEnqueueNow', 'scheduling'],
  agent_runtime_standing_goal_list: ['standingGoalList'],
  agent_runtime_standing_goal_get: ['standingGoalGet'],
  agent_runtime_standing_goal_create: ['standingGoalCreate'],
  agent_runtime_standing_goal_replace: ['standingGoalReplace'],
  agent_runtime_standing_goal_change_status: ['standingGoalChangeStatus'],
  agent_runtime_standing_goal_confirm_completion: ['standingGoalConfirmCompletion'],
  agent_runtime_standing_goal_delete: ['standingGoalDelete'],
  agent_runtime_hosted_sharing: ['hostedSharing', 'hosted'],
  agent_runtime_local_replica_maintenance: ['replicaMaintenance', 'hosted'],
} as const satisfies {
  readonly [Name in keyof DeviceServiceCommands]?: readonly [method: MethodLike<Name>, kind?: CallKind]
}
