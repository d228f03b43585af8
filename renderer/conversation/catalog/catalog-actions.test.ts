/*
 * Checks how ConversationCatalogActions renames and archives, and how the gated port treats a
 * listener that leaves early. The mocked port answers with an encoded ledger cursor and records
 * the requests, while small catalogs write their names into a shared array, so that a test sees
 * which lists were refreshed and in what order. The setup before each test empties both records.
 */
import { encodeAgentLedgerCursor } from '@quillstead/agent-runtime-product-client/ledger-cursor'
import type { ProductConversation } from '@quillstead/types/conversations'
import type { ConversationPort } from '@quillstead/types/product-port'
import { beforeEach, expect, test, vi } from 'vitest'
import { ConversationCatalogActions } from './catalog-actions.ts'
import { idOf } from './catalog.fixture.ts'
import { createGatedCatalogPort } from './gated-port.ts'

const cursor = { conversation_id: idOf(1), home_epoch: '1', after_conversation_seq: '7' }
const schema_version = 'quillstead.product.agent.v1'
const port = {
  getConversation: vi.fn<ConversationPort['getConversation']>(),
  setConversationTitle: vi.fn<ConversationPort['setConversationTitle']>(),
  archiveConversation: vi.fn<ConversationPort['archiveConversation']>(),
}
const order: string[] = []
const catalog = (name: string) => ({ refresh: async () => void order.push(name) })

/**
 * Sets what the port answers from now on: an idle conversation unless the changes say otherwise.
 * Its cursor is encoded, as the actions decode it before they send it.
 */
const conversationWith = (changes: Partial<ProductConversation>) =>
  port.getConversation.mockResolvedValue({
    latest_cursor: encodeAgentLedgerCursor(cursor),
    active_run_ids: [] as string[],
    active_activity_ids: [] as string[],
    ...changes,
  } as ProductConversation)

beforeEach(() => {
  vi.resetAllMocks()
  // The catalogs write to this very array, so it is emptied in place.
  order.length = 0
  // The reset has taken the port's answer away, so an idle conversation is set again.
  conversationWith({})
})

test('renames at the end of the ledger that it has read, then lists anew', async () => {
  const actions = new ConversationCatalogActions(port, catalog('active'), catalog('archived'))
  // Exactly at the limit: 170 characters of 3 bytes and 2 of one byte make 512.
  const title = '屋'.repeat(170) + 'ab'
  await actions.rename(idOf(1), `  ${title}\n`, 'key')
  expect(port.setConversationTitle.mock.calls).toEqual([
    [idOf(1), { schema_version, expected_cursor: cursor, title }, 'key'],
  ])
  expect(order).toEqual(['active', 'archived'])
  await expect(actions.rename(idOf(1), `${title}c`, 'key')).rejects.toThrow('title exceeds 512 UTF-8 bytes')
  await expect(actions.rename(idOf(1), ' \t', 'key')).rejects.toThrow('Conversation title is required')
  // Both refused titles fail before the conversation is read, so the one call is that of the first
  // rename.
  expect(port.getConversation).toHaveBeenCalledOnce()
})

test('archives only where nobody works', async () => {
  const actions = new ConversationCatalogActions(port, catalog('active'))
  for (const work of [{ active_run_ids: ['run'] }, { active_activity_ids: ['activity'] }]) {
    conversationWith(work)
    await expect(actions.archive(idOf(1), 'key')).rejects.toThrow('has active execution and cannot be archived')
  }
  expect(port.archiveConversation).not.toHaveBeenCalled()
  conversationWith({})
  await actions.archive(idOf(1), 'key')
  expect(port.archiveConversation.mock.calls).toEqual([
    [idOf(1), { schema_version, expected_cursor: cursor, active_run_policy: 'reject' }, 'key'],
  ])
  expect(order).toEqual(['active'])
})

test('the catalog waits for the agent, and follows nothing for whoever has left meanwhile', async () => {
  const waiting = Promise.withResolvers<never>()
  const subscribeConversationCatalogV2 = vi.fn(async function* () {})
  const gated = createGatedCatalogPort({ subscribeConversationCatalogV2 } as never, {
    ensureControlPlaneReadyForRead: () => waiting.promise,
  })
  const abort = new AbortController()
  const changes = gated.subscribeConversationCatalogV2('active', abort.signal)[Symbol.asyncIterator]()
  const first = changes.next()
  // The listener leaves before the agent is ready, so the wait ends for somebody who has gone.
  abort.abort()
  waiting.resolve(undefined as never)
  expect(await first).toEqual({ done: true, value: undefined })
  expect(subscribeConversationCatalogV2).not.toHaveBeenCalled()
})
