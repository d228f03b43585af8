import type { ContentRef } from '@quillstead/agent-protocol/common'
import { type ChannelIngress, decodeChannelIngressText, isChannelMediaType } from '@quillstead/types/channel-messages'
import type { ContentStore } from './content-store.ts'

type Contents = Pick<ContentStore, 'load'>

/** What the user has said. A message from a messenger is kept with who has written it there. */
export function userWords(contents: Contents, content: ContentRef): string {
  const text = Buffer.from(contents.load(content)).toString()
  return decodeChannelIngressText(content.mediaType, text)?.text ?? text
}

/** Somebody who writes from a messenger: perhaps the user, perhaps another whom the user has let in. */
export interface ChatWriter {
  name: string
  isInGroup: boolean
}

/** Nothing for a message that was written in the application. */
export function chatWriterOf(contents: Contents, content: ContentRef): ChatWriter | undefined {
  if (!isChannelMediaType(content.mediaType)) return undefined
  const text = Buffer.from(contents.load(content)).toString()
  if (!decodeChannelIngressText(content.mediaType, text)) return undefined
  const { sender = '', inGroup = false } = JSON.parse(text) as Partial<ChannelIngress>
  return { name: String(sender).replace(/\s+/g, ' ').trim(), isInGroup: inGroup }
}
