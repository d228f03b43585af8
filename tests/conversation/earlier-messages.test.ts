/*
 * Fills a conversation with 150 unanswered questions and scrolls up through it twice: part of the
 * way while an answer is held open, then to the very first after the agent's process was killed.
 * The questions are added through the application's commands, not through the page. What was read
 * on the way is pieced together from overlapping views, so a gap, a repeat or a wrong order shows
 * in the final comparison.
 */
import type { AgentRuntimeDeviceStatus } from '@quillstead/types/agent-runtime-device'
import { hold } from '@quillstead/test-model-provider/turns'
import { beforeAll, expect, it, vi } from 'vitest'
import { startConversation } from '../../platform/agent-device/src/conversations.fixture.ts'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { portOver } from '../agent-device/product-port.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { click, hears, openChat, rowsOf, say } from './chat-window.ts'

beforeAll(prepareBuild)

/** More than two windows hold: 40 messages come at first, then up to 100 at a time. */
const COUNT = 150

it('earlier messages come up to the very first, while the agent answers and after it was away', async () => {
  const { user, model } = await openChat(await temporaryFolder())
  const port = portOver({ agent: (command, payload = {}) => user.call(`agent_runtime_${command}`, payload) })
  const conversation = await startConversation(port, { title: 'Long talk' })
  // Nobody answers them, since they name no model.
  const texts = Array.from({ length: COUNT }, (_, index) => `Question ${index + 1}.`)
  for (const text of texts) await conversation.say(text)
  const questions = async () => (await rowsOf(user)).filter((row) => row.startsWith('Question '))

  /** Scrolls up to a question, and answers all that have come into view on the way. */
  const readUpTo = async (text: string) => {
    const read: string[] = []
    await vi.waitFor(async () => {
      const shown = await questions()
      const known = shown.indexOf(read[0] ?? '')
      // Only what lies above the topmost question read so far is new. If that is Question 120 and
      // the view begins with Question 111, its index is 9 and the nine before it are put in front;
      // with nothing read yet, the whole view is taken.
      read.unshift(...(known < 0 ? shown : shown.slice(0, known)))
      await user.page.evaluate(`document.querySelector('.conversation-timeline__viewport').scrollBy(0, -400)`)
      expect(read).toContain(text)
    })
    return read
  }

  await click(user, 'Long talk')
  await vi.waitFor(async () => expect((await questions()).at(-1)).toBe(texts.at(-1)))
  model.play(['I am ', hold()])
  await say(user, 'Tell me')
  await hears(user, 'I am')
  await readUpTo('Question 100.')

  const { process: device } = await user.call<AgentRuntimeDeviceStatus>('agent_runtime_device_status', {})
  process.kill(device.pid!, 'SIGKILL')
  await user.press('Back to latest')
  await hears(user, 'Stopped')
  expect(await readUpTo('Question 1.')).toEqual(texts)
  await user.quit()
})
