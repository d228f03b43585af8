import { execFile } from 'node:child_process'
import { lstat } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'
import { promisify } from 'node:util'
import { deviceEnvironment, installedProgram, programEnvironment } from '../../../terminals/program-start.ts'
import { isWithin, type Place, SKILLS_FOLDER, type Workplace } from '../../../tool-contract/workplace.ts'
import { boxHome, storesToShow } from './box-home.ts'
import { boxNetwork, canKeepDesktopAway } from './box-network.ts'
import { findSecrets, programPlaces, show, showDevices, SYSTEM } from './box-programs.ts'
import { createRepositoryGuards, shownRepository } from './box-repositories.ts'
import { gitSettings } from './git-settings.ts'
import { createKeptFolders, handOver } from './kept-folders.ts'
import { placesOutside } from './places-outside.ts'

/**
 * Where a command finds the installed programs, a home of its own and the folder of its conversation, and nothing else of
 * this computer.
 */
export interface CommandBox {
  /** What is written before the command. */
  start: readonly string[]
  environment: Record<string, string | undefined>
  reach: BoxReach
  /** Must come once the command has ended. */
  close(): Promise<void>
}

/** With "look" it can't even change the folder. */
export type BoxReach = 'look' | 'folder' | 'internet'

export interface CommandBoxes {
  /** Whether commands of this conversation can run in a box. A folder with all that the user has would be none. */
  has(workplace: Workplace): Promise<boolean>
  /** What a command names outside the folder, and may read there if the user lets it. */
  placesOutside(workplace: Workplace, command: string): Promise<Place[]>
  /** Whether a command with the internet is kept from the programs on the user's screen. */
  keepsDesktopAway(): Promise<boolean>
  open(workplace: Workplace, order: BoxOrder): Promise<CommandBox>
}

export interface BoxOrder {
  command: string
  reach: BoxReach
  /** What it may read outside the folder. */
  outside: readonly Place[]
}

export function createCommandBoxes(): CommandBoxes {
  const guards = createRepositoryGuards()
  const kept = createKeptFolders()
  let canMake: Promise<boolean> | undefined
  let keepsDesktopAway: Promise<boolean> | undefined
  const secrets = keptBriefly(findSecrets)

  return {
    async has({ folder, ownFolder }) {
      if (folder === null || isWithin(folder, homedir()) || isWithin(folder, ownFolder)) return false
      const git = await lstat(path.join(folder, '.git')).catch(() => null)
      return !git?.isSymbolicLink() && (canMake ??= makesBoxes())
    },

    async placesOutside(workplace, command) {
      const { commandPath, ownFolder, folder } = workplace
      const own = await kept.of(ownFolder, folder!)
      const found = await placesOutside(command, workplace, own)
      if (found.length === 0) return []
      const programs = await programPlaces(programEnvironment(commandPath).PATH ?? '', workplace)
      const shown = [...programs, ...(await shownRepository(workplace))]
      return found.filter(({ real }) => !shown.some((place) => isWithin(place, real)))
    },

    keepsDesktopAway: () => (keepsDesktopAway ??= canKeepDesktopAway()),

    async open(workplace, { command, reach, outside }) {
      const { ownFolder, commandPath } = workplace
      const folder = workplace.folder!
      const variables = programEnvironment(commandPath)
      const own = await kept.of(ownFolder, folder)
      const [programs, stores, network, guard, { folders, files }, devices, settings] = await Promise.all([
        programPlaces(variables.PATH ?? '', workplace),
        storesToShow(own, reach === 'internet'),
        reach === 'internet' ? this.keepsDesktopAway().then((keeps) => boxNetwork(own, keeps)) : NO_NETWORK,
        guards.open(workplace, reach === 'look' ? null : command),
        secrets(),
        showDevices(),
        gitSettings(folder).then((text) => handOver(own, 'gitconfig', text)),
      ])
      const shown = [...programs, ...stores, path.join(ownFolder, SKILLS_FOLDER), process.execPath, ...guard.shown]
      const isFresh = reach === 'look' || guard.isNew
      const [home, gitHome] = [homedir(), path.join(homedir(), '.config/git')]
      const start = [
        ...network.around,
        installedProgram(PROGRAM)!,
        ...MAKE_BOX,
        ...folders.flatMap((place) => ['--perms', '0000', '--tmpfs', place]),
        ...files.flatMap((place) => ['--ro-bind', own.refusing, place]),
        ...devices,
        ...(isFresh ? ['--tmpfs', '/tmp'] : ['--bind', own.temporary, '/tmp']),
        ...(await boxHome(isFresh ? null : own, [...shown, ...outside.map(({ real }) => real), folder])),
        '--ro-bind',
        settings,
        path.join(home, '.gitconfig'),
        // Nothing that a command leaves there may tell Git what to run.
        '--tmpfs',
        gitHome,
        '--remount-ro',
        gitHome,
        ...foldersAbove(folder).flatMap((place) => ['--perms', '0111', '--dir', place]),
        ...shown.flatMap((place) => show(place)),
        ...outside.flatMap(({ real }) => show(real)),
        reach === 'look' ? '--ro-bind' : '--bind',
        folder,
        folder,
        ...guard.mounts,
        ...network.inside,
        '--remount-ro',
        '/',
      ]
      const isHarmless = (name: string) =>
        HARMLESS_VARIABLES.test(name) || (reach === 'internet' && /_proxy$/i.test(name))
      const environment = Object.fromEntries(Object.entries(variables).filter(([name]) => isHarmless(name)))
      return { start, environment, reach, close: guard.close }
    },
  }
}

/** Every command asks for it, and it hardly ever changes. */
function keptBriefly<Value>(find: () => Promise<Value>): () => Promise<Value> {
  let found: Promise<Value> | undefined
  let foundAt = 0
  return () => {
    if (found && performance.now() - foundAt < BRIEFLY_MS) return found
    foundAt = performance.now()
    return (found = find())
  }
}

const BRIEFLY_MS = 60_000

const NO_NETWORK = { around: [], inside: [] }

/** Keys lie in variables with other names. */
const HARMLESS_VARIABLES =
  /^(CI|LANG(UAGE)?|LC_\w+|LOGNAME|NODE_ENV|SHELL|TERM|TZ|USER)$|(HOME|PATH|ROOT|CERTS?|CERT_FILE|CERT_DIR|CA_BUNDLE)$/

const PROGRAM = 'bwrap'

/** All that runs in there ends with whoever has started it. */
const MAKE_BOX = [
  ...'--unshare-user --unshare-all --die-with-parent --cap-drop ALL'.split(' '),
  ...SYSTEM.flatMap((place) => show(place)),
  ...'--dev /dev --proc /proc'.split(' '),
]

/** Some systems have no such program, or forbid it. */
async function makesBoxes(): Promise<boolean> {
  const program = installedProgram(PROGRAM)
  if (!program) return false
  return promisify(execFile)(program, [...MAKE_BOX, 'true'], { env: deviceEnvironment() }).then(
    () => true,
    () => false,
  )
}

function foldersAbove(place: string): string[] {
  const parent = path.dirname(place)
  return parent === '/' || isWithin('/tmp', parent) ? [] : [...foldersAbove(parent), parent]
}
