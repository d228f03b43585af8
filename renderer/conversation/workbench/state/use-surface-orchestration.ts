/*
 * Brings together the ways in which something opens beside a conversation. Setup starts the
 * watchers that react to missions, runs and sources the agent wants shown, while the returned
 * openers serve the user. The artifacts in the snapshot feed the output list, the revision and the
 * place where an opened file is found. The code for images is loaded on first need, and later
 * calls share it.
 */
import { browserUseScopeId } from '@quillstead/types/device-surfaces'
import { computed, effectScope, type Ref, watch } from 'vue'
import { useRouter } from 'vue-router'
import type { ConversationControllerSnapshot } from '../../../agent-runtime/open-conversation/conversation-controller.ts'
import { clientFeedback } from '../../../shell/feedback/client-feedback.ts'
import { useConversationUiContext } from '../../../shell/state/conversation-ui-context.ts'
import type { SurfaceKind } from '../../../workbench-surfaces/surfaces/surface-types.ts'
import type { useConversationSurfaces } from '../../../workbench-surfaces/surfaces/use-conversation-surfaces.ts'
import type { useSurfaceContent } from '../../../workbench-surfaces/surfaces/use-surface-content.ts'
import type { ConversationEntry } from '../../domain/entry.ts'
import type { ConversationArtifact } from '../../domain/snapshot.ts'
import type { TimelineImageRequest } from '../timeline/timeline-events.ts'
import { artifactRevisionOf, outputArtifactsOf } from './output-artifacts.ts'
import { createRunSurfaceAutoActivation } from './run-surface-activation.ts'
import { surfaceOpenings } from './surface-openings.ts'
import { createTaskHubSourceIntentWatcher } from './task-hub-source-intents.ts'
import { type MissionRevealInputs, useMissionReveal } from './use-mission-reveal.ts'
import type { useConversationWorkspaceArtifactAvailability } from './use-workspace-artifact-availability.ts'

export interface SurfaceOrchestrationInputs extends MissionRevealInputs {
  /** Empty while the conversation isn't there yet. */
  conversationId: Readonly<Ref<string>>
  controllerSnapshot: Readonly<Ref<ConversationControllerSnapshot | undefined>>
  entries: Readonly<Ref<readonly ConversationEntry[]>>
  /** Empty while the conversation has no folder. */
  workspacePath: Readonly<Ref<string>>
  surfaces: ReturnType<typeof useConversationSurfaces>
  content: ReturnType<typeof useSurfaceContent>
  canShow: (kind: SurfaceKind) => boolean
  availability: Pick<ReturnType<typeof useConversationWorkspaceArtifactAvailability>, 'availabilityFor' | 'placeOf'>
  /** Answers an address that the page can load. */
  previewUrl: (artifactId: string) => Promise<string>
  openActivity: (activityId: string) => Promise<void>
  /** Without a scope the browser of the system shows it. */
  openTaskHubSource: (taskId: string, browserScopeId?: string) => Promise<void>
}

/** What is opened beside a conversation: by the user, by the agent's work, and by what waits for the user. */
export function useConversationWorkbenchSurfaceOrchestration(inputs: SurfaceOrchestrationInputs) {
  const { conversationId, controllerSnapshot, workspacePath, surfaces, availability } = inputs
  const { availabilityFor, placeOf } = availability
  const { attachmentPreviews } = useConversationUiContext()
  // The same as before while none of them changes.
  const artifacts = computed(() => controllerSnapshot.value?.conversation.conversation.artifacts)
  // Empty while there is no snapshot. Since availability is read inside, the revision can follow
  // it as well as the artifacts.
  const artifactRevision = computed(() => (artifacts.value ? artifactRevisionOf(artifacts.value, availabilityFor) : ''))

  useMissionReveal(inputs)
  createRunSurfaceAutoActivation({
    conversationId,
    snapshot: controllerSnapshot,
    revealSurface: surfaces.revealSurface,
  })

  // Asked once during setup; a later change isn't noticed.
  const hasBrowser = inputs.canShow('browser')
  createTaskHubSourceIntentWatcher({ snapshot: controllerSnapshot, openSource: showTaskSource })

  /** The agent shows sources beside the conversation only, where there is room; otherwise the user opens them. */
  async function showTaskSource(taskId: string, call: { toolCallId: string; runId: string }): Promise<void> {
    // Read before the wait, so that the source goes to the conversation that was open when the
    // call came, even if the user has moved on.
    const id = conversationId.value
    // The intent is one per tool call and the scope one per run: in conversation c-7, call t-1
    // gives c-7:task-source:t-1, and run r-2 gives c-7:browser:run:r-2.
    const intentId = `${id}:task-source:${call.toolCallId}`
    const scopeId = `${id}:browser:run:${call.runId}`
    const isShown = await surfaces.revealSurface('browser', undefined, { intentId, scopeId })
    if (isShown) await inputs.openTaskHubSource(taskId, browserUseScopeId(id))
  }

  async function openTaskSource(taskId: string): Promise<void> {
    // The panel is opened before the source is, which then goes to this conversation's own scope.
    // Without a browser here, the scope is left out.
    if (hasBrowser) await surfaces.openSurface('browser')
    await inputs.openTaskHubSource(taskId, hasBrowser ? browserUseScopeId(conversationId.value) : undefined)
  }

  // Only those who look at images need the code that finds them.
  const scope = effectScope()
  // Holds the promise rather than its result, so that calls made during the import share one load.
  let loading: ReturnType<typeof loadImages> | undefined

  async function loadImages() {
    const { useTimelineImageOpening } = await import('./timeline-image-opening.ts')
    // The import may end after the scope was stopped, and then nothing is set up. Otherwise `run`
    // ties the effects to the scope, which an await would have lost, so that they stop with it.
    return scope.active
      ? scope.run(() => useTimelineImageOpening({ ...inputs, artifactRevision, attachmentPreviews }))
      : undefined
  }

  async function openImage(request?: TimelineImageRequest): Promise<void> {
    try {
      const images = await (loading ??= loadImages())
      // Without a request the call only makes sure that the code is loaded and running.
      if (request) await images?.openTimelineImage(request)
    } catch (error) {
      // A kept rejection would fail each later image as well; forgetting it lets the next call
      // import again.
      loading = undefined
      clientFeedback.error(error)
    }
  }

  // The image panel can be showing without a click on an image, even at setup, and its content
  // needs the code all the same.
  watch(
    () => surfaces.active.value?.kind === 'image',
    (isShown) => {
      if (isShown) void openImage()
    },
    { immediate: true },
  )

  return {
    artifactRevision,
    outputArtifacts: computed(() =>
      artifacts.value ? outputArtifactsOf(artifacts.value, conversationId.value, availability) : [],
    ),
    openers: surfaceOpenings({
      ...inputs,
      // These getters come after the spread, so they replace the refs of the same names.
      conversationId: () => conversationId.value,
      workspacePath: () => workspacePath.value,
      // A file made from another one is opened at its original as long as that is available, and
      // at its own source otherwise.
      sourceOf(id) {
        // An unknown id gives an empty object, so both parts are undefined and `placeOf` is asked
        // about undefined.
        const { source, provenance } = artifacts.value?.get(id as ConversationArtifact['id']) ?? {}
        const original = provenance?.materializedFrom
        return placeOf(original && availabilityFor(original, 'available') === 'available' ? original : source)
      },
      openImage,
      openTaskSource,
      router: useRouter(),
    }),
  }
}
