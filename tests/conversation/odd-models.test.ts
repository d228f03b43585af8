/*
 * Plays the same work twice, once with thoughts and the tool call as tags in the text and once as
 * proper parts of the stream, and expects the same rows both times. Each run begins a task of its
 * own, so its rows hold nothing of the other.
 */
import { call, think, type Turn } from '@quillstead/test-model-provider/turns'
import { beforeAll, expect, it } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { temporaryFolder } from '../shell/running-application.ts'
import { beginTask, hears, openChat, rowsOf, say } from './chat-window.ts'

beforeAll(prepareBuild)

it('a model that writes its thoughts and calls into the text looks like any other', async () => {
  const { user, model } = await openChat(await temporaryFolder())
  const args = { path: 'party.md', content: '# Summer party\n' }

  async function work(message: string, ...turns: Turn[]): Promise<string[]> {
    await beginTask(user)
    model.play(...turns)
    await say(user, message)
    await hears(user, 'It’s written.')
    return rowsOf(user)
  }

  const written = `<tool_call>\n${JSON.stringify({ name: 'write_file', arguments: args })}\n</tool_call>`
  // The call comes in pieces of up to six characters, which cuts its tag in two: '<tool_' and then
  // 'call>' with the line break.
  const inText = await work(
    'Plan a party',
    ['<think>A list is', ' best.</think>\n\nI begin.\n\n', ...written.match(/.{1,6}/gs)!],
    ['<think>Done.</think>It’s written.'],
  )
  const usual = await work(
    'Plan a party',
    [think('A list is best.'), 'I begin.\n\n', call('write_file', args)],
    [think('Done.'), 'It’s written.'],
  )
  expect(inText).toEqual(usual)
  await user.quit()
})
