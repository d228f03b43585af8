import { computed, nextTick, onScopeDispose, shallowRef, watch } from 'vue'
import type { ConversationControllerSnapshot } from '../../../agent-runtime/open-conversation/conversation-controller.ts'
import { getLogger } from '../../../shell/diagnostics/logger.ts'
import { desktopConversationCatalog } from '../../catalog/app-catalog.ts'
import type { ConversationCatalogStore } from '../../catalog/catalog-store.ts'

export interface ShownConversation {
  /** Empty while none is shown. */
  conversationId: () => string
  isLoading: () => boolean
  snapshot: () => ConversationControllerSnapshot | undefined
}

/** Tells the list of conversations what the user has seen of one, for as long as the calling component stands. */
export function useReadReceipts(
  { conversationId, isLoading, snapshot }: ShownConversation,
  catalog: Pick<
    ConversationCatalogStore,
    'getSnapshot' | 'subscribe' | 'acknowledgeRendered'
  > = desktopConversationCatalog,
): void {
  const listed = shallowRef(catalog.getSnapshot())
  const row = computed(() => listed.value.rows.find(({ conversation_id }) => conversation_id === conversationId()))
  const isVisible = () =>
    conversationId() !== '' && !isLoading() && document.visibilityState === 'visible' && snapshot() !== undefined

  async function acknowledgeVisibleConversationAfterRender(): Promise<void> {
    const [id, seen] = [conversationId(), row.value]
    if (!isVisible() || !seen || seen.unread.count === 0) return
    await nextTick()
    if (!isVisible() || conversationId() !== id) return
    try {
      await catalog.acknowledgeRendered({
        conversationId: id,
        catalogRevision: seen.catalog_revision,
        seenThrough: seen.unread.latest_visible_revision,
        expectedHomeEpoch: seen.home_epoch,
        snapshotTailComplete: true,
        conversationVisible: true,
        renderCommitted: true,
        renderedAt: new Date().toISOString(),
      })
    } catch (error) {
      const logger = getLogger('ConversationCatalogReadReceipt')
      logger.debug('已读确认等待下一次权威渲染', { conversationId: id, error: String(error) })
    }
  }

  const acknowledge = () => void acknowledgeVisibleConversationAfterRender()
  onScopeDispose(catalog.subscribe((next) => (listed.value = next)))
  watch(
    [
      conversationId,
      isLoading,
      () => snapshot()?.conversation.conversation.replay.cursor ?? -1,
      () => snapshot()?.entries.length,
      () => row.value?.catalog_revision,
    ],
    acknowledge,
    { flush: 'post', immediate: true },
  )
  document.addEventListener('visibilitychange', acknowledge)
  onScopeDispose(() => document.removeEventListener('visibilitychange', acknowledge))
}
