import type { ProductConversationPage } from '@quillstead/types/conversations'
import type { DesktopAgentRuntimeClient } from '../port/desktop-client.ts'

/** The one that the user was at last. Automations begin others all the time, and nobody was at work in those. */
export async function findLatestConversation({
  listConversations,
}: Pick<DesktopAgentRuntimeClient, 'listConversations'>): Promise<string | undefined> {
  let after: ProductConversationPage['next_cursor']
  do {
    const page = await listConversations({ lifecycle: 'active', page_size: 50, ...(after && { after }) })
    const latest = page.conversations.find(({ kind }) => kind !== 'automation')
    if (latest) return latest.conversation_id
    after = page.next_cursor
  } while (after)
  return undefined
}
