import { mkdir } from 'node:fs/promises'
import path from 'node:path'
import { call, hold } from '@quillstead/test-model-provider/turns'
import { expect, it, vi } from 'vitest'
import { keyboardOf, sendInput } from '../page/keyboard.ts'
import {
  click,
  faultsOf,
  hears,
  isAsked,
  openChatForAll,
  pasteFile,
  reload,
  rowsOf,
  unreadTitles,
  type Window,
} from './chat-window.ts'

const chat = openChatForAll()

it('a conversation grows as the agent answers, and is the same whenever the user comes back, by keys alone', async () => {
  const { user, model, folder } = await chat()
  const keys = keyboardOf(user.page)
  /** Whether the agent was given the terminal in this conversation. */
  const hasTerminal = () => user.page.evaluate(`Boolean(document.querySelector('[data-capability-id="terminal"]'))`)
  const print = (text: string) =>
    call('run_terminal_command', { command: `printf ${text}`, description: `Says ${text}` })
  /** The caret is in the field whenever one expects it there. */
  const write = async (text: string) => {
    await vi.waitFor(async () => expect(await user.page.evaluate('document.activeElement.tagName')).toBe('TEXTAREA'))
    await keys.type(text)
  }
  /** Not while the agent is busy, nor in the moment in which a question has given way to the field. */
  const send = () =>
    vi.waitFor(async () => {
      await keys.press('Enter')
      expect(await user.page.evaluate('document.activeElement.value')).toBe('')
    })
  const say = async (text: string) => {
    await write(text)
    await send()
  }

  await mkdir(path.join(folder, 'Harbour Street'))
  await user.call('quillstead_workspace_register', { path: path.join(folder, 'Harbour Street') })
  // A new task that is open already doesn't offer it yet.
  await reload(user)
  await user.sees('New task')
  await keys.press('n', { control: true })
  await write('Good morning')
  await keys.tabTo('Working directory: Default workspace')
  await keys.press('Enter')
  await vi.waitFor(async () => {
    await keys.press('ArrowDown')
    expect(await user.page.evaluate('document.activeElement.innerText')).toContain('Harbour Street')
  })
  await keys.press('Enter')
  await user.sees('HARBOUR STREET')
  await keys.tabTo('Task request', { back: true })
  await pasteFile(user, 'slates.txt', 'Seven grey slates')
  await user.sees('slates.txt')
  model.play([call('list_directory')], ['Hello ', hold(), 'Ann.'])
  await send()
  await hears(user, 'Hello')
  model.release()
  await hears(user, 'Hello Ann.')
  expect(JSON.stringify(model.requests.at(-1))).toContain('Seven grey slates')

  model.play([print('yes')], [print('no')], ['One of two.'])
  await say('Run both')
  await isAsked(user, 'printf yes')
  await keys.choose('Allow once')
  await isAsked(user, 'printf no')
  await keys.choose('Deny and ask how to adjust')
  await hears(user, 'One of two.')

  const options = ['Red', 'Blue'].map((label) => ({ label }))
  model.play([call('interaction_request', { kind: 'single_select', title: 'Which colour?', options })], ['Blue it is.'])
  await say('Paint the house')
  await isAsked(user, 'Which colour?')
  await keys.tabTo('Red')
  await keys.press('ArrowDown')
  await keys.choose('Confirm')
  await hears(user, 'Blue it is.')
  expect(JSON.stringify(model.requests.at(-1))).toContain('Blue')

  model.play(['Once upon ', hold()])
  await say('Tell me a story')
  await hears(user, 'Once upon')
  await keys.press('.', { control: true })
  await hears(user, 'Stopped')
  const rows = await rowsOf(user)
  expect(rows.slice(0, 4)).toEqual([
    expect.stringContaining('Good morning'),
    expect.stringContaining('Hello Ann.'),
    'Run both',
    expect.stringMatching(/^01–02\n2 terminal calls[^]*Partly canceled[^]*One of two\.$/),
  ])
  expect(rows.slice(-3)).toEqual(['Tell me a story', 'Once upon', 'Stopped'])
  expect(await faultsOf(user)).toEqual([])

  // What the agent says elsewhere is new until the user has been there.
  await keys.press('n', { control: true })
  await write('@term')
  await user.sees('Terminal')
  await keys.press('Enter')
  model.play(['A different ', hold(), 'matter.'])
  await say('Something else')
  await hears(user, 'A different')
  expect(await hasTerminal()).toBe(true)
  // The field is in the same place in every frame on the way.
  await user.page.evaluate(`window.placesOfField = new Set(); (function note() {
    placesOfField.add(document.querySelector('.workbench-layout__composer').getBoundingClientRect().left)
    requestAnimationFrame(note)
  })()`)
  await keys.choose('Good morning', { back: true })
  await vi.waitFor(async () => expect(await rowsOf(user)).toEqual(rows))
  expect(await user.page.evaluate('placesOfField.size')).toBe(1)
  expect(await hasTerminal()).toBe(false)
  model.release()
  await vi.waitFor(async () => expect(await unreadTitles(user)).toEqual(['Something else']))
  await keys.choose('Something else', { back: true })
  await hears(user, 'A different matter.')
  await vi.waitFor(async () => expect(await hasTerminal()).toBe(true))
  await vi.waitFor(async () => expect(await unreadTitles(user)).toEqual([]))

  // Whoever leaves at once has said it all the same.
  await keys.press('n', { control: true })
  const asked = model.requests.length
  model.play([hold(), 'Done.'])
  await say('One more thing')
  await click(user, 'Good morning')
  await vi.waitFor(() => expect(model.requests).toHaveLength(asked + 1))
  // An answer that comes before they are gone is nothing new to them.
  await vi.waitFor(async () => expect(await rowsOf(user)).toEqual(rows))
  model.release()
  await vi.waitFor(async () => expect(await unreadTitles(user)).toEqual(['One more thing']))
  await reload(user)
  await vi.waitFor(async () => expect(await rowsOf(user)).toEqual(rows))
})

it('by keyboard and by ear people find a conversation, ask, answer and use a terminal', async () => {
  const { user, model } = await chat()
  const size = { width: 1280, height: 800, deviceScaleFactor: 1, mobile: false }
  await sendInput(user.page, 'Emulation.setDeviceMetricsOverride', size)
  const keyboard = keyboardOf(user.page)
  const spoken = followSpeech(user)

  model.play(['Good evening, Ann.'])
  await keyboard.tabTo('Task request')
  await keyboard.type('Good evening')
  await keyboard.press('Enter')
  await hears(user, 'Good evening, Ann.')
  await keyboard.press('n', { control: true })
  await keyboard.choose('Expand navigation', { back: true })
  await keyboard.choose('Good evening')
  await hears(user, 'Good evening, Ann.')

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
