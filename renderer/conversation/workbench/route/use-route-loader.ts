import { computed, onScopeDispose, ref, type Ref, watch } from 'vue'
import { type LocationQuery, useRouter } from 'vue-router'
import type { ConversationCreationOptions } from '../../../agent-runtime/open-conversation/creation-options.ts'
import type { ConversationWorkbenchRuntime } from '../../../agent-runtime/open-conversation/workbench-runtime.ts'
import { isTransientFailure } from '../../../agent-runtime/readiness/published-state.ts'
import { firstUsableModel } from '../../../model-connections/model-vocabulary.ts'
import { useModelCatalog } from '../../../model-connections/use-model-catalog.ts'
import { getLogger } from '../../../shell/diagnostics/logger.ts'
import { codeOf, messageOf } from '../../../shell/diagnostics/thrown-values.ts'
import { clientFeedback } from '../../../shell/feedback/client-feedback.ts'
import { createFailureRetry } from '../../../shell/feedback/failure-retry.ts'
import { modalLayerOpen } from '../../../shell/kit/overlay-layer.ts'
import { startConversationOpenSpan } from '../../../shell/telemetry/telemetry.ts'
import { translate } from '../../../shell/text/translate.ts'
import type { PreviewScene } from '../state/preview/preview-source.ts'
import type { useConversationControllerBinding } from '../state/use-controller-binding.ts'
import { queryText, routeLoadKeyOf } from './route-load-key.ts'

export interface RouteLoaderInputs {
  runtime: Pick<ConversationWorkbenchRuntime, 'open' | 'creationOptions' | 'latestConversationId'>
  binding: ReturnType<typeof useConversationControllerBinding>
  creation: Ref<ConversationCreationOptions | undefined>
  fatalRouteError: Ref<string>
  /** Empty where a new conversation begins. */
  conversationId: Readonly<Ref<string>>
  query: Readonly<Ref<LocationQuery>>
  scene: Readonly<Ref<PreviewScene | undefined>>
  /** Takes the text that an address brings along. What the user has written comes first. */
  offerDraft: (text: string) => void
}

/** Opens the conversation that the address names, or the beginning of one, whenever the address changes. */
export function useConversationWorkbenchRouteLoader(inputs: RouteLoaderInputs) {
  const { runtime, binding, creation, fatalRouteError, conversationId, query, scene, offerDraft } = inputs
  const router = useRouter()
  const { snapshot: models } = useModelCatalog()
  const routeLoading = ref(false)
  /** Moves with the address. */
  let generation = 0
  /** With what a new conversation began last. */
  let known: ConversationCreationOptions | undefined
  let loading = Promise.resolve()
  /** For a conversation that didn't open, since an open one comes back by itself, too. */
  const reopening = createFailureRetry({ retry: openAfterAll, isRetryable: isTransientFailure })

  const routeLoadKey = computed(() =>
    routeLoadKeyOf({ conversationId: conversationId.value, isPreview: scene.value !== undefined, query: query.value }),
  )
  watch(routeLoadKey, loadRoute, { immediate: true })
  onScopeDispose(() => {
    generation += 1
    reopening.dispose()
  })

  // Whoever has just connected their first model finds it chosen.
  watch(
    () => firstUsableModel(models.value) !== undefined,
    () => {
      if (creation.value && !creation.value.modelSelection) readAgain()
    },
  )
  // The settings lie above the screen, and may have changed with what conversations begin.
  watch(modalLayerOpen, (isOpen) => {
    if (!isOpen && creation.value && !scene.value) readAgain()
  })

  function loadRoute(): Promise<void> {
    loading = load()
    return loading
  }

  async function load(): Promise<void> {
    generation += 1
    const isStillHere = followPlace()
    const id = conversationId.value
    fatalRouteError.value = ''
    reopening.reset()
    if (id && binding.controller.value?.id === id) return
    binding.releaseController()
    known = creation.value ?? known
    creation.value = scene.value?.creation
    if (scene.value) return
    // People write at once, and what is typed into a field that isn't there yet is lost.
    if (!id) creation.value = knownFor(queryText(query.value, 'workspace_id'))
    routeLoading.value = true
    try {
      await (id ? open(id, isStillHere) : begin(isStillHere))
    } catch (error) {
      getLogger('ConversationHistoryRead').error('Conversation history route load failed', error, {
        conversationId: id,
      })
      if (isStillHere()) await recover(id, error, isStillHere)
    } finally {
      if (isStillHere()) routeLoading.value = false
    }
  }

  async function open(id: string, isStillHere: () => boolean): Promise<void> {
    const span = startConversationOpenSpan(id, 'workbench_route')
    try {
      const opened = await runtime.open(id)
      if (!isStillHere()) return opened.close()
      binding.bindController(opened)
      await opened.start()
      span.success({ entry_count: binding.controllerSnapshot.value?.entries.length ?? 0 })
    } catch (error) {
      span.failure(error)
      throw error
    }
  }

  /** Until then the screen says what is wrong, and its button stays where it is. */
  async function openAfterAll(): Promise<void> {
    const isStillHere = followPlace()
    try {
      await open(conversationId.value, isStillHere)
    } catch (error) {
      if (!binding.controller.value) throw error
    }
    if (!isStillHere()) return
    reopening.succeeded()
    fatalRouteError.value = ''
  }

  async function begin(isStillHere: () => boolean): Promise<void> {
    if (queryText(query.value, 'restore_recent') === '1') {
      const latest = await runtime.latestConversationId()
      if (!isStillHere()) return
      if (latest) return showConversation(latest)
    }
    await readOptions(isStillHere)
    const text = queryText(query.value, 'draft', 'prompt')
    if (isStillHere() && text) offerDraft(text)
  }

  /** Whoever writes meanwhile gets what is new. The folder stays as it was chosen. */
  function readAgain(): void {
    const isStillHere = followPlace()
    const workspaceId = creation.value?.workspaceId
    loading = readOptions(isStillHere)
      .then(() => {
        if (isStillHere() && creation.value && workspaceId) creation.value = { ...creation.value, workspaceId }
      })
      .catch(() => {})
  }

  async function readOptions(isStillHere: () => boolean): Promise<void> {
    const workspaceId = queryText(query.value, 'workspace_id')
    const options = await (workspaceId ? optionsIn(workspaceId) : runtime.creationOptions({}))
    if (isStillHere()) creation.value = options
  }

  /** The folder may have been moved or taken away since. Then people begin in another one, and hear of it. */
  async function optionsIn(workspaceId: string): Promise<ConversationCreationOptions> {
    try {
      return await runtime.creationOptions({ workspaceId })
    } catch (error) {
      if (codeOf(error) !== 'WORKSPACE_NOT_OFFERED') throw error
      const options = await runtime.creationOptions({})
      clientFeedback.info(messageOf(error), { source: SOURCE })
      return options
    }
  }

  /** Stands until the true options are there. */
  function knownFor(workspaceId: string): ConversationCreationOptions | undefined {
    if (!known || !workspaceId) return known
    return known.workspaces.some(({ id }) => id === workspaceId) ? { ...known, workspaceId } : undefined
  }

  /** A conversation that isn't there any more gives way to the latest one. */
  async function recover(id: string, error: unknown, isStillHere: () => boolean): Promise<void> {
    // One that is open tells itself how it is.
    if (binding.controller.value) return
    if (codeOf(error) === 'RUNTIME_CONVERSATION_ROUTE_UNAVAILABLE') {
      const latest = await runtime.latestConversationId().catch(() => undefined)
      if (!isStillHere()) return
      if (!latest || latest === id) return void router.replace('/workbench/new')
      const reason = translate('desktop.vnext.conversation.history.sessionMissingOrDeleted')
      clientFeedback.info(reason, { source: SOURCE })
      return showConversation(latest)
    }
    creation.value = undefined
    fatalRouteError.value = translate('desktop.vnext.conversation.loadFailed')
    if (id) reopening.failed(error)
  }

  function showConversation(id: string): void {
    void router.replace(`/workbench/conversations/${encodeURIComponent(id)}`)
  }

  /** Answers how to ask later whether the user has gone elsewhere. */
  function followPlace(): () => boolean {
    const current = generation
    return () => current === generation
  }

  /** Ends when the screen has what it needs, or says why not. */
  const whenLoaded = () => loading

  return { loadRoute, routeLoadKey, routeLoading, followPlace, whenLoaded }
}

const SOURCE = 'ConversationWorkbenchRoute'
