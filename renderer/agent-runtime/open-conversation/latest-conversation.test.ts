import type { ProductConversationPage, ProductConversationSummary } from '@quillstead/types/conversations'
import { expect, test } from 'vitest'
import { findLatestConversation } from './latest-conversation.ts'

test('what automations have begun is passed over', async () => {
  const pageOf = (...kinds: string[]) =>
    kinds.map((kind, index) => ({ kind, conversation_id: `${kind} ${index}` })) as ProductConversationSummary[]
  const next_cursor = { updated_at: 'earlier', conversation_id: 'a' }
  const head = { schema_version: 'quillstead.product.agent.v1' } as const
  const pages: ProductConversationPage[] = [
    { ...head, conversations: pageOf('automation', 'automation'), next_cursor },
    { ...head, conversations: pageOf('automation', 'direct', 'direct') },
  ]
  const port = { listConversations: async (options?: { after?: object }) => pages[options?.after ? 1 : 0]! }
  expect(await findLatestConversation(port)).toBe('direct 1')
  pages.splice(0, 2, { ...head, conversations: pageOf('automation') })
  expect(await findLatestConversation(port)).toBeUndefined()
})
