import type { HostedConversation } from '@quillstead/agent-protocol/hosted_product_read'
import type { SharedConversationRead } from '../hosted/files/shared-project-history.ts'
import type { MessageTexts } from './message-texts.ts'

/** What a member had on the screen when the connection ended. Nothing more can be read by it. */
export interface SeenConversations {
  readonly rows: readonly HostedConversation[]
  readonly read: SharedConversationRead | undefined
  readonly texts: MessageTexts
}
