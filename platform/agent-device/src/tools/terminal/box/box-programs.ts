import { execFile } from 'node:child_process'
import { access, constants, readdir, readlink, realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import { deviceEnvironment } from '../../../terminals/program-start.ts'
import { isWithin, type Workplace } from '../../../tool-contract/workplace.ts'
import { liesWithKeys } from './box-home.ts'

/** What is installed, and what belongs to that. */
export const SYSTEM =
  '/bin /etc /lib /lib32 /lib64 /libx32 /nix /opt /sbin /sys /usr /var/cache/fontconfig /var/lib'.split(' ')

export const show = (place: string): string[] => ['--ro-bind-try', place, place]

/** Where programs are that users install for themselves: in the usual places, and wherever `PATH` leads. */
export async function programPlaces(searchPath: string, workplace: Workplace): Promise<string[]> {
  const home = homedir()
  // Those in the folder are there anyway, and commands can change where their links lead.
  const isElsewhere = (place: string) => !isInstalled(place) && !isWithin(workplace.folder!, place)
  const named = searchPath.split(path.delimiter).filter(isElsewhere)
  const led = await Promise.all(named.map(leadsTo))
  const usual = PROGRAMS_AT_HOME.map((name) => path.join(home, name))
  const places = [...new Set([...usual, ...named.flatMap(wholeProgram), ...led.flat().flatMap(wholeProgram)])]
  // What nobody may read can't be shown either.
  const areThere = await Promise.all(
    places.map((place) =>
      access(place, constants.R_OK).then(
        () => true,
        () => false,
      ),
    ),
  )
  return places.filter((place, index) => areThere[index] && mayShow(place, workplace))
}

/** Whether neither the user's whole home lies in there, nor keys, nor what the device keeps for itself. */
export function mayShow(place: string, { ownFolder }: Workplace): boolean {
  const holdsTooMuch = [homedir(), ownFolder].some((one) => isWithin(place, one))
  return !holdsTooMuch && !isWithin(ownFolder, place) && !liesWithKeys(place)
}

export function isInstalled(place: string): boolean {
  return SYSTEM.some((one) => isWithin(one, place))
}

/**
 * Doors to services, through which a command could get out, and what only root may read, when it is root who works here:
 * nothing of both can be reached.
 */
export async function findSecrets(): Promise<{ folders: string[]; files: string[] }> {
  const isRoot = process.getuid?.() === 0
  const ofRoot = ['-o', '-type', 'd', '!', '-perm', '-005', '-prune', '-o', '-type', 'f', '!', '-perm', '-004']
  const sought = ['-type', 's', ...(isRoot ? ofRoot : [])]
  const tests = ['/etc', '/opt', '/var/lib', '-xdev', '-maxdepth', '4', '(', ...sought, ')', '-printf', '%y%p\\0']
  const options = { env: deviceEnvironment(), maxBuffer: 1 << 24, timeout: 5000 }
  // Whatever can't be looked into fails, though the rest is told.
  const { stdout = '' } = await promisify(execFile)('find', tests, options).catch((error: { stdout?: string }) => error)
  const found = stdout.split('\0').filter(Boolean)
  const [folders, files] = [true, false].map((isFolder) =>
    found.filter((one) => one.startsWith('d') === isFolder).map((one) => one.slice(1)),
  ) as [string[], string[]]
  return { folders, files }
}

/** Graphics cards compute, too. By these files nobody gets at the screen. */
export async function showDevices(): Promise<string[]> {
  const [cards, all] = await Promise.all(['/dev/dri', '/dev'].map((folder) => readdir(folder).catch(() => [])))
  const places = [
    ...cards!.filter((name) => name.startsWith('renderD')).map((name) => `/dev/dri/${name}`),
    ...all!.filter((name) => /^(nvidia\w*|nvidia-(caps|uvm.*)|kfd)$/.test(name)).map((name) => `/dev/${name}`),
  ]
  return places.flatMap((place) => ['--dev-bind-try', place, place])
}

/** Keys lie beside some of them. */
const PROGRAMS_AT_HOME = `.bun .cache/ms-playwright .cache/puppeteer .cargo/bin .conda .deno
  .fonts .ghcup .julia .juliaup .local/bin .local/lib .local/share/fnm .local/share/fonts .local/share/mise
  .local/share/pipx .local/share/pnpm  .local/share/uv .npm-global .nvm .opam .pyenv .rbenv .rustup
  .sdkman .volta R anaconda3 bin go/bin miniconda3 miniforge3`.split(/\s+/)

/** Many a program there is a link to where it really lies, perhaps by way of another one. */
async function leadsTo(folder: string): Promise<string[]> {
  const found = await readdir(folder, { withFileTypes: true }).catch(() => [])
  const links = found.filter((one) => one.isSymbolicLink()).map(({ name }) => path.join(folder, name))
  const targets = await Promise.all(
    links.map(async (link) => {
      const [next, real] = await Promise.all([readlink(link), realpath(link).catch(() => link)])
      return [path.resolve(folder, next), real]
    }),
  )
  return [...new Set(targets.flat().map((file) => path.dirname(file)))].filter((place) => !isInstalled(place))
}

/** With the libraries beside it, but with nothing else that the user has there. */
function wholeProgram(folder: string): string[] {
  const parent = path.dirname(folder)
  if (!/^(s?bin|\.bin|shims|libexec)$/.test(path.basename(folder)) || parent === homedir()) return [folder]
  const name = path.basename(parent)
  if (path.dirname(parent) !== homedir()) return [parent]
  if (name.startsWith('.')) return [SHARED_FOLDERS.has(name) ? folder : parent]
  return [folder, ...['lib', 'libexec', 'share'].map((beside) => path.join(parent, beside))]
}

const SHARED_FOLDERS: ReadonlySet<string> = new Set(['.cache', '.cargo', '.config', '.gem', '.local', '.npm'])
