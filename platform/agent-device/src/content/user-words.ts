import type { ContentRef } from '@quillstead/agent-protocol/common'
import { type ChannelIngress, decodeChannelIngressText, isChannelMediaType } from '@quillstead/types/channel-messages'
import type { ContentStore } from './content-store.ts'

/** What the user has said, or somebody else from a messenger. */
export interface SaidMessage {
  text: string
  /** Missing for what was written in the application. */
  writer?: ChatWriter
}

/** Somebody who writes from a messenger: perhaps the user, perhaps another whom the user has let in. */
export interface ChatWriter {
  name: string
  isInGroup: boolean
}

export function readMessage(contents: Pick<ContentStore, 'load'>, content: ContentRef): SaidMessage {
  const raw = Buffer.from(contents.load(content)).toString()
  if (!isChannelMediaType(content.mediaType)) return { text: raw }
  const message = decodeChannelIngressText(content.mediaType, raw)
  if (!message) return { text: raw }
  const { sender = '', inGroup = false } = JSON.parse(raw) as Partial<ChannelIngress>
  return { text: message.text, writer: { name: sender.replace(/\s+/g, ' ').trim(), isInGroup: inGroup } }
}
