import { createHash } from 'node:crypto'
import { Type } from '@sinclair/typebox'
import type { Request } from '../protocol.ts'
import { type FeishuClient, ServiceFailure } from './feishu-client.ts'
import { splitMarkdown } from './split-markdown.ts'

/** Replies to a message. A long answer becomes several ones. */
export type SendAnswer = (client: FeishuClient, answer: Extract<Request, { do: 'send' }>) => Promise<void>

/** What the service shows in full. */
const MAX_CHARACTERS = 3500

export function createAnswers(): SendAnswer {
  /** Of answers that were cut off, how many messages have gone out. The service knows their keys only for an hour. */
  const begun = new Map<string, number>()

  return async (client, { thread, replyTo, markdown, key }) => {
    for (const [index, text] of splitMarkdown(markdown, MAX_CHARACTERS).entries()) {
      if (index < (begun.get(key) ?? 0)) continue
      const uuid = createHash('sha256').update(`${key} ${index}`).digest('hex').slice(0, 32)
      const post = { msg_type: 'post', content: JSON.stringify({ zh_cn: { content: [[{ tag: 'md', text }]] } }), uuid }
      await say(client, thread, replyTo, post).catch((error: unknown) => {
        if (!(error instanceof ServiceFailure && error.code === 'malformed')) throw error
        return say(client, thread, replyTo, { msg_type: 'text', content: JSON.stringify({ text }), uuid })
      })
      begun.set(key, index + 1)
    }
    begun.delete(key)
  }
}

/** When the message to reply to is gone, the answer still goes to its thread. */
async function say(client: FeishuClient, thread: string, replyTo: string, data: object): Promise<void> {
  const messages = '/open-apis/im/v1/messages'
  try {
    await client.ask(Said, { method: 'POST', url: `${messages}/${encodeURIComponent(replyTo)}/reply`, data })
  } catch (error) {
    if (!(error instanceof ServiceFailure && error.code === 'gone')) throw error
    const params = { receive_id_type: thread.startsWith('omt_') ? 'thread_id' : 'chat_id' }
    await client.ask(Said, { method: 'POST', url: messages, params, data: { ...data, receive_id: thread } })
  }
}

const Said = Type.Object({})
