import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { chooseFiles } from '../../platform/window-host/dialogs/file-questions.ts'
import { askForPath } from '../../platform/window-host/dialogs/path-questions.ts'
import { Window } from '../../platform/window-host/windows/window.ts'
import { playUser, startTestHost, type TestHost } from './test-host.ts'

let host: TestHost
let window: Window
let user: Awaited<ReturnType<typeof playUser>>

beforeAll(async () => {
  host = await startTestHost({ '/': '<title>Home</title><textarea id="draft">words</textarea>' })
  const opened = await host.open('quillstead://app/')
  if (!(opened instanceof Window)) throw new Error('These tests reach behind the contract')
  window = opened
  user = await playUser(window)
})
afterAll(() => host.close())

async function press(...keys: string[]): Promise<void> {
  for (const key of keys) await user.press(key)
}

/** How many panels there are, and all that the page can find out about them. */
const seenByPage = () =>
  window.page.evaluate(`(() => {
  const layers = [...document.querySelectorAll(':popover-open')]
  return [layers.length, layers.map((layer) => layer.shadowRoot ?? layer.innerHTML).join()]
})()`)
const shown = (count: number) => vi.waitFor(async () => expect(await seenByPage()).toEqual([count, '']))

test('the menu works by keyboard, and its editing items reach what had the keyboard', async () => {
  const chosen = vi.fn()
  host.app.setMenu([
    { label: 'File', submenu: [{ role: 'hide' }, { separator: true }, { label: 'New Window', click: chosen }] },
    { label: 'Edit', submenu: [{ role: 'selectAll' }, { role: 'delete' }] },
  ])
  await window.page.evaluate('draft.focus()')
  await press('F10')
  await shown(1)
  await press('ArrowDown', 'Enter')
  await vi.waitFor(() => expect(chosen).toHaveBeenCalledOnce())

  for (const steps of [1, 2]) {
    await press('Alt')
    await shown(1)
    await press('ArrowRight', ...Array<string>(steps).fill('ArrowDown'), 'Enter')
    await shown(0)
  }
  await vi.waitFor(async () => expect(await window.page.evaluate('draft.value')).toBe(''))
})

test("a notice survives a reload and stays out of the page's reach", async () => {
  host.dialogs.notice(null, { title: 'Sign in', text: 'Code 123' })
  await shown(1)
  await window.load('quillstead://app/')
  await shown(1)
  await press('Escape')
  await shown(0)
})

test('a notice keeps the keyboard until it is read; then it goes where the page wants it', async () => {
  await window.page.evaluate(`document.body.append(document.createElement('input'))`)
  host.dialogs.notice(null, { title: 'Sign in', text: '123456' })
  await shown(1)
  await window.page.evaluate(`document.querySelector('input').focus()`)
  await press('Tab', 'Tab', 'Escape')
  await shown(0)
  expect(await window.page.evaluate('document.activeElement.tagName')).toBe('INPUT')
})

test('a path to save to is asked for, and an existing file replaced only on purpose', async () => {
  const folder = join(host.userDataPath, 'documents')
  await mkdir(folder)
  await writeFile(join(folder, 'report.txt'), 'old')
  const answered = vi.fn<(paths: string[]) => void>()
  const filters = [{ name: 'Text', extensions: ['txt'] }]
  void askForPath(window, { kind: 'save', defaultPath: join(folder, 'draft'), filters }).then(answered)
  await shown(1)
  // The proposed name is selected.
  await user.session.send('Input.insertText', { text: 'report' })
  let presses = 0
  await vi.waitFor(async () => {
    await press('Enter')
    presses += 1
    expect(answered).toHaveBeenCalledWith([join(folder, 'report.txt')])
  })
  expect(presses).toBeGreaterThan(1)
  await shown(0)
})

test('chosen files come with their paths', async () => {
  const { session } = user
  await session.send('Page.setInterceptFileChooserDialog', { enabled: true })
  const path = join(host.userDataPath, 'picture.png')
  await writeFile(path, '')
  const stop = session.on('Page.fileChooserOpened', ({ backendNodeId }) => {
    void session.send('DOM.setFileInputFiles', { files: [path], backendNodeId })
  })
  const chosen = chooseFiles(window, { many: true, filters: [{ name: 'Pictures', extensions: ['png'] }] })
  await expect(chosen).resolves.toEqual([path])
  stop()
})
