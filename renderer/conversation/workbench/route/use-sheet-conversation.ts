/*
 * Keeps one conversation open for a component and swaps it when the address changes. With a
 * conversation id, load opens a controller and its subscription feeds snapshot; without one, load
 * reads creation options, and the first send creates the conversation from them. Work that awaits
 * compares the generation it began with to the present one, so a late result can't displace a
 * newer place. A controller that is still sending outlives its release and is closed by send
 * instead.
 */
import { computed, onScopeDispose, reactive, ref, shallowRef, watch } from 'vue'
import { useRouter } from 'vue-router'
import type {
  ComposerOperation,
  ConversationController,
  ConversationControllerSnapshot,
} from '../../../agent-runtime/workbench/conversation-controller.ts'
import type { ConversationCreationOptions } from '../../../agent-runtime/workbench/creation-options.ts'
import { useConversationWorkbenchRuntime } from '../../../agent-runtime/workbench/workbench-runtime.ts'
import { firstUsableModel } from '../../../model-connections/model-vocabulary.ts'
import { useModelCatalog } from '../../../model-connections/use-model-catalog.ts'
import { codeOf } from '../../../shell/diagnostics/thrown-values.ts'
import { describeError } from '../../../shell/diagnostics/ui-error.ts'
import { translate } from '../../../shell/text/translate.ts'

export interface SheetAddress {
  /** Absent where a new conversation begins. */
  conversationId?: string
  workspaceId?: string
}

/** The conversation that the address names, or the beginning of one, for as long as the calling component stands. */
export function useSheetConversation(address: SheetAddress) {
  const runtime = useConversationWorkbenchRuntime()
  const router = useRouter()
  const { snapshot: models } = useModelCatalog()
  const controller = shallowRef<ConversationController>()
  const snapshot = shallowRef<ConversationControllerSnapshot>()
  const creation = shallowRef<ConversationCreationOptions>()
  const isLoading = ref(false)
  const isCreating = ref(false)
  /** What the user reads when there is no conversation to say it. */
  const failure = ref('')
  // Keyed by conversation id, with the empty string for one not yet begun, so each place gets its
  // own text back.
  const drafts = reactive(new Map<string, string>())
  /** These still send: closing them would keep the message from the agent. */
  const sending = new Set<ConversationController>()
  /** Moves with the address. */
  let generation = 0
  let stopFollowing = () => {}

  watch(() => [address.conversationId, address.workspaceId], load, { immediate: true })
  onScopeDispose(() => {
    // Outdates a load still under way, so that a controller opening after disposal is closed
    // instead of bound.
    generation += 1
    release()
  })

  // Whoever has just connected their first model finds it chosen.
  watch(
    () => firstUsableModel(models.value) !== undefined,
    () => {
      if (creation.value && !creation.value.modelSelection) readOptions(generation).catch(() => {})
    },
  )

  async function load(): Promise<void> {
    const current = ++generation
    const { conversationId } = address
    // After create has bound a controller and pushed its address, the watcher comes here with that
    // same id. Going on would release the controller and open the conversation again.
    if (conversationId && controller.value?.id === conversationId) return
    release()
    failure.value = ''
    isLoading.value = true
    try {
      if (conversationId) await open(conversationId, () => current === generation)
      else await readOptions(current)
    } catch (error) {
      // One that is open tells itself how it is.
      if (current !== generation || controller.value) return
      if (codeOf(error) === 'RUNTIME_CONVERSATION_ROUTE_UNAVAILABLE') void router.replace('/workbench/new')
      else failure.value = translate('desktop.vnext.conversation.loadFailed')
    } finally {
      // An older load that ends late must not hide that a newer one is still loading.
      if (current === generation) isLoading.value = false
    }
  }

  async function readOptions(current: number): Promise<void> {
    const { workspaceId } = address
    const options = await runtime.creationOptions(workspaceId ? { workspaceId } : {})
    if (current === generation) creation.value = options
  }

  async function open(conversationId: string, isCurrent: () => boolean): Promise<void> {
    const opened = await runtime.open(conversationId)
    // Not bound yet, so no release would reach it: it has to be closed here.
    if (!isCurrent()) return opened.close()
    // Bound before start, so that snapshots sent during start arrive, and load's catch can tell an
    // opened conversation from one that failed to open.
    bind(opened)
    await opened.start()
  }

  function bind(opened: ConversationController): void {
    controller.value = opened
    stopFollowing = opened.subscribe((next) => (snapshot.value = next))
  }

  function release(): void {
    const left = controller.value
    stopFollowing()
    controller.value = undefined
    snapshot.value = undefined
    creation.value = undefined
    if (left && !sending.has(left)) left.close()
  }

  async function create(options: ConversationCreationOptions): Promise<ConversationController> {
    const current = generation
    isCreating.value = true
    const created = await runtime.create(options).finally(() => (isCreating.value = false))
    // The user may have gone elsewhere meanwhile. What they said is sent all the same.
    if (current !== generation) return created
    // Must come before the push, since load recognises the conversation by the bound controller's
    // id.
    bind(created)
    void router.push(`/workbench/conversations/${created.id}`)
    return created
  }

  const draft = computed({
    get: () => drafts.get(address.conversationId ?? '') ?? '',
    set: (text) => void drafts.set(address.conversationId ?? '', text),
  })

  const canSend = computed(() => {
    if (draft.value.trim() === '') return false
    // An open conversation decides by its operation: 'offline' passes, 'stopping' doesn't. Before
    // there is one, the creation options must have arrived and no creation may be running.
    if (snapshot.value) return READY.has(snapshot.value.composerOperation)
    return creation.value !== undefined && !isCreating.value
  })

  async function send(): Promise<void> {
    if (!canSend.value) return
    const text = draft.value
    // Text and place are taken before the first await, because the address may change while the
    // message is on its way.
    const place = address.conversationId ?? ''
    failure.value = ''
    drafts.delete(place)
    let target = controller.value
    try {
      target ??= await create(creation.value!)
      sending.add(target)
      await target.send({ text, attachments: [], requestedSkillRefs: [] })
    } catch (error) {
      // A message that shows can be sent again from there.
      const isShown = target?.snapshot.entries.some((entry) => entry.localSubmission && entry.text === text.trim())
      // If creation worked but sending didn't, the text returns under the new id: begun at '', it
      // is found again at the created conversation.
      if (!isShown) drafts.set(target?.id ?? place, text)
      if (!target) failure.value = describeError(error, translate('desktop.vnext.conversation.sendFailed'))
    } finally {
      if (target) {
        sending.delete(target)
        // The user has moved on, and release left this controller open or create never bound it.
        if (target !== controller.value) target.close()
      }
    }
  }

  return { controller, snapshot, creation, isLoading, failure, draft, canSend, load, send }
}

/** Offline, too: the message waits in the conversation. */
const READY: ReadonlySet<ComposerOperation> = new Set(['idle', 'failed', 'offline'])
