/*
 * Assembles the state behind a conversation's screen and wires its composables together. The route
 * yields the conversation id and query, which go to the route loader along with the controller
 * binding and the creation options; the binding's snapshot then feeds the route state, and from
 * there the timeline, surfaces and docks. Many parts share operationError for failures of user
 * actions. Under a preview path a scene stands in for live data in several places. Order matters:
 * some parts take others directly, while those built later are reached through callbacks.
 */
import { computed, ref, shallowRef } from 'vue'
import { type LocationQuery, useRoute } from 'vue-router'
import type { ConversationCreationOptions } from '../../../agent-runtime/open-conversation/creation-options.ts'
import {
  desktopAgentRuntimeClient,
  standingGoalChangeStatus,
  standingGoalDelete,
  standingGoalList,
  standingGoalReplace,
} from '../../../agent-runtime/runtime.ts'
import { useConversationWorkbenchRuntime } from '../../../agent-runtime/open-conversation/workbench-runtime.ts'
import { clientFeedback } from '../../../shell/feedback/client-feedback.ts'
import { canShowSurface } from '../../../workbench-surfaces/panels/surface-panels.ts'
import { useSurfaceContent } from '../../../workbench-surfaces/surfaces/use-surface-content.ts'
import { useConversationSurfaces } from '../../../workbench-surfaces/surfaces/use-conversation-surfaces.ts'
import { openExternalUrl } from '../../../shell/support/external-link.ts'
import { provideWebPictures } from '../../../shell/markdown/web-pictures.ts'
import { translate } from '../../../shell/text/translate.ts'
import { prepareTimelineEntries, withoutAnsweredQuestions } from '../timeline/prepare-entries.ts'
import { provideUnfinishedAnswers } from '../docks/unfinished-answers.ts'
import { desktopCapabilitySelection } from '../services/capability-selection.ts'
import { previewAttention } from '../state/preview/preview-attention.ts'
import { useConversationWorkbenchPreviewSource } from '../state/preview/preview-source.ts'
import { useConversationArtifactOpenActions } from '../state/use-artifact-open-actions.ts'
import { useConversationAttentionDock } from '../state/use-attention-dock.ts'
import { useConversationCapabilitySelection } from '../state/use-capability-selection.ts'
import { useConversationControllerBinding } from '../state/use-controller-binding.ts'
import {
  useConversationCreationSelection,
  useConversationCreationWorkspaceMutations,
} from '../state/use-creation-selection.ts'
import { useConversationWorkbenchQuickAccessControls } from '../state/use-quick-access-controls.ts'
import { useConversationWorkbenchActions } from '../state/use-entry-actions.ts'
import { useConversationMissionPlanResolution } from '../state/use-mission-plan-resolution.ts'
import { useOtherWays } from '../state/use-other-ways.ts'
import { useQuestionAnswers } from '../state/use-question-answers.ts'
import { useConversationWorkbenchRouteState } from '../state/use-route-state.ts'
import { useStandingGoalState } from '../state/use-standing-goal-state.ts'
import { useConversationWorkbenchSurfaceOrchestration } from '../state/use-surface-orchestration.ts'
import { useConversationWorkspaceArtifactAvailability } from '../state/use-workspace-artifact-availability.ts'
import {
  carryBrowserTo,
  listBrowserSessionsOf,
  openTaskHubSource,
  showBrowserTab,
  useDeviceCapabilities,
} from '../neighbours.ts'
import { useReadReceipts } from './use-read-receipts.ts'
import { useConversationWorkbenchRouteLoader } from './use-route-loader.ts'
import { useFolderSharing } from './use-folder-sharing.ts'
import { useSending } from './use-sending.ts'
import { useWorkbenchNotices } from './workbench-notices.ts'

/** What the regions of the screen share. `workbench-parts.ts` says which of them has what. */
export type Workbench = ReturnType<typeof useWorkbench>

/** Builds the parts of a conversation's screen, each over those before it, for as long as the calling component stands. */
export function useWorkbench() {
  const route = useRoute()
  const runtime = useConversationWorkbenchRuntime()
  // Whoever goes to another page takes the address along before this screen has gone.
  const isHere = () => route.path.includes('/workbench/')
  // Vue hands the computed its previous value, which is kept once the path has left the workbench:
  // going from conversation c1 to a settings page still gives c1. A route param may be a string or
  // an array, so flat()[0] takes the first of either, and a missing one becomes the empty string
  // that isNew tests for.
  const conversationId = computed<string>((before = '') =>
    isHere() ? ([route.params['conversationId']].flat()[0] ?? '') : before,
  )
  const query = computed<LocationQuery>((before = {}) => (isHere() ? route.query : before))
  const isNew = computed(() => conversationId.value === '')

  const previewSource = useConversationWorkbenchPreviewSource()
  // Outside the preview paths this is undefined, and so it is where no preview source was
  // provided; isPreview follows from that alone.
  const scene = computed(() =>
    route.path.startsWith('/__vnext/') ? previewSource?.sceneOf(route.query, { isNew: isNew.value }) : undefined,
  )
  const isPreview = computed(() => scene.value !== undefined)

  const creation = shallowRef<ConversationCreationOptions>()
  /** Why the screen shows nothing. */
  const fatalRouteError = ref('')
  /** Why the last thing that the user did here has failed. */
  const operationError = ref('')

  const binding = useConversationControllerBinding()
  const { controllerSnapshot } = binding
  const routeState = useConversationWorkbenchRouteState({ conversationId, controllerSnapshot, creation, scene })
  const attentionDock = useConversationAttentionDock({
    // A preview derives its attention from the scene's entries, as no live snapshot describes
    // them.
    attention: () =>
      scene.value ? previewAttention(scene.value.entries) : controllerSnapshot.value?.conversation.attention,
    attentionEntries: () => routeState.activityTimelineEntries.value,
    fallbackMissionApproval: () => routeState.missionApproval.value,
  })
  const workspacePath = computed(() => routeState.workspace.value?.path ?? '')
  // Answered questions are taken out before the entries are prepared with the active attention
  // item. The entries that come back from here, not those of routeState, are what the timeline and
  // otherWays use.
  const availability = useConversationWorkspaceArtifactAvailability({
    workspacePath,
    entries: computed(() =>
      prepareTimelineEntries(withoutAnsweredQuestions(routeState.entries.value), attentionDock.active.value),
    ),
  })
  const questionAnswers = useQuestionAnswers(binding)
  const missionPlans = useConversationMissionPlanResolution({
    errorMessage: operationError,
    async resolve(resolution) {
      // Returning quietly without a controller would look like a plan that was resolved; the throw
      // makes it a failure.
      if (!binding.controller.value) throw new Error(translate('desktop.vnext.conversation.disconnected'))
      await binding.controller.value.resolveMissionPlan(resolution)
    },
  })
  provideUnfinishedAnswers()
  provideWebPictures(() => conversationId.value)

  const conversationSurfaces = useConversationSurfaces({
    conversationId,
    controller: binding.controller,
    workspace: routeState.workspace,
    participant: routeState.participant,
    isPreview,
    errorMessage: operationError,
    canShow: canShowSurface,
  })
  const conversation = computed(() => controllerSnapshot.value?.conversation.conversation)
  const surfaceContent = useSurfaceContent({
    surfaces: conversationSurfaces,
    conversationId,
    conversation,
    entries: routeState.entries,
    activityId: computed(() => [route.params['activityId']].flat()[0] ?? ''),
    previewGraph: computed(() => scene.value?.missionGraph),
  })

  const capabilities = useConversationCapabilitySelection({
    // A preview gives the empty id, as a new conversation does, so it doesn't address the stored
    // selection of a real one.
    conversationId: () => (isPreview.value ? '' : conversationId.value),
    errorMessage: operationError,
    port: desktopCapabilitySelection,
  })
  const isAvailable = useDeviceCapabilities()
  // The isShown getter reads routeLoader, a const declared further down. It must not be evaluated
  // before that line has run, or it throws when neither a snapshot nor a preview has settled the
  // answer first.
  const quickAccess = useConversationWorkbenchQuickAccessControls({
    conversationId: () => conversationId.value,
    // Also while it loads: the text beside would move to the middle and back.
    isShown: () => controllerSnapshot.value !== undefined || isPreview.value || routeLoader.routeLoading.value,
    entries: routeState.activityTimelineEntries,
    missionGraph: routeState.missionGraph,
    surfaces: conversationSurfaces,
    capabilities,
    isAvailable,
    // Where the browser surface can't be shown, the link is opened outside the workbench instead.
    openUrl: (url) => (canShowSurface('browser') ? surfaceContent.openBrowserUrl(url) : openExternalUrl(url)),
    showTab: showBrowserTab,
    listBrowserSessions: async (id) => (isPreview.value ? [] : listBrowserSessionsOf(id)),
  })

  const routeLoader = useConversationWorkbenchRouteLoader({
    runtime,
    binding,
    creation,
    fatalRouteError,
    conversationId,
    query,
    scene,
    // Fills an empty draft only: what the user has already typed stays. It reaches sending, which
    // is built later, so the loader may call it only after this setup has got that far.
    offerDraft: (text) => (sending.draft.value ||= text),
  })
  useReadReceipts({
    conversationId: () => conversationId.value,
    isLoading: () => routeLoader.routeLoading.value,
    snapshot: () => controllerSnapshot.value,
  })
  const { update: updateCreation } = useConversationCreationSelection({ creation, runtime })
  const workspaceMutations = useConversationCreationWorkspaceMutations({
    creation,
    runtime,
    errorMessage: operationError,
  })
  const { followPlace, whenLoaded } = routeLoader
  // Goals and sending need each other. This side refers to sending inside onEnd, which runs later,
  // while sending receives the goal functions directly and so has to be built second.
  const standingGoals = useStandingGoalState({
    conversationId: computed(() => (isPreview.value ? '' : conversationId.value)),
    conversationCursor: computed(() => controllerSnapshot.value?.conversation.conversation?.replay.cursor ?? 0),
    errorMessage: operationError,
    client: { standingGoalList, standingGoalReplace, standingGoalChangeStatus, standingGoalDelete },
    async retryEvaluation({ runId, expectedAttempt }) {
      if (!binding.controller.value) throw new Error(translate('desktop.vnext.conversation.disconnected'))
      // The expected attempt goes along with the run id, so the controller is told which attempt
      // the retry was meant for.
      await binding.controller.value.resume(runId, expectedAttempt, 'retry_dependency')
    },
    onEnd: () => sending.completeMode('goal'),
  })
  const sending = useSending({
    runtime,
    binding,
    creation,
    operationError,
    conversationId,
    followPlace,
    isLoading: () => routeLoader.routeLoading.value,
    whenLoaded,
    capabilities,
    openTerminal: () => conversationSurfaces.openSurface('terminal'),
    async carrySurfacesTo(id) {
      // The browser follows only if the surfaces took the new conversation. A failure to carry it
      // goes to the user as feedback and doesn't reject, so the caller can go on.
      if (conversationSurfaces.bindConversation(id)) await carryBrowserTo(id).catch(clientFeedback.error)
    },
    goal: { pause: standingGoals.deactivateMode, deleteDraft: standingGoals.deleteDraft },
    scene,
  })

  const entryActions = useConversationWorkbenchActions({
    binding,
    entries: routeState.entries,
    errorMessage: operationError,
    restoreRecalledDraft: sending.restoreRecalledDraft,
  })

  const otherWays = useOtherWays(binding.controller, availability.entries, () => scene.value?.otherWays)

  useWorkbenchNotices({
    conversationId,
    // Lets the notices tell a new conversation that has just received its id from a move
    // elsewhere: when the bound controller already has the new id, the error text is kept.
    heldId: () => binding.controller.value?.id,
    operationError,
    hasComposer: () => sending.composerField.value !== undefined,
  })

  const { actions: artifactOpenActions, resolvePreviewTarget } = useConversationArtifactOpenActions({
    conversation,
    workspace: routeState.workspace,
    client: desktopAgentRuntimeClient,
  })
  const folderSharing = useFolderSharing(routeState.workspace)
  // The named properties come after the spread of routeState, so they win wherever both have the
  // same key.
  const surfaceOrchestration = useConversationWorkbenchSurfaceOrchestration({
    ...routeState,
    conversationId,
    controllerSnapshot,
    isPreview,
    workspacePath,
    surfaces: conversationSurfaces,
    content: surfaceContent,
    canShow: canShowSurface,
    availability,
    previewUrl: artifactOpenActions.previewUrl,
    openActivity: entryActions.openActivity,
    openTaskHubSource,
  })

  const composerOperation = computed(() => {
    const operation = scene.value?.composerOperation ?? controllerSnapshot.value?.composerOperation ?? 'idle'
    // Preparation shows as 'submitting' only over 'idle'. With isPreparing true, 'offline' stays
    // 'offline', so the conversation's own state isn't covered up.
    return operation === 'idle' && sending.isPreparing.value ? 'submitting' : operation
  })

  /** The conversation says how it went. */
  function stop(): void {
    // Without a controller nothing happens. The empty catch keeps a failed stop from becoming an
    // unhandled rejection.
    binding.controller.value?.stop().catch(() => {})
  }

  const stoppingRunId = computed(() => {
    const { activeRun } = controllerSnapshot.value ?? {}
    // Names the active run only while the stop is under way; otherwise, or without a snapshot, it
    // is undefined.
    return composerOperation.value === 'stopping' ? activeRun?.id : undefined
  })

  // These keys are what the types in workbench-parts.ts pick from, so renaming or regrouping one
  // means changing those types and the regions that use them.
  return {
    runtime,
    place: { conversationId, isNew, isPreview, scene },
    errors: { fatalRouteError, operationError },
    binding,
    routeState,
    routeLoader,
    landing: { creation, updateCreation, workspaceMutations },
    timeline: { timelineEntries: availability.entries, otherWays, stoppingRunId },
    agentWork: { composerOperation, stop },
    attentionDock,
    questionAnswers,
    missionPlans,
    entryActions,
    conversationSurfaces,
    surfaceContent,
    surfaceOrchestration,
    folderSharing,
    artifactOpenActions: {
      ...artifactOpenActions,
      // A getter, so that each access looks at hasKeptFiles anew; undefined means there is nothing
      // to show. Spreading this object into another would freeze the answer of that moment.
      get showKeptFiles() {
        return folderSharing.hasKeptFiles.value ? () => void (folderSharing.isDialogOpen.value = true) : undefined
      },
    },
    resolvePreviewTarget,
    capabilities,
    quickAccess,
    sending,
    standingGoals,
  }
}
