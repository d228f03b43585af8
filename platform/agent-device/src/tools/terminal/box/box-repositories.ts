import { lstat, mkdir, readFile, realpath, rm, rmdir } from 'node:fs/promises'
import path from 'node:path'
import { isWithin, type Workplace } from '../../../tool-contract/workplace.ts'
import { onlyMakesRepository, usesGitAlone } from '../git-alone.ts'
import { mayShow, show } from './box-programs.ts'
import { disarmNew, type Repositories, repositoriesIn } from './new-repositories.ts'

/** What a box shows of repositories, and what in them stays as it is. Git would run some of it later, outside the box. */
export interface RepositoryGuard {
  /** Outside the folder. */
  shown: readonly string[]
  /** Come after the folder itself. */
  mounts: readonly string[]
  /** Whether one may be made where none was. Then nothing may be there that earlier commands have left for Git. */
  isNew: boolean
  /** Must come once the command has ended. */
  close(): Promise<void>
}

export interface RepositoryGuards {
  /** The command is null if it can't change the folder anyway. */
  open(workplace: Workplace, command: string | null): Promise<RepositoryGuard>
}

export function createRepositoryGuards(): RepositoryGuards {
  /** By folder: what wasn't there when the first of those commands began that are still at work, and how many they are. */
  const watched = new Map<string, { users: number; missing: Promise<string[]> }>()

  /** By folder: how many commands may change it now, and which repositories there were before. */
  const atWork = new Map<string, { commands: number; before: Repositories }>()

  /** What is missing now is gone again when the last command has ended. */
  function watch(folder: string, names: readonly string[], used: string[]): Promise<string[]> {
    const one = watched.get(folder) ?? { users: 0, missing: namesMissing(folder, names) }
    watched.set(folder, one)
    one.users += 1
    used.push(folder)
    return one.missing
  }

  async function release(folder: string): Promise<void> {
    const one = watched.get(folder)!
    one.users -= 1
    if (one.users > 0) return
    watched.delete(folder)
    for (const name of await one.missing) {
      const place = path.join(folder, name)
      // A folder that isn't empty is somebody else's: commands couldn't write there.
      await (FILES_RUN_BY_GIT.includes(name) ? rm(place, { force: true }) : rmdir(place)).catch(() => {})
    }
  }

  /** Git alone may write there, but for what it runs, or what leads it to other settings. */
  async function letGitWrite(settings: string, used: string[]): Promise<string[]> {
    const missing = await watch(settings, [...FILES_RUN_BY_GIT, ...FOLDERS_RUN_BY_GIT], used)
    const folders = FOLDERS_RUN_BY_GIT.map((name) => path.join(settings, name))
    await Promise.all(folders.map((folder) => mkdir(folder).catch(() => {})))
    const files = ['config', ...FILES_RUN_BY_GIT.filter((name) => !missing.includes(name))]
    const guarded = [...files.map((name) => path.join(settings, name)), ...folders]
    const areOwn = await Promise.all(
      guarded.map((place) =>
        lstat(place).then(
          (found) => !found.isSymbolicLink(),
          () => false,
        ),
      ),
    )
    return areOwn.includes(false) ? show(settings) : ['--bind', settings, settings, ...guarded.flatMap(show)]
  }

  return {
    async open(workplace, command) {
      const folder = workplace.folder!
      // A device that was killed may have left it.
      if (!atWork.has(folder)) await rmdir(path.join(folder, GIT)).catch(() => {})
      const around = await repositoryAround(workplace)
      const shown = await shownRepository(workplace)
      if (command === null) return { shown, mounts: [], isNew: false, close: async () => {} }

      const used: string[] = []
      const isGit = usesGitAlone(command)
      const below = await repositoriesIn(folder)
      const work = atWork.get(folder) ?? { commands: 0, before: below }
      atWork.set(folder, work)
      work.commands += 1
      const mounts: string[] = []
      for (const place of below.values()) {
        const isFolder = (await lstat(place).catch(() => null))?.isDirectory()
        mounts.push(...(isGit && isFolder ? await letGitWrite(place, used) : show(place)))
      }
      if (isGit && around && !isWithin(folder, around.common)) {
        mounts.push(...(await letGitWrite(around.common, used)))
        if (around.settings !== around.common) {
          await watch(around.settings, ['config.worktree'], used)
          mounts.push('--bind', around.settings, around.settings)
          mounts.push(...['commondir', 'gitdir'].flatMap((name) => show(path.join(around.settings, name))))
        }
      }
      const own = path.join(folder, GIT)
      const isMissing = (await watch(folder, [GIT], used)).includes(GIT)
      const isNew = isMissing && !around && onlyMakesRepository(command)
      // Its place is taken, so that no repository can be made there that runs something later.
      if (isMissing && !isNew) mounts.push('--tmpfs', own, '--remount-ro', own)
      const close = async (): Promise<void> => {
        await Promise.all(used.map(release))
        work.commands -= 1
        if (work.commands > 0) return
        atWork.delete(folder)
        await disarmNew(folder, work.before)
      }
      return { shown, mounts, isNew, close }
    },
  }
}

/** Where the folder is but a part of a repository, or has it elsewhere, commands can read all of that. */
export async function shownRepository(workplace: Workplace): Promise<string[]> {
  const around = await repositoryAround(workplace)
  return around ? [around.common, around.top].filter((place) => !isWithin(workplace.folder!, place)) : []
}

const GIT = '.git'

/** Programs that Git runs stand there, or where it finds more of that, or whom it reaches. */
const FOLDERS_RUN_BY_GIT = 'hooks info modules worktrees remotes branches'.split(' ')
const FILES_RUN_BY_GIT = ['commondir', 'config.worktree']

async function namesMissing(folder: string, names: readonly string[]): Promise<string[]> {
  const found = await Promise.all(names.map((name) => lstat(path.join(folder, name)).catch(() => null)))
  return names.filter((_, index) => found[index] === null)
}

interface Repository {
  top: string
  /** Of this tree alone. */
  settings: string
  /** Of all its trees. */
  common: string
}

/** The one that the folder belongs to, unless more than that lies in there. */
async function repositoryAround(workplace: Workplace): Promise<Repository | null> {
  for (let top = workplace.folder!; ; top = path.dirname(top)) {
    const found = await repositoryAt(top)
    if (found) return mayShow(top, workplace) && mayShow(found.common, workplace) ? { top, ...found } : null
    if (top === path.dirname(top)) return null
  }
}

/** A work tree has its repository elsewhere. Whether that is one shows in its naming the tree, too. */
async function repositoryAt(top: string): Promise<Omit<Repository, 'top'> | null> {
  const git = path.join(top, GIT)
  try {
    if ((await lstat(git)).isDirectory()) return { settings: git, common: git }
    const named = /^gitdir: (.+)$/m.exec(await readFile(git, 'utf8'))![1]!
    const settings = await realpath(path.resolve(top, named))
    const tree = await readFile(path.join(settings, 'gitdir'), 'utf8')
    const isItsOwn = path.resolve(settings, tree.trim()) === git && !isWithin(top, settings)
    return isItsOwn ? { settings, common: path.join(settings, '../..') } : null
  } catch {
    return null
  }
}
