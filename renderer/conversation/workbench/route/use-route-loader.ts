import { computed, onScopeDispose, ref, type Ref, watch } from 'vue'
import { useRouter } from 'vue-router'
import type { ConversationCreationOptions } from '../../../agent-runtime/workbench/creation-options.ts'
import type { ConversationWorkbenchRuntime } from '../../../agent-runtime/workbench/workbench-runtime.ts'
import { firstUsableModel } from '../../../model-connections/model-vocabulary.ts'
import { useModelCatalog } from '../../../model-connections/use-model-catalog.ts'
import { codeOf } from '../../../shell/diagnostics/thrown-values.ts'
import { translate } from '../../../shell/text/translate.ts'
import type { PreviewScene } from '../state/preview/preview-source.ts'
import type { useConversationControllerBinding } from '../state/use-controller-binding.ts'

export interface RouteLoaderInputs {
  runtime: ConversationWorkbenchRuntime
  binding: ReturnType<typeof useConversationControllerBinding>
  creation: Ref<ConversationCreationOptions | undefined>
  fatalRouteError: Ref<string>
  /** Empty where a new conversation begins. */
  conversationId: Readonly<Ref<string>>
  /** The folder that a new conversation is asked for. */
  workspaceId: Readonly<Ref<string>>
  scene: Readonly<Ref<PreviewScene | undefined>>
}

/** Opens the conversation that the address names, or the beginning of one, whenever the address changes. */
export function useConversationWorkbenchRouteLoader(inputs: RouteLoaderInputs) {
  const { runtime, binding, creation, fatalRouteError, conversationId, workspaceId, scene } = inputs
  const router = useRouter()
  const { snapshot: models } = useModelCatalog()
  const routeLoading = ref(false)
  /** Moves with the address. */
  let generation = 0

  const routeLoadKey = computed(() =>
    JSON.stringify([scene.value !== undefined, conversationId.value, workspaceId.value]),
  )
  watch(routeLoadKey, loadRoute, { immediate: true })
  onScopeDispose(() => (generation += 1))

  // Whoever has just connected their first model finds it chosen.
  watch(
    () => firstUsableModel(models.value) !== undefined,
    () => {
      if (creation.value && !creation.value.modelSelection) readOptions(followPlace()).catch(() => {})
    },
  )

  async function loadRoute(): Promise<void> {
    generation += 1
    const isStillHere = followPlace()
    const id = conversationId.value
    if (id && binding.controller.value?.id === id) return
    binding.releaseController()
    creation.value = scene.value?.creation
    fatalRouteError.value = ''
    if (scene.value) return
    routeLoading.value = true
    try {
      await (id ? open(id, isStillHere) : readOptions(isStillHere))
    } catch (error) {
      // One that is open tells itself how it is.
      if (!isStillHere() || binding.controller.value) return
      if (codeOf(error) === 'RUNTIME_CONVERSATION_ROUTE_UNAVAILABLE') void router.replace('/workbench/new')
      else fatalRouteError.value = translate('desktop.vnext.conversation.loadFailed')
    } finally {
      if (isStillHere()) routeLoading.value = false
    }
  }

  async function open(id: string, isStillHere: () => boolean): Promise<void> {
    const opened = await runtime.open(id)
    if (!isStillHere()) return opened.close()
    binding.bindController(opened)
    await opened.start()
  }

  async function readOptions(isStillHere: () => boolean): Promise<void> {
    const options = await runtime.creationOptions(workspaceId.value ? { workspaceId: workspaceId.value } : {})
    if (isStillHere()) creation.value = options
  }

  /** Answers how to ask later whether the user has gone elsewhere. */
  function followPlace(): () => boolean {
    const current = generation
    return () => current === generation
  }

  return { loadRoute, routeLoadKey, routeLoading, followPlace }
}
