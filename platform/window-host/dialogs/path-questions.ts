import { stat, readdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, extname, isAbsolute, join, resolve } from 'node:path'
import type { PanelAnswer, PathPanel } from '../in-page/wire.ts'
import type { DialogQuestion } from '../services/native-dialogs.ts'
import type { Window } from '../windows/window.ts'

type View = Pick<PathPanel, 'folder' | 'parent' | 'entries'>

/** Asks in a small window drawn over the page. [] when cancelled, or when the window is closed meanwhile. */
export async function askForPath(window: Window, question: DialogQuestion): Promise<string[]> {
  const isSaving = question.kind === 'save'
  const proposal = isSaving && isAbsolute(question.defaultPath) ? dirname(question.defaultPath) : homedir()
  const start = await readFolder(proposal).catch(() => readFolder(homedir()))
  const panel: PathPanel = {
    kind: 'path',
    purpose: question.kind,
    many: !isSaving && question.many,
    fileName: isSaving ? basename(question.defaultPath) : '',
    ...start,
  }
  return new Promise((answer) => showQuestion(window, panel, question, answer))
}

function showQuestion(
  window: Window,
  start: PathPanel,
  question: DialogQuestion,
  answer: (paths: string[]) => void,
): void {
  let current = start
  /** The file that the user has been warned of. */
  let replaced = ''
  const panel = window.page.openPanel(start, (given) => void take(given))
  const stopWatching = window.on('closed', () => finish([]))

  function finish(paths: string[]): void {
    stopWatching()
    panel.close()
    answer(paths)
  }

  function show(change: Partial<PathPanel>): void {
    current = { ...current, problem: undefined, ...change }
    panel.show(current)
  }

  async function enter(typed: string): Promise<void> {
    const folder = resolve(current.folder, typed.replace(/^~(?=$|[/\\])/, homedir()))
    show(await readFolder(folder).catch(() => ({ problem: 'closed-folder' as const })))
  }

  async function save(typed: string): Promise<void> {
    const path = withExtension(resolve(current.folder, typed.trim()), question)
    if (!typed.trim() || (await isFolder(path))) return show({ problem: 'no-name' })
    if (path === replaced || !(await exists(path))) return finish([path])
    replaced = path
    show({ fileName: basename(path), problem: 'existing-file' })
  }

  async function take(given: PanelAnswer): Promise<void> {
    if ('enter' in given) await enter(given.enter)
    if ('save' in given) await save(given.save)
    if ('choose' in given) finish(given.choose)
    if ('dismissed' in given) finish([])
  }
}

async function readFolder(folder: string): Promise<View> {
  const names = (await readdir(folder)).filter((name) => !name.startsWith('.'))
  const entries = await Promise.all(
    names.map(async (name) => {
      const path = join(folder, name)
      return { name, path, isFolder: await isFolder(path) }
    }),
  )
  entries.sort((one, other) => Number(other.isFolder) - Number(one.isFolder) || one.name.localeCompare(other.name))
  return { folder, parent: dirname(folder) === folder ? null : dirname(folder), entries }
}

function withExtension(path: string, question: DialogQuestion): string {
  const extension = question.kind === 'save' ? question.filters[0]?.extensions[0] : undefined
  return !extension || extension === '*' || extname(path) ? path : `${path}.${extension}`
}

async function isFolder(path: string): Promise<boolean> {
  return stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  )
}

async function exists(path: string): Promise<boolean> {
  return stat(path).then(
    () => true,
    () => false,
  )
}
