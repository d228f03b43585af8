import { expect, test, vi } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import type { ConversationControllerSnapshot } from '../../../agent-runtime/open-conversation/conversation-controller.ts'
import type { ConversationCatalogSnapshot } from '../../catalog/catalog-records.ts'
import type { ConversationCatalogStore } from '../../catalog/catalog-store.ts'
import { useReadReceipts } from './use-read-receipts.ts'

const ID = 'conversation'

function listWith(count: number, revision: string): ConversationCatalogSnapshot {
  const row = {
    conversation_id: ID,
    catalog_revision: revision,
    home_epoch: '1',
    unread: { count, latest_visible_revision: '7' },
  }
  return { rows: [row] } as unknown as ConversationCatalogSnapshot
}

test('tells what the user has seen, once it is drawn, and only while they can see it', async () => {
  const visibility = vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('hidden')
  const snapshot = shallowRef<ConversationControllerSnapshot>()
  const isLoading = shallowRef(true)
  let tell = (_: ConversationCatalogSnapshot) => {}
  const acknowledgeRendered = vi
    .fn<ConversationCatalogStore['acknowledgeRendered']>()
    .mockRejectedValue(new Error('No'))
  const scope = effectScope()
  scope.run(() =>
    useReadReceipts(
      { conversationId: () => ID, isLoading: () => isLoading.value, snapshot: () => snapshot.value },
      {
        getSnapshot: () => listWith(1, '1'),
        subscribe(listener) {
          tell = listener
          return () => {}
        },
        acknowledgeRendered,
      },
    ),
  )
  const settle = async () => {
    for (let turn = 0; turn < 3; turn++) await nextTick()
  }

  snapshot.value = { entries: [], conversation: { conversation: { replay: { cursor: 1 } } } } as never
  isLoading.value = false
  await settle()
  expect(acknowledgeRendered).not.toHaveBeenCalled()

  visibility.mockReturnValue('visible')
  document.dispatchEvent(new Event('visibilitychange'))
  await settle()
  expect(acknowledgeRendered).toHaveBeenCalledOnce()
  expect(acknowledgeRendered.mock.lastCall![0]).toMatchObject({
    conversationId: ID,
    catalogRevision: '1',
    seenThrough: '7',
  })

  // A refused one is sent again with the next change, and none when nothing is new.
  tell(listWith(2, '2'))
  await settle()
  expect(acknowledgeRendered).toHaveBeenCalledTimes(2)
  tell(listWith(0, '3'))
  await settle()
  scope.stop()
  document.dispatchEvent(new Event('visibilitychange'))
  await settle()
  expect(acknowledgeRendered).toHaveBeenCalledTimes(2)
})
