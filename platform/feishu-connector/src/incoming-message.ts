import { normalize, type RawMessageEvent } from '@larksuiteoapi/node-sdk'
import type { Event } from '../protocol.ts'

type Message = Omit<Extract<Event, { event: 'message' }>, 'event' | 'id' | 'account'>

interface Bot {
  openId: string
  name: string
}

/** What a person has written to the bot; null for anything else. Two bots that answer each other would never end. */
export async function readMessage(
  event: RawMessageEvent,
  bot: Bot,
  nameOf: (person: string) => Promise<string>,
): Promise<Message | null> {
  const message = await normalize(event, { botIdentity: bot })
  const inGroup = message.chatType !== 'p2p'
  if (event.sender.sender_type !== 'user' || (inGroup && !message.mentionedBot)) return null

  const files = message.resources.filter(({ type }) => type !== 'sticker')
  return {
    message: message.messageId,
    inGroup,
    sentAt: message.createTime || Date.now(),
    thread: message.threadId ?? message.chatId,
    sender: { id: message.senderId, name: await nameOf(message.senderId) },
    // Whoever only calls the bot says at least its name.
    text: textOf(message) || (files.length > 0 ? '' : `@${bot.name}`),
    files: files.map(({ type, fileKey, fileName }) => ({ id: fileId(type, fileKey), name: fileName ?? type })),
  }
}

/** The service asks for the kind of a file besides its key. */
export function partsOfFileId(id: string): { type: string; key: string } {
  const [type, key] = id.split(':')
  return { type: type!, key: key! }
}

function fileId(type: string, key: string): string {
  return `${type === 'image' ? 'image' : 'file'}:${key}`
}

/** Without the places that stand for files. */
function textOf({ content, rawContentType, resources }: Awaited<ReturnType<typeof normalize>>): string {
  if (rawContentType === 'sticker') return '[sticker]'
  if (rawContentType !== 'post') return resources.length > 0 ? '' : content
  let text = content
  for (const { fileKey } of resources) {
    text = text.replaceAll(`![image](${fileKey})`, '').replaceAll(`<file key="${fileKey}"/>`, '')
  }
  return text.trim()
}
