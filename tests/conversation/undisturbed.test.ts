import { mkdir, readFile, rename } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { breakOff, call, hold, send } from '@quillstead/test-model-provider/turns'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { expect, it, onTestFinished, vi } from 'vitest'
import { keyboardOf, sendInput } from '../page/keyboard.ts'
import { click, hears, isAsked, openChatForAll, rowsOf, say, written } from './chat-window.ts'

const chat = openChatForAll()

it('whoever composes the next word while the first message goes out keeps it, and only it', async () => {
  const { user, model } = await chat()
  const { page } = user
  const compose = (text: string) =>
    sendInput(page, 'Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  model.play(['The roof comes first.'])
  await user.fill('Task request', 'What comes first?')
  await page.evaluate(`window.composer = document.querySelector('.conversation-composer textarea')`)
  await keyboardOf(page).press('Enter')
  for (const text of ['n', 'ni', 'ni h', 'ni hao']) await compose(text)
  await vi.waitFor(() => expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('What comes first?'))
  expect(await page.evaluate('composer.isConnected && composer === document.activeElement')).toBe(true)
  expect(await written(user)).toBe('What comes first?ni hao')

  await sendInput(page, 'Input.insertText', { text: '你好' })
  await hears(user, 'The roof comes first.')
  await vi.waitFor(async () => expect(await written(user)).toBe('你好'))
  expect(await rowsOf(user)).toEqual(['What comes first?', 'The roof comes first.'])
  await user.fill('Task request', '')
})

it('a note that breaks off has no card any more, and whoever reads it keeps its text', async () => {
  const { user, model } = await chat()
  const cards = () => user.page.evaluate<number>(`document.querySelectorAll('.timeline-entry__artifact-card').length`)
  const piece = (part: object) =>
    send({ choices: [{ index: 0, delta: { tool_calls: [{ index: 0, ...part }] }, finish_reason: null }] })
  const begun = JSON.stringify({ title: 'Tea', content: 'Boil the water first.' }).slice(0, -2)
  model.play([
    piece({ id: 'a', type: 'function', function: { name: 'artifact_note_create', arguments: '' } }),
    piece({ function: { arguments: begun } }),
    hold(),
    breakOff(),
  ])
  await say(user, 'How do I make tea?')
  await click(user, 'Tea')
  await user.sees('Boil the water first.')
  model.release()
  await user.sees('Unfinished')
  await user.sees('Boil the water first.')
  expect(await cards()).toBe(0)
  await user.press('Close')
})

it('the agent says what a command is for, in its own words', async () => {
  const { user, model } = await chat()
  const command = { command: 'rm -r drafts', description: 'Makes room for the new ones' }
  model.play([call('run_terminal_command', command)], ['There is room.'])
  await say(user, 'Begin anew')
  await isAsked(user, 'In the assistant’s words: “Makes room for the new ones”')
  await user.press('Allow once')
  await hears(user, 'There is room.')
})

it('where panels lie over the conversation, the agent reads websites unseen', async () => {
  const { user, model } = await chat()
  const { page } = user
  const shop = createServer((_, response) => response.end('<title>Lamps</title><p>Two are left.'))
  await new Promise<void>((resolve) => shop.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void shop.close())
  const { port } = shop.address() as AddressInfo
  await sendInput(page, 'Emulation.setDeviceMetricsOverride', {
    width: 1040,
    height: 720,
    deviceScaleFactor: 1,
    mobile: false,
  })
  onTestFinished(() => sendInput(page, 'Emulation.clearDeviceMetricsOverride', {}))
  model.play(
    [call('browser_act', { action: 'navigate', url: `http://127.0.0.1:${port}/` })],
    [call('browser_observe')],
    ['Two lamps are left.'],
  )
  await say(user, 'How many lamps are there?')
  await isAsked(user, `127.0.0.1:${port}`)
  await user.press(`Allow all of 127.0.0.1:${port}`)
  await hears(user, 'Two lamps are left.')
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('Two are left.')
  expect(await page.evaluate(`document.querySelector('.browser-panel')`)).toBeNull()
})

it('a project opens where it lies, also when its folder was removed from the sidebar', async () => {
  const { user, model, folder } = await chat()
  const garden = path.join(folder, 'Garden')
  await mkdir(garden)
  await user.call<WorkspaceRecord>('quillstead_workspace_register', { path: garden })
  const pressAt = (place: string, button: string) =>
    vi.waitFor(async () => {
      const found = `[...document.querySelectorAll('${place}')].find(({ innerText }) => innerText.includes('Garden'))`
      expect(await user.page.evaluate(`${found}?.querySelector('${button}').click() === undefined && !!${found}`)).toBe(
        true,
      )
    })
  const openProject = async () => {
    await click(user, 'Projects')
    await pressAt('.project-card', '.project-card__open')
  }
  await pressAt('.workspace-header', '[aria-haspopup=menu]')
  await user.press('Remove from sidebar')
  await vi.waitFor(async () => {
    expect(await user.page.evaluate(`document.querySelector('aside, nav').innerText`)).not.toContain('Garden')
  })

  await openProject()
  await user.sees('· GARDEN')
  model.play([call('write_file', { path: 'beds.md', content: 'Beans' })], ['Beans come first.'])
  await say(user, 'Plan the beds')
  await hears(user, 'Beans come first.')
  expect(await readFile(path.join(garden, 'beds.md'), 'utf8')).toBe('Beans')

  await rename(garden, `${garden} of last year`)
  await openProject()
  await user.sees('The folder of this workspace isn’t there at the moment.')
  expect(await user.page.evaluate('location.pathname')).toContain('projects')
})
