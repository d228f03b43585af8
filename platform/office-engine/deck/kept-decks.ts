import { readdir, rm, stat, utimes } from 'node:fs/promises'
import path from 'node:path'

const MAX_BYTES = 1024 * 1024 * 1024
/** Somebody may still be reading. */
const KEEP_MS = 10 * 60 * 1000

/** Notes that a drawn deck is of use. */
export async function touchDeck(place: string): Promise<void> {
  const now = new Date()
  await utimes(place, now, now)
}

export async function isKept(place: string): Promise<boolean> {
  const status = await stat(place).catch(() => null)
  return status !== null
}

/** Removes those that nobody has used for the longest time until the others have room. */
export async function keepRecentDecks(folder: string): Promise<void> {
  const names = await readdir(folder)
  const decks = await Promise.all(names.map((name) => measure(path.join(folder, name))))
  const newestFirst = decks.filter((deck) => deck !== null).sort((one, other) => other.usedAt - one.usedAt)
  let bytes = 0
  for (const deck of newestFirst) {
    bytes += deck.bytes
    const isNeeded = Date.now() - deck.usedAt < KEEP_MS
    if (bytes > MAX_BYTES && !isNeeded) await rm(deck.place, { recursive: true, force: true })
  }
}

/** Nothing when another process has removed it meanwhile. */
async function measure(place: string): Promise<{ place: string; usedAt: number; bytes: number } | null> {
  try {
    const { mtimeMs: usedAt } = await stat(place)
    const files = await readdir(place)
    const sizes = await Promise.all(files.map(async (file) => (await stat(path.join(place, file))).size))
    return { place, usedAt, bytes: sizes.reduce((sum, size) => sum + size, 0) }
  } catch {
    return null
  }
}
