/*
 * Holds the state of one open project's screen: the catalog of conversations, the selected
 * conversation, the tab, local copies and the last error. Mounting subscribes to the port, loads
 * the catalog and then opens the first conversation; later changes go through refresh, which reads
 * both again. Two states end the work: isCutOff when the connection stops, which freezes what is
 * shown, and the aborted life when the scope is disposed, which empties it. A screen closed after
 * a cut-off leaves its rows and texts in viewState.seen for the next one to start from.
 */
import { computed, nextTick, onMounted, onScopeDispose, ref, shallowRef } from 'vue'
import { translate } from '../../../shell/text/translate.ts'
import type { SharedProjectViewState, WorkspaceTab } from '../connection/shared-project-view-state.ts'
import type { LocalReplica } from '../hosted/ports.ts'
import type { SharedProjectConnection } from '../hosted/session/shared-project-connection.ts'
import { loadSharedCatalogPage } from './shared-catalog.ts'
import { type ConversationPort, useSharedConversation } from './use-shared-conversation.ts'

export type WorkspacePort = ConversationPort &
  Pick<SharedProjectConnection, 'catalog' | 'subscribe' | 'stopped' | 'localReplicas'>

interface Options {
  port: WorkspacePort
  viewState: SharedProjectViewState
  /** The conversation that was asked for by the address. */
  conversationId?: string
  /** Whether this device can keep copies of the project. */
  hasReplicas: boolean
  onSelected: (conversationId: string) => void
  onDisconnected: () => void
}

const REPLICAS_EVERY_MS = 1000

/** An open project as a member sees it, as long as its connection lasts. */
export function useProjectWorkspace({ port, viewState, hasReplicas, onSelected, onDisconnected, ...options }: Options) {
  const life = new AbortController()
  const isClosed = () => life.signal.aborted
  const error = ref('')
  const { seen } = viewState
  // Taken once: what the last screen left serves this one and no later one, unless close stores it
  // again.
  viewState.seen = undefined
  const rows = shallowRef(seen?.rows ?? [])
  const next = ref<string>()
  const isLoadingMore = ref(false)
  const replicas = shallowRef<readonly LocalReplica[]>([])
  const { conversationId: asked } = options
  // An address that names another conversation than the stored one wins: the conversation tab
  // opens, editing ends and the former texts are not handed on.
  const isAskedAnew = Boolean(asked) && asked !== viewState.conversationId
  const tab = ref<WorkspaceTab>(isAskedAnew ? 'conversation' : viewState.tab)
  viewState.selectTab(tab.value, !isAskedAnew && viewState.isEditing)

  function fail(failure: unknown): void {
    if (isClosed() || isCutOff) return
    error.value = (failure instanceof Error && failure.message) || translate('sharedProject.readFailed')
  }

  const conversation = useSharedConversation({
    port,
    isVisible: () => tab.value === 'conversation' && !document.hidden,
    onFailure: fail,
    former: isAskedAnew ? undefined : seen,
  })
  const first = asked || viewState.conversationId
  /** The connection has ended. What was read by it stays on the screen until there is another one. */
  let isCutOff = false

  // Number of the latest load. A page that arrives under an older number is dropped, and
  // stopReading raises it so that nothing late changes the rows.
  let catalogs = 0
  async function loadRows(isMore = false): Promise<void> {
    if (isClosed() || isCutOff || (isMore && (isLoadingMore.value || !next.value))) return
    const generation = ++catalogs
    isLoadingMore.value = true
    try {
      // With 40 rows on the screen a refresh passes 40 as the minimum, so that the list does not
      // fall back to its first page; loading more starts from those 40 and passes 1.
      const page = await loadSharedCatalogPage(port, life.signal, {
        ...(isMore && { base: rows.value, after: next.value }),
        minimum: isMore ? 1 : Math.max(1, rows.value.length),
      })
      if (generation !== catalogs) return
      rows.value = page.rows
      next.value = page.next
    } finally {
      if (generation === catalogs) isLoadingMore.value = false
    }
  }

  function openConversation(id: string): Promise<void> {
    error.value = ''
    viewState.selectConversation(id)
    onSelected(id)
    return conversation.open(id)
  }

  let isRefreshing = false
  let isRefreshWanted = false
  /** However many changes come at once, one refresh follows the one that runs. */
  async function refresh(): Promise<void> {
    // Three changes during one pass set this flag three times, and the loop then runs once more.
    isRefreshWanted = true
    if (isRefreshing) return
    isRefreshing = true
    try {
      while (isRefreshWanted && !isClosed() && !isCutOff) {
        isRefreshWanted = false
        error.value = ''
        // A failed catalog is reported, and the conversation is still read.
        await loadRows().catch(fail)
        const { selectedId } = conversation
        if (selectedId.value) await conversation.open(selectedId.value, true)
      }
    } finally {
      isRefreshing = false
    }
  }

  function selectTab(id: WorkspaceTab, isEditing = false): void {
    tab.value = id
    viewState.selectTab(id, isEditing)
    void nextTick(conversation.acknowledgeSeen)
  }

  function readReplicas(): void {
    try {
      replicas.value = port.localReplicas()
    } catch {
      replicas.value = []
    }
  }

  let unsubscribe = () => {}
  let polling: ReturnType<typeof setInterval> | undefined
  const onVisibility = () => void conversation.acknowledgeSeen()

  function stopReading(): void {
    clearInterval(polling)
    document.removeEventListener('visibilitychange', onVisibility)
    unsubscribe()
    catalogs++
  }

  function close(): void {
    if (isClosed()) return
    life.abort(new Error('The screen of the project is closed'))
    if (isCutOff) {
      // Has to precede conversation.close, which empties the texts and drops the read.
      const { read, texts } = conversation
      viewState.seen = { rows: rows.value, read: read.value, texts: texts.value }
    }
    stopReading()
    conversation.close()
    rows.value = []
    next.value = undefined
    replicas.value = []
  }

  async function begin(): Promise<void> {
    try {
      // Subscribed before the first load, so a change during it leads to a refresh.
      unsubscribe = port.subscribe(() => void refresh())
      await loadRows()
      // The member may have chosen a conversation while the catalog loaded, and that choice
      // stands.
      if (first && !conversation.isCurrent.value && !conversation.isReading.value) await openConversation(first)
    } catch (failure) {
      fail(failure)
    }
  }

  onMounted(() => {
    if (hasReplicas) {
      readReplicas()
      polling = setInterval(readReplicas, REPLICAS_EVERY_MS)
    }
    document.addEventListener('visibilitychange', onVisibility)
    void begin()
    void port.stopped.then(() => {
      if (isClosed()) return
      isCutOff = true
      stopReading()
      onDisconnected()
    })
  })
  onScopeDispose(close)

  return {
    ...conversation,
    rows,
    hasMore: computed(() => next.value !== undefined),
    isLoadingMore,
    replicas,
    error,
    tab,
    selectTab,
    openConversation,
    refresh: () => void refresh(),
    loadMore: () => loadRows(true).catch(fail),
  }
}
