import { call, hold } from '@quillstead/test-model-provider/turns'
import { beforeAll, expect, test, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { keyboardOf, sendInput } from '../page/keyboard.ts'
import { temporaryFolder } from '../shell/running-application.ts'
import { hears, isAsked, openChat, type Window } from './chat-window.ts'

beforeAll(prepareBuild)

test('by keyboard and by ear people find a conversation, ask, answer and use a terminal', async () => {
  const { user, model } = await openChat(await temporaryFolder())
  const size = { width: 1280, height: 800, deviceScaleFactor: 1, mobile: false }
  await sendInput(user.page, 'Emulation.setDeviceMetricsOverride', size)
  const keyboard = keyboardOf(user.page)
  const spoken = followSpeech(user)

  model.play(['Good morning, Ann.'])
  await keyboard.tabTo('Task request')
  await keyboard.type('Good morning')
  await keyboard.press('Enter')
  await hears(user, 'Good morning, Ann.')
  await keyboard.press('n', { control: true })
  await keyboard.choose('Expand navigation', { back: true })
  await keyboard.choose('Good morning')
  await hears(user, 'Good morning, Ann.')

  const options = [{ label: 'Red' }, { label: 'Blue' }]
  const question = call('interaction_request', { kind: 'single_select', title: 'Which colour?', options })
  model.play([question], ['Blue it ', hold(), 'is.'])
  await keyboard.tabTo('Task request')
  await keyboard.type('Paint the house')
  await keyboard.press('Enter')
  await isAsked(user, 'Which colour?')
  await keyboard.tabTo('Red')
  await keyboard.press('ArrowDown')
  await keyboard.choose('Confirm')
  await hears(user, 'Blue it')
  await vi.waitFor(async () => expect(await spoken()).toMatch(/working.*asks.*working/s))
  model.release()
  await hears(user, 'Blue it is.')
  await vi.waitFor(async () => expect(await spoken()).toMatch(/working.*asks.*working.*answered/s))

  // Each message is one stop for its buttons, with arrows between them.
  for (const _message of ['answer', 'request']) await keyboard.tabTo('Copy', { back: true })
  await keyboard.press('ArrowRight')
  expect(await user.page.evaluate('document.activeElement.ariaLabel')).toBe('Recall to composer')
  await keyboard.choose('Open terminal', { back: true })
  await vi.waitFor(async () => {
    expect(await user.page.evaluate(`document.activeElement.matches('textarea[aria-label="Terminal"]')`)).toBe(true)
  })
  await keyboard.type('expr 20 + 22')
  await keyboard.press('Enter')
  await user.sees('42')
  await user.quit()
})

/** What screen readers have been told to say. */
function followSpeech({ page }: Window): () => Promise<string> {
  const ready = page.evaluate(`(() => {
    window.spoken = []
    new MutationObserver(() => {
      for (const { textContent } of document.querySelectorAll('[role="status"].quillstead-visually-hidden')) {
        if (textContent !== spoken.at(-1)) spoken.push(textContent)
      }
    }).observe(document.body, { subtree: true, childList: true, characterData: true })
  })()`)
  return async () => {
    await ready
    return page.evaluate<string>(`spoken.join('\\n')`)
  }
}
