import { call, hold } from '@quillstead/test-model-provider/turns'
import { beforeAll, expect, it, vi } from 'vitest'
import { prepareBuild } from '../../scripts/setup/build.mjs'
import { temporaryFolder } from '../shell/running-application.ts'
import { click, faultsOf, hears, openChat, reload, rowsOf, say, unreadTitles } from './chat-window.ts'

beforeAll(prepareBuild)

it('a conversation grows as the agent answers, and is the same whenever the user comes back', async () => {
  const { user, model } = await openChat(await temporaryFolder())
  /** Whether the agent was given the terminal in this conversation. */
  const hasTerminal = () => user.page.evaluate(`Boolean(document.querySelector('[data-capability-id="terminal"]'))`)
  const print = (text: string) => call('run_terminal_command', { command: `echo ${text}`, description: `Says ${text}` })

  model.play(['Hello ', hold(), 'Ann.'])
  await say(user, 'Good morning')
  await hears(user, 'Hello')
  expect(await rowsOf(user)).toEqual(['Good morning', 'Hello'])
  model.release()
  await hears(user, 'Hello Ann.')

  model.play([print('yes')], [print('no')], ['One of two.'])
  await say(user, 'Run both')
  await user.sees('echo yes')
  await user.press('Allow once')
  await user.sees('echo no')
  await user.press('Deny and ask how to adjust')
  await hears(user, 'One of two.')

  model.play(['Once upon ', hold()])
  await say(user, 'Tell me a story')
  await hears(user, 'Once upon')
  await user.press('Stop')
  await hears(user, 'Stopped')
  const rows = await rowsOf(user)
  expect(rows.slice(3)).toEqual([
    expect.stringMatching(/^01–02\n2 terminal calls[^]*Partly canceled[^]*One of two\.$/),
    'Tell me a story',
    'Once upon',
    'Stopped',
  ])
  expect(await faultsOf(user)).toEqual([])

  // What the agent says elsewhere is new until the user has been there.
  await click(user, 'New task')
  await user.fill('Task request', '@term')
  await click(user, 'Terminal')
  model.play(['A different ', hold(), 'matter.'])
  await say(user, 'Something else')
  await hears(user, 'A different')
  expect(await hasTerminal()).toBe(true)
  await click(user, 'Good morning')
  await vi.waitFor(async () => expect(await rowsOf(user)).toEqual(rows))
  expect(await hasTerminal()).toBe(false)
  model.release()
  await vi.waitFor(async () => expect(await unreadTitles(user)).toEqual(['Something else']))
  await click(user, 'Something else')
  await hears(user, 'A different matter.')
  await vi.waitFor(async () => expect(await hasTerminal()).toBe(true))
  await vi.waitFor(async () => expect(await unreadTitles(user)).toEqual([]))

  // Whoever leaves at once has said it all the same.
  await click(user, 'New task')
  await say(user, 'One more thing')
  await click(user, 'Good morning')
  await vi.waitFor(async () => expect(await unreadTitles(user)).toEqual(['One more thing']))
  await vi.waitFor(async () => expect(await rowsOf(user)).toEqual(rows))
  await reload(user)
  await vi.waitFor(async () => expect(await rowsOf(user)).toEqual(rows))
  await user.quit()
})
