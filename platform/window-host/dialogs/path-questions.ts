import { stat, readdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, extname, isAbsolute, join, resolve } from 'node:path'
import type { PanelAnswer, PathPanel } from '../in-page/wire.ts'
import type { DialogQuestion } from '../services/native-dialogs.ts'
import type { Window } from '../windows/window.ts'

/** Asks in a small window drawn over the page. [] when cancelled, or when the window is closed meanwhile. */
export function askForPath(window: Window, question: DialogQuestion): Promise<string[]> {
  return new Promise((resolveAnswer) => {
    const proposal = question.kind === 'save' && isAbsolute(question.defaultPath) ? dirname(question.defaultPath) : homedir()
    let view: PathPanel = {
      kind: 'path',
      purpose: question.kind,
      many: question.kind === 'folders' && question.many,
      folder: proposal,
      parent: null,
      entries: [],
      fileName: question.kind === 'save' ? basename(question.defaultPath) : '',
    }
    /** The file that the user has been warned of. */
    let replaced = ''

    const panel = window.page.openPanel(view, (answer) => void take(answer))
    const stopWatching = window.on('closed', () => finish([]))
    void enter(proposal)

    function finish(paths: string[]): void {
      stopWatching()
      panel.close()
      resolveAnswer(paths)
    }

    async function enter(folder: string): Promise<void> {
      try {
        view = { ...view, ...await readFolder(resolve(view.folder, folder.replace(/^~(?=$|[/\\])/, homedir()))), problem: undefined }
      } catch {
        view = { ...view, problem: 'This folder cannot be opened' }
      }
      panel.show(view)
    }

    async function save(typedName: string): Promise<void> {
      const path = withExtension(resolve(view.folder, typedName.trim()), question)
      if (!typedName.trim() || await isFolder(path)) {
        view = { ...view, problem: 'Type a name for the file' }
      } else if (path !== replaced && await exists(path)) {
        replaced = path
        view = { ...view, fileName: basename(path), problem: `${basename(path)} exists already. Save again to replace it.` }
      } else {
        return finish([path])
      }
      panel.show(view)
    }

    async function take(answer: PanelAnswer): Promise<void> {
      if ('enter' in answer) await enter(answer.enter)
      if ('save' in answer) await save(answer.save)
      if ('choose' in answer) finish(answer.choose)
      if ('dismissed' in answer) finish([])
    }
  })
}

async function readFolder(folder: string): Promise<Pick<PathPanel, 'folder' | 'parent' | 'entries'>> {
  const names = (await readdir(folder)).filter((name) => !name.startsWith('.'))
  const entries = await Promise.all(names.map(async (name) => {
    const path = join(folder, name)
    return { name, path, isFolder: await isFolder(path) }
  }))
  entries.sort((one, other) => Number(other.isFolder) - Number(one.isFolder) || one.name.localeCompare(other.name))
  return { folder, parent: dirname(folder) === folder ? null : dirname(folder), entries }
}

function withExtension(path: string, question: DialogQuestion): string {
  const extension = question.kind === 'save' ? question.filters[0]?.extensions[0] : undefined
  return !extension || extension === '*' || extname(path) ? path : `${path}.${extension}`
}

async function isFolder(path: string): Promise<boolean> {
  return stat(path).then((found) => found.isDirectory(), () => false)
}

async function exists(path: string): Promise<boolean> {
  return stat(path).then(() => true, () => false)
}
