/*
 * Checks the menu, notices and questions that the shell draws as panels over a page. The page must
 * learn nothing but that a panel is there, so `shown` asks from inside the page while
 * `lookAtPanel` goes through DevTools, which can see into closed shadow roots. Keys and clicks
 * come from `playUser` as real input. All tests share one window, so each leaves it without an
 * open panel.
 */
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
  // The questions take the platform's own `Window`, which the opened object is only known to be
  // after this check.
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
/**
 * For one panel the expected answer is `[1, '']`: a closed root reads as `null`, so the element's
 * own markup is taken, and that must be empty. An open root or visible content would fail here.
 */
const shown = (count: number) => vi.waitFor(async () => expect(await seenByPage()).toEqual([count, '']))

/** What the user sees of the panel; `look` is a function whose `this` is the panel's root. */
async function lookAtPanel<T>(look: string, label = ''): Promise<T> {
  const { session } = user
  const { root } = await session.send('DOM.getDocument', { depth: -1, pierce: true })
  const nodes: (typeof root)[] = [root]
  // The list grows while the loop walks it, so every node is reached, shadow roots included.
  for (const { children = [], shadowRoots = [] } of nodes) nodes.push(...children, ...shadowRoots)
  // Only panels have a closed root here. Those that the engine gives to elements such as the text
  // area are of another type and are passed over.
  const backendNodeId = nodes.find(({ shadowRootType }) => shadowRootType === 'closed')?.backendNodeId
  const { object } = await session.send('DOM.resolveNode', { backendNodeId })
  // Calling the function on the resolved root is what makes the root its `this`.
  const { result } = await session.send('Runtime.callFunctionOn', {
    functionDeclaration: look,
    objectId: object.objectId,
    arguments: [{ value: label }],
    returnByValue: true,
  })
  return result.value as T
}
const panelTexts = () =>
  lookAtPanel<string[]>(`function () {
    return [...this.querySelectorAll('h1, p, button')].map((element) => element.textContent).filter(Boolean)
  }`)
async function clickInPanel(label: string): Promise<void> {
  // Finds the middle of the button: one at x 100 with a width of 40 is clicked at 120.
  const [x, y] = await lookAtPanel<[number, number]>(
    `function (label) {
      const button = [...this.querySelectorAll('button')].find((button) => button.textContent === label)
      const { x, y, width, height } = button.getBoundingClientRect()
      return [x + width / 2, y + height / 2]
    }`,
    label,
  )
  await user.click(x, y)
}

test('the menu works by keyboard, and its editing items reach what had the keyboard', async () => {
  const chosen = vi.fn()
  host.app.setMenu([
    { label: 'File', submenu: [{ role: 'hide' }, { separator: true }, { label: 'New Window', click: chosen }] },
    { label: 'Edit', submenu: [{ role: 'selectAll' }, { role: 'delete' }] },
  ])
  await window.page.evaluate('draft.focus()')
  await press('F10')
  await shown(1)
  // One step down lands on `New Window`, past the entries above it.
  await press('ArrowDown', 'Enter')
  await vi.waitFor(() => expect(chosen).toHaveBeenCalledOnce())
  // The next key would still belong to the menu.
  await shown(0)

  // The first round picks `selectAll`, the second `delete`. The text is gone only if both reach
  // the text area and its selection outlives the menu in between.
  for (const steps of [1, 2]) {
    await press('Alt')
    await shown(1)
    await press('ArrowRight', ...Array<string>(steps).fill('ArrowDown'), 'Enter')
    await shown(0)
  }
  await vi.waitFor(async () => expect(await window.page.evaluate('draft.value')).toBe(''))

  // Whoever is quick asks for the menu while the last item is still at work.
  window.page.commands.edit('selectAll')
  await press('Alt')
  await shown(1)
  await press('Alt')
  await shown(0)
})

test("a notice survives a reload and stays out of the page's reach", async () => {
  // Documents are asked for it as soon as they begin, when nothing of them stands yet.
  await window.page.evaluate('(globalThis.root = document.documentElement).remove()')
  const takeAway = host.dialogs.notice(null, { title: 'Sign in', text: 'Code 123' })
  await window.page.evaluate('document.append(root)')
  await shown(1)
  await window.load('quillstead://app/')
  await shown(1)
  takeAway()
  await shown(0)
})

test('a code never disturbs who is typing, says that it was copied, and can be had again', async () => {
  // The panel takes its language from the document, which is why Chinese labels are expected
  // below.
  await window.page.evaluate(`document.documentElement.lang = 'zh-CN', draft.focus(), draft.value = ''`)
  const takeAway = host.dialogs.notice(null, { title: 'Sign in', text: '123456', isCode: true })
  await shown(1)
  for (const letter of 'a b') await user.session.send('Input.insertText', { text: letter })
  await press('Enter', 'Escape')
  // All the input went to the text area: three inserted characters and the line break from Enter.
  // Escape did not close the notice either.
  expect(await window.page.evaluate('draft.value')).toBe('a b\n')
  expect(await panelTexts()).toEqual(['Sign in', '123456', '复制', '关闭'])

  // It says so for a moment only.
  await lookAtPanel(`function () {
    this.said = []
    new MutationObserver(() => this.said.push(this.textContent)).observe(this, { childList: true, subtree: true })
  }`)
  await clickInPanel('复制')
  // After copying, the panel shrinks to one button that carries the title and brings the code
  // back.
  await vi.waitFor(async () => expect(await panelTexts()).toEqual(['Sign in · 再次显示']))
  const said = await lookAtPanel<string[]>('function () { return this.said }')
  expect(said).toContainEqual(expect.stringContaining('已复制'))
  expect(await window.page.evaluate('document.activeElement.id')).toBe('draft')
  await clickInPanel('Sign in · 再次显示')
  await vi.waitFor(async () => expect(await panelTexts()).toContain('123456'))
  takeAway()
  await shown(0)
})

test('a question keeps the keyboard until it is answered; then it goes where the page wants it', async () => {
  await window.page.evaluate(`document.body.append(document.createElement('input'))`)
  // Not awaited yet, because the keys below have to answer it.
  const answer = askForPath(window, { kind: 'folders', many: false })
  await shown(1)
  // The page moves its focus while the question is open. The keys must still reach the question,
  // and the input gets the keyboard only afterwards.
  await window.page.evaluate(`document.querySelector('input').focus()`)
  await press('Tab', 'Tab', 'Escape')
  // Escape answers with an empty list.
  expect(await answer).toEqual([])
  await shown(0)
  expect(await window.page.evaluate('document.activeElement.tagName')).toBe('INPUT')
})

test('a path to save to is asked for, and an existing file replaced only on purpose', async () => {
  const folder = join(host.userDataPath, 'documents')
  await mkdir(folder)
  await writeFile(join(folder, 'report.txt'), 'old')
  const answered = vi.fn<(paths: string[]) => void>()
  const filters = [{ name: 'Text', extensions: ['txt'] }]
  // The answer is only noted when it comes, so the test can go on typing.
  void askForPath(window, { kind: 'save', defaultPath: join(folder, 'draft'), filters }).then(answered)
  await shown(1)
  // The proposed name is selected.
  await user.session.send('Input.insertText', { text: 'report' })
  let presses = 0
  // Each retry presses Enter once more until the answer is there. The file's ending is not typed
  // but comes from the filter.
  await vi.waitFor(async () => {
    await press('Enter')
    presses += 1
    expect(answered).toHaveBeenCalledWith([join(folder, 'report.txt')])
  })
  // One Enter must not be enough, since `report.txt` already exists.
  expect(presses).toBeGreaterThan(1)
  await shown(0)
})

test('chosen files come with their paths', async () => {
  const { session } = user
  // No file dialog opens while this is on; the engine reports the file input instead, and the
  // listener below fills it in.
  await session.send('Page.setInterceptFileChooserDialog', { enabled: true })
  const path = join(host.userDataPath, 'picture.png')
  await writeFile(path, '')
  // Has to listen before `chooseFiles` is called, or the event could be missed.
  const stop = session.on('Page.fileChooserOpened', ({ backendNodeId }) => {
    void session.send('DOM.setFileInputFiles', { files: [path], backendNodeId })
  })
  const chosen = chooseFiles(window, { many: true, filters: [{ name: 'Pictures', extensions: ['png'] }] })
  await expect(chosen).resolves.toEqual([path])
  stop()
})
