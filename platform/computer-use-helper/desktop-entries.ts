import { readdir, readFile, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'

/** An application as the desktop's menu lists it. */
export interface DesktopEntry {
  /** The name of its file, without the ending. */
  id: string
  name: string
  icon: string
  windowClass: string
  command: string
  inTerminal: boolean
}

type Environment = Record<string, string | undefined>

/** The user's own entries come before those of the system. */
export async function readDesktopEntries(env: Environment): Promise<DesktopEntry[]> {
  const entries = new Map<string, DesktopEntry>()
  for (const folder of dataFolders(env)) {
    const applications = join(folder, 'applications')
    const files = await readdir(applications, { recursive: true }).catch(() => [])
    for (const file of files.filter((name) => name.endsWith('.desktop'))) {
      const id = file.slice(0, -'.desktop'.length).replaceAll('/', '-')
      if (entries.has(id)) continue
      const content = await readFile(join(applications, file), 'utf8').catch(() => '')
      const entry = parseDesktopEntry(id, content)
      if (entry) entries.set(id, entry)
    }
  }
  return [...entries.values()]
}

function parseDesktopEntry(id: string, content: string): DesktopEntry | null {
  const [, group = ''] = /^\[Desktop Entry\]\s*$([\s\S]*?)(?=^\[|(?![\s\S]))/m.exec(content) ?? []
  const value = (key: string) => new RegExp(`^${key}[ \\t]*=[ \\t]*(.*)$`, 'm').exec(group)?.[1]?.trim() ?? ''
  if (value('Type') !== 'Application' || value('Hidden') === 'true') return null
  return {
    id,
    name: value('Name'),
    icon: value('Icon'),
    windowClass: value('StartupWMClass'),
    command: value('Exec'),
    inTerminal: value('Terminal') === 'true',
  }
}

/** The application that goes by one of these names: of its windows, its file or its menu entry. */
export function findDesktopEntry(entries: DesktopEntry[], names: string[]): DesktopEntry | null {
  const wanted = names.map((name) => name.toLowerCase()).filter(Boolean)
  const by = (key: (entry: DesktopEntry) => string) =>
    entries.find((entry) => wanted.includes(key(entry).toLowerCase())) ?? null
  return by((entry) => entry.windowClass) ?? by((entry) => entry.id) ?? by((entry) => entry.name)
}

/** Program and arguments of an entry's command, without the places for files. */
export function splitCommand(command: string): string[] {
  const words = command.match(/"(?:\\.|[^"\\])*"|[^\s"]+/g) ?? []
  return words
    .map((word) => (word.startsWith('"') ? word.slice(1, -1).replaceAll(/\\(.)/g, '$1') : word))
    .filter((word) => !/^%[a-zA-Z]$/.test(word))
    .map((word) => word.replaceAll('%%', '%'))
}

const MAX_ICON_BYTES = 1 << 20
const SIZES = [32, 48, 64, 128, 256, 24, 16]
const TYPES = { png: 'image/png', svg: 'image/svg+xml' }

/** The entry's picture from the theme that every other one builds on. */
export async function readIcon(env: Environment, name: string): Promise<{ mimeType: string; bytes: Buffer } | null> {
  if (!name) return null
  for (const [ending, mimeType] of Object.entries(TYPES)) {
    for (const path of name.startsWith('/') ? [name] : iconPaths(env, name, ending)) {
      if (!path.endsWith(`.${ending}`)) continue
      const status = await stat(path).catch(() => null)
      if (status?.isFile() && status.size <= MAX_ICON_BYTES) return { mimeType, bytes: await readFile(path) }
    }
  }
  return null
}

function iconPaths(env: Environment, name: string, ending: string): string[] {
  const sizes = ending === 'svg' ? ['scalable'] : SIZES.map((size) => `${size}x${size}`)
  return dataFolders(env).flatMap((folder) => [
    ...sizes.map((size) => join(folder, 'icons/hicolor', size, 'apps', `${name}.${ending}`)),
    join(folder, 'pixmaps', `${name}.${ending}`),
  ])
}

function dataFolders(env: Environment): string[] {
  const own = env.XDG_DATA_HOME || join(homedir(), '.local/share')
  return [own, ...(env.XDG_DATA_DIRS || '/usr/local/share:/usr/share').split(':').filter(Boolean)]
}
