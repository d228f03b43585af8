/*
 * Checks that no words of a conversation get lost when the device or the page engine dies, when
 * the computer goes offline, or when somebody reads far back. The tests share what stands behind
 * chat: a long talk is written once before them, two of them open it by its title, and requests to
 * the model add up from test to test. Most steps follow one pattern: queue a turn, say something,
 * wait for the words, disturb something, then compare the rows. Anything that may take a while is
 * polled.
 */
import path from 'node:path'
import { hold } from '@quillstead/test-model-provider/turns'
import type { AgentRuntimeDeviceStatus } from '@quillstead/types/agent-runtime-device'
import { beforeAll, expect, it, onTestFinished, vi } from 'vitest'
import { startConversation } from '../../platform/agent-device/src/conversations.fixture.ts'
import { portOver } from '../agent-device/product-port.ts'
import { enginesOf } from '../shell/running-application.ts'
import { beginTask, click, hears, openChatForAll, pressIn, reload, rowsOf, say, type Window } from './chat-window.ts'
import { JOURNALED_DRAFTS } from './journaled-drafts.ts'

const chat = openChatForAll()

const CUT_OFF = 'The agent was interrupted before it was done'
const RECONNECTING = 'Reconnecting to this conversation'
/** More than two windows hold: 40 messages come at first, then up to 100 at a time. */
const QUESTIONS = Array.from({ length: 150 }, (_, index) => `Question ${index + 1}.`)

// Two tests read it, and it takes long to write.
beforeAll(writeLongTalk)

async function deviceOf(user: Window): Promise<number> {
  return (await user.call<AgentRuntimeDeviceStatus>('agent_runtime_device_status', {})).process.pid!
}

/**
 * Signal 0 only tests for existence, and kill throws when there is no such process.
 */
function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

it('a conversation outlives its device, and goes on by itself', async () => {
  const { user, model } = await chat()
  model.play(['Half an ', hold()])
  await say(user, 'Good morning')
  await hears(user, 'Half an')
  // The next device may be there before anybody has looked.
  await user.page.evaluate(`new MutationObserver(() => {
    if (!document.body.innerText.includes(${JSON.stringify(RECONNECTING)})) return
    window.shownWhenLost ??= document.querySelector('.conversation-timeline').innerText
  }).observe(document.body, { childList: true, subtree: true, characterData: true })`)
  // The observer has to be in place before the kill. It keeps the timeline's text from the first
  // time the notice is seen, and later changes don't overwrite it.
  process.kill(await deviceOf(user), 'SIGKILL')
  await vi.waitFor(async () =>
    expect(await user.page.evaluate('window.shownWhenLost')).toMatch(/Good morning[^]*Half an/),
  )

  // What nobody can know the end of isn't begun anew.
  await hears(user, CUT_OFF)
  expect(await rowsOf(user)).toEqual(['Good morning', 'Half an', CUT_OFF])
  // Queued before the press, because Retry asks the model at once.
  model.play(['A whole answer.'])
  await user.press('Retry')
  await hears(user, 'A whole answer.')
  model.play(['Still here.'])
  await say(user, 'And now?')
  await hears(user, 'Still here.')

  await user.call('agent_runtime_device_stop', {})
  model.play(['Here again.'])
  await say(user, 'And after a rest?')
  await hears(user, 'Here again.')
})

it('a conversation outlives the page engine, with the answer under way and what was just being written', async () => {
  const { user, model, folder } = await chat()
  model.play(['Half an ', hold(), 'answer.'])
  await say(user, 'Good morning')
  await hears(user, 'Half an')
  await user.fill('Task request', 'Not yet sent')
  // A moment after each key press.
  await vi.waitFor(async () => expect(await user.page.evaluate(JOURNALED_DRAFTS)).toContain('Not yet sent'))
  // Only after the draft has reached the database, or the crash would take it along.
  process.kill(enginesOf(path.join(folder, 'data/page-engine'))[0]!, 'SIGSEGV')
  await vi.waitFor(async () => expect(await rowsOf(user)).toEqual(['Good morning', 'Half an']))
  const composer = () => user.page.evaluate(`document.querySelector('.conversation-composer textarea').value`)
  await vi.waitFor(async () => expect(await composer()).toBe('Not yet sent'))
  // The rest of the answer is let go only now, so it has to reach the page that came back.
  model.release()
  await hears(user, 'Half an answer.')
})

it('what is said while the device sleeps stays, and reaches it once', async () => {
  const { user, model } = await chat()
  // Other tests have used the same model, so only the difference counts.
  const before = model.requests.length
  await say(user, 'Good morning')
  await hears(user, 'Done.')
  const device = await deviceOf(user)
  // It would sleep for ever, should the test end early.
  onTestFinished(() => void (isAlive(device) && process.kill(device, 'SIGCONT')))
  process.kill(device, 'SIGSTOP')
  await say(user, 'Are you there?')
  await hears(user, 'Are you there?')
  await user.sees('Send failed')
  await reload(user)
  process.kill(device, 'SIGCONT')
  await hears(user, 'Are you there?')
  await user.press('Send failed · Retry')
  await hears(user, 'Done.')
  expect(await rowsOf(user)).toEqual(['Good morning', 'Done.', 'Are you there?', 'Done.'])
  // One request for each of the two messages. The failed sending and its retry together make one,
  // not two.
  expect(model.requests).toHaveLength(before + 2)
})

it('the notice that the computer is offline hides no words', async () => {
  const { user } = await chat()
  await say(user, 'Good morning')
  await hears(user, 'Done.')
  await user.page.evaluate(`window.dispatchEvent(new Event('offline'))`)
  await user.sees('You are offline')
  // Where it comes to rest: it moves in.
  const [end, firstWords] = await user.page.evaluate<[number, number]>(`(() => {
    const { offsetTop, offsetHeight } = document.querySelector('.desktop-banners')
    const words = document.createRange()
    words.selectNodeContents(document.querySelector('.user-message'))
    return [offsetTop + offsetHeight, words.getBoundingClientRect().top]
  })()`)
  // The lower edge of the banner has to lie above the upper edge of the first message's text, not
  // merely of its box.
  expect(end).toBeLessThan(firstWords)
  await user.page.evaluate(`window.dispatchEvent(new Event('online'))`)
})

it('earlier messages come up to the very first, while the agent answers and after it was away', async () => {
  const { user, model } = await chat()
  // Leaves out answers and other messages, such as 'Tell me', so that the rest can be compared
  // with QUESTIONS.
  const questions = async () => (await rowsOf(user)).filter((row) => row.startsWith('Question '))

  /** Scrolls up to a question, and answers all that have come into view on the way. */
  const readUpTo = async (text: string) => {
    const read: string[] = []
    await vi.waitFor(async () => {
      const shown = await questions()
      // Finds where the rows read so far begin in what is shown now. At first nothing is read, and
      // the empty string matches no question, so all rows are taken.
      const known = shown.indexOf(read[0] ?? '')
      // Puts only the new rows in front. If read begins with 'Question 111.' and the screen now
      // begins with 'Question 91.', known is 20 and those 20 are added. Without an overlap all
      // shown rows go in front, and a gap between them would fail the final comparison.
      read.unshift(...(known < 0 ? shown : shown.slice(0, known)))
      await scrollUp(user)
      // Comes after the scrolling, since its failure is what makes waitFor go round again. As read
      // is an array, 'Question 10.' doesn't pass for 'Question 1.'.
      expect(read).toContain(text)
    })
    return read
  }

  await click(user, 'Long talk')
  await vi.waitFor(async () => expect((await questions()).at(-1)).toBe(QUESTIONS.at(-1)))
  model.play(['I am ', hold()])
  await say(user, 'Tell me')
  await hears(user, 'I am')
  await readUpTo('Question 100.')

  // The device dies with the answer still held and older messages already loaded.
  process.kill(await deviceOf(user), 'SIGKILL')
  await user.press('Back to latest')
  await hears(user, CUT_OFF)
  // Reads afresh from the latest message up: all 150 have to be there, in order, none twice.
  expect(await readUpTo('Question 1.')).toEqual(QUESTIONS)
})

it('whoever takes another way far back in a long conversation stays where it parts', async () => {
  const { user } = await chat()
  await reload(user)
  await click(user, 'Long talk')
  await vi.waitFor(async () => expect(await rowsOf(user)).toContain(QUESTIONS.at(-1)))
  // Both conditions are needed: the first row may be there while the view still stands below the
  // top, and the place measured next would then shift.
  await vi.waitFor(async () => {
    await scrollUp(user)
    expect((await rowsOf(user))[0]).toBe('And the roof?')
    expect(await user.page.evaluate(`document.querySelector('.conversation-timeline__viewport').scrollTop`)).toBe(0)
  })
  const place = await placeOf(user, 'Slate.')

  await pressIn(user, 'Slate.', 'Branch conversation from here')
  // The branch ends with the answer it was taken from.
  await vi.waitFor(async () => expect((await rowsOf(user)).at(-1)).toBe('Slate.'))
  await click(user, 'You also went on with')
  // This answer comes after the parting, so seeing it proves that the first way is shown again.
  await vi.waitFor(async () => expect(await rowsOf(user)).toContain('Larch.'))
  // To the pixel, since switching there and back must not move the text under the reader's eyes.
  expect(await placeOf(user, 'Slate.')).toBe(place)
  expect((await rowsOf(user))[0]).toBe('And the roof?')
})

/** Two questions with their answers, and then all the others. */
async function writeLongTalk(): Promise<void> {
  const { user, model } = await chat()
  // Sends the port's commands through the page's own call, with the prefix that its command names
  // carry.
  const port = portOver({ agent: (command, payload = {}) => user.call(`agent_runtime_${command}`, payload) })
  const conversation = await startConversation(port, { title: 'Long talk' })
  await click(user, 'Long talk')
  await vi.waitFor(async () => expect(await user.page.evaluate('document.title')).toContain('Long talk'))
  for (const [question, answer] of Object.entries({ 'And the roof?': 'Slate.', 'And the walls?': 'Larch.' })) {
    model.play([answer])
    await say(user, question)
    await hears(user, answer)
  }
  // Leaves the long talk before the 150 questions are written to it through the port instead of
  // the composer.
  await beginTask(user)
  // Nobody answers them, since they name no model.
  for (const text of QUESTIONS) await conversation.say(text)
  await reload(user)
}

/** By less than fits into the window. */
function scrollUp({ page }: Window): Promise<void> {
  return page.evaluate(`document.querySelector('.conversation-timeline__viewport').scrollBy(0, -600)`)
}

/** From the top of the window, in whole pixels. */
async function placeOf({ page }: Window, text: string): Promise<number> {
  // Wants a paragraph of an answer with exactly this text; without one, find gives undefined and
  // the call fails.
  return page.evaluate(`(() => {
    const texts = [...document.querySelectorAll('[data-timeline-response-id] p')]
    return Math.round(texts.find(({ innerText }) => innerText === ${JSON.stringify(text)}).getBoundingClientRect().top)
  })()`)
}
