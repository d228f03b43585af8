/*
 * Branches a long conversation near its beginning, switches back to the way it had taken before,
 * and checks that the shared answer hasn't moved on the screen. Two answered questions come first
 * and 150 unanswered ones after them, so the beginning has to be scrolled into reach. The height
 * of `Slate.` is measured before branching and compared after the switch.
 */
import { expect, test, vi } from 'vitest'
import { startConversation } from '../../platform/agent-device/src/conversations.fixture.ts'
import { portOver } from '../agent-device/product-port.ts'
import { click, hears, openChatForAll, pressIn, reload, rowsOf, say, type Window } from './chat-window.ts'

const chat = openChatForAll()
/** More than a conversation opens with, and more than come at a time. */
const COUNT = 150

test('whoever takes another way far back in a long conversation stays where it parts', async () => {
  const { user, model } = await chat()
  const port = portOver({ agent: (command, payload = {}) => user.call(`agent_runtime_${command}`, payload) })
  const conversation = await startConversation(port, { title: 'Long talk' })
  await click(user, 'Long talk')
  await vi.waitFor(async () => expect(await user.page.evaluate('document.title')).toContain('Long talk'))
  // The conversation parts after `Slate.`, so the second pair belongs to the old way alone and its
  // answer shows which way is open.
  for (const [question, answer] of Object.entries({ 'And the roof?': 'Slate.', 'And the walls?': 'Larch.' })) {
    model.play([answer])
    await say(user, question)
    await hears(user, answer)
  }
  // Nobody answers them, since they name no model.
  for (let index = 1; index <= COUNT; index++) await conversation.say(`Question ${index}.`)
  await reload(user)
  await vi.waitFor(async () => expect(await rowsOf(user)).toContain(`Question ${COUNT}.`))
  // Each try scrolls a little further, since older rows arrive bit by bit; the first question on
  // top at a scroll position of 0 means that nothing is left above.
  await vi.waitFor(async () => {
    await user.page.evaluate(`document.querySelector('.conversation-timeline__viewport').scrollBy(0, -600)`)
    expect((await rowsOf(user))[0]).toBe('And the roof?')
    expect(await user.page.evaluate(`document.querySelector('.conversation-timeline__viewport').scrollTop`)).toBe(0)
  })
  const place = await placeOf(user, 'Slate.')

  await pressIn(user, 'Slate.', 'Branch conversation from here')
  await vi.waitFor(async () => expect((await rowsOf(user)).at(-1)).toBe('Slate.'))
  await click(user, 'You also went on with')
  await vi.waitFor(async () => expect(await rowsOf(user)).toContain('Larch.'))
  expect(await placeOf(user, 'Slate.')).toBe(place)
  expect((await rowsOf(user))[0]).toBe('And the roof?')
})

/** From the top of the window, in whole pixels. */
async function placeOf({ page }: Window, text: string): Promise<number> {
  return page.evaluate(`(() => {
    const texts = [...document.querySelectorAll('[data-timeline-response-id] p')]
    return Math.round(texts.find(({ innerText }) => innerText === ${JSON.stringify(text)}).getBoundingClientRect().top)
  })()`)
}
