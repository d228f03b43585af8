import { mkdir, readFile, rename } from 'node:fs/promises'
import path from 'node:path'
import { breakOff, call, hold, send } from '@quillstead/test-model-provider/turns'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { expect, it, vi } from 'vitest'
import { keyboardOf, sendInput } from '../page/keyboard.ts'
import { click, hears, openChatForAll, rowsOf, say, written } from './chat-window.ts'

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
