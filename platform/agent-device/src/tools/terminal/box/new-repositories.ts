import { execFile } from 'node:child_process'
import { lstat, readdir, readFile, realpath, rename, rm, writeFile } from 'node:fs/promises'
import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { promisify } from 'node:util'
import { deviceEnvironment } from '../../../terminals/program-start.ts'
import { isWithin } from '../../../tool-contract/workplace.ts'
import { harmlessSettings } from './git-settings.ts'

/** By what the disk calls them, which stays when they are moved. */
export type Repositories = ReadonlyMap<string, string>

/** All within a folder, also further down. Packages that are installed there have none. */
export async function repositoriesIn(folder: string): Promise<Repositories> {
  const tests = ['-xdev', '-name', 'node_modules', '-prune', '-o', '-name', '.git', '-prune', '-printf', '%i:%p\\0']
  const options = { env: deviceEnvironment(), maxBuffer: 1 << 24, timeout: 5000 }
  const sought = promisify(execFile)('find', [folder, ...tests], options)
  const { stdout = '' } = await sought.catch((error: { stdout?: string }) => error)
  const found = stdout.split('\0').filter(Boolean)
  return new Map(found.map((entry) => [entry.slice(0, entry.indexOf(':')), entry.slice(entry.indexOf(':') + 1)]))
}

/**
 * A command may make repositories further down, and Git looks into them from the one above. Whatever it would run there,
 * outside the box, is taken away.
 */
export async function disarmNew(folder: string, before: Repositories): Promise<void> {
  for (const [id, place] of await repositoriesIn(folder)) {
    // That of the folder itself has a guard of its own.
    const isNew = !before.has(id) && place !== path.join(folder, '.git')
    // By another name it is none.
    if (isNew) await disarm(place, folder).catch(() => rename(place, `${place}-${randomUUID()}`))
  }
}

async function disarm(place: string, folder: string): Promise<void> {
  const found = await lstat(place)
  const settings = found.isFile() ? await folderNamedIn(place) : await realpath(place)
  // Elsewhere no command has changed anything.
  if (!isWithin(folder, settings)) return
  const file = path.join(settings, 'config')
  const harmless = (await lstat(file).catch(() => null)) && (await harmlessSettings(file))
  if (harmless !== null) {
    // It may be a link by now, which must not be followed.
    await writeFile(`${file}.new`, harmless, { flag: 'wx' })
    await rename(`${file}.new`, file)
  }
  for (const name of ['commondir', 'config.worktree']) await rm(path.join(settings, name), { force: true })
  const hooks = path.join(settings, 'hooks')
  const isOwn = (await lstat(hooks).catch(() => null))?.isDirectory()
  if (!isOwn) return rm(hooks, { force: true })
  const names = (await readdir(hooks)).filter((name) => !name.endsWith('.sample'))
  for (const name of names) await rm(path.join(hooks, name), { recursive: true, force: true })
}

async function folderNamedIn(file: string): Promise<string> {
  const named = /^gitdir: (.+)$/m.exec(await readFile(file, 'utf8'))?.[1] ?? '.'
  return realpath(path.resolve(path.dirname(file), named))
}
