import { createHash, randomUUID } from 'node:crypto'
import { chmod, mkdir, readdir, rename, rm, stat, utimes, writeFile } from 'node:fs/promises'
import path from 'node:path'

/** What stays from one command of a folder to the next, though nothing of it is where it seems to be. */
export interface KeptFolder {
  /** Holds all of it, and what is written for a box. */
  place: string
  /** The hidden folders of the home that commands have: settings, caches, and what they install for themselves. */
  home: string
  /** Only as long as the device runs. */
  temporary: string
  /** Nobody can read it. It takes the place of files that only seem to be readable. */
  refusing: string
}

/** Writes what a box is to show as a file. Others may be reading it. */
export async function handOver({ place }: KeptFolder, name: string, text: string): Promise<string> {
  const file = path.join(place, name)
  const next = `${file}-${randomUUID()}`
  await writeFile(next, text)
  await rename(next, file)
  return file
}

export interface KeptFolders {
  of(ownFolder: string, folder: string): Promise<KeptFolder>
}

const UNUSED_MS = 30 * 24 * 60 * 60 * 1000

export function createKeptFolders(): KeptFolders {
  const known = new Map<string, Promise<KeptFolder>>()
  let tidied: Promise<void> | undefined

  async function prepare(place: string): Promise<KeptFolder> {
    await (tidied ??= removeUnused(path.dirname(place)))
    const [home, temporary, refusing] = ['home', 'tmp', 'refusing'].map((name) => path.join(place, name)) as [
      string,
      string,
      string,
    ]
    await rm(temporary, { recursive: true, force: true }).catch(() => {})
    await Promise.all([home, temporary].map((folder) => mkdir(folder, { recursive: true })))
    await writeFile(refusing, '', { flag: 'a' }).catch(() => {})
    await chmod(refusing, 0)
    await utimes(place, new Date(), new Date())
    return { place, home, temporary, refusing }
  }

  return {
    of(ownFolder, folder) {
      const id = createHash('sha256').update(folder).digest('hex').slice(0, 20)
      const place = path.join(ownFolder, 'command-boxes', id)
      const kept = known.get(place) ?? prepare(place)
      known.set(place, kept)
      return kept
    },
  }
}

/** Caches grow, and nobody tells when a folder is worked in for the last time. */
async function removeUnused(parent: string): Promise<void> {
  for (const name of await readdir(parent).catch(() => [])) {
    const place = path.join(parent, name)
    const usedAt = await stat(place).then(({ mtimeMs }) => mtimeMs)
    if (Date.now() - usedAt > UNUSED_MS) await rm(place, { recursive: true, force: true }).catch(() => {})
  }
}
