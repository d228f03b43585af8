/*
 * Sends one answer in three parts through a client that fails at the second, then sends it again
 * with the same key and expects only the parts still owed.
 */
import { expect, test } from 'vitest'
import { createAnswers } from './answers.ts'
import { type FeishuClient, ServiceFailure } from './feishu-client.ts'

test('an answer that was cut off goes on where it stopped', async () => {
  const sent: string[] = []
  let isCutOff = true
  const client = {
    async ask(_, { data }) {
      if (isCutOff && sent.length === 1) throw new ServiceFailure('unreachable')
      sent.push((data as { content: string }).content)
      return {}
    },
  } as Partial<FeishuClient> as FeishuClient
  const send = createAnswers()
  // Each paragraph has 3200 characters, so under the limit of 3500 no two share a message.
  const markdown = ['one ', 'two ', 'end '].map((word) => word.repeat(800)).join('\n\n')
  const answer = { do: 'send', account: 'a', thread: 'oc_chat', replyTo: 'om_1', markdown, key: 'key' } as const
  await expect(send(client, answer)).rejects.toMatchObject({ code: 'unreachable' })
  isCutOff = false
  await send(client, answer)
  expect(sent.map((content) => /one|two|end/.exec(content)?.[0])).toEqual(['one', 'two', 'end'])
})
