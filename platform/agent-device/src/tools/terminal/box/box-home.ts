import { mkdir, readdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { isWithin } from '../../../tool-contract/workplace.ts'
import type { KeptFolder } from './kept-folders.ts'

/**
 * A home where programs find settings of their own, and from which whoever looks for the user's files is turned away. They
 * would take for gone what is only hidden, and for kept what isn't.
 */
export async function boxHome(kept: KeptFolder | null, shown: readonly string[]): Promise<string[]> {
  const home = homedir()
  const found = await readdir(home, { withFileTypes: true }).catch(() => [])
  const folders = found.filter((one) => one.isDirectory() || one.isSymbolicLink()).map(({ name }) => name)
  const hidden = folders.filter((name) => name.startsWith('.') && !KEY_FOLDERS.has(name))
  const own = kept ? [...new Set([...USUAL_FOLDERS, ...hidden])] : []
  await Promise.all(own.map((name) => mkdir(path.join(kept!.home, name), { recursive: true })))
  const refusing = folders
    .filter((name) => !own.includes(name))
    .map((name) => path.join(home, name))
    // Who looks for something that is shown has to get there.
    .flatMap((place) => ['--perms', shown.some((one) => isWithin(place, one)) ? '0111' : '0000', '--dir', place])
  const writable = own.flatMap((name) => ['--bind', path.join(kept!.home, name), path.join(home, name)])
  return ['--perms', '0111', '--tmpfs', home, ...writable, ...refusing]
}

/** What the user's own programs have fetched, until commands have fetched something themselves. */
export async function storesToShow({ home }: KeptFolder, isOnline: boolean): Promise<string[]> {
  if (isOnline) return []
  const own = await Promise.all(STORES.map((name) => readdir(path.join(home, name)).catch(() => [])))
  return STORES.filter((_, index) => own[index]!.length === 0).map((name) => path.join(homedir(), name))
}

/** What programs are built with. */
const STORES = '.cargo/git .cargo/registry .m2/repository go/pkg'.split(' ')

/** Whether something lies in a folder of the home where programs keep keys. */
export function liesWithKeys(place: string): boolean {
  const [name = ''] = path.relative(homedir(), place).split(path.sep)
  return KEY_FOLDERS.has(name)
}

const KEY_FOLDERS: ReadonlySet<string> = new Set(
  '.aws .azure .docker .gnupg .kube .mozilla .password-store .ssh .thunderbird'.split(' '),
)

/** Programs make them when they begin, if the user hasn't any. */
const USUAL_FOLDERS = '.cache .cargo .config .dotnet .gradle .java .local .m2 .npm .nuget .pki .yarn go'.split(' ')
