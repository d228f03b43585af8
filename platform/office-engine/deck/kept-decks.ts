import { readdir, rm, stat, utimes } from 'node:fs/promises'
import path from 'node:path'

const MAX_BYTES = 1024 * 1024 * 1024
/** Somebody may still be reading, or drawing. */
const KEEP_MS = 10 * 60 * 1000

/** Notes that a drawn deck is of use. */
export async function touchDeck(place: string): Promise<void> {
  const now = new Date()
  await utimes(place, now, now)
}

export async function isKept(place: string): Promise<boolean> {
  return (await stat(place).catch(() => null)) !== null
}

/**
 * Removes those that nobody has used for the longest time until the others have room, and what killed processes have left.
 * Only finished decks have names without a dot.
 */
export async function keepRecentDecks(folder: string, maxBytes = MAX_BYTES): Promise<void> {
  const names = await readdir(folder)
  const entries = (await Promise.all(names.map((name) => measure(path.join(folder, name))))).filter(
    (one) => one !== null,
  )
  let bytes = 0
  for (const { place, usedAt, ...entry } of entries.sort((one, other) => other.usedAt - one.usedAt)) {
    const isFinished = !path.basename(place).includes('.')
    if (isFinished) bytes += entry.bytes
    const isOfUse = isFinished && bytes <= maxBytes
    if (!isOfUse && Date.now() - usedAt >= KEEP_MS) await rm(place, { recursive: true, force: true })
  }
}

/** Nothing when another process has removed it meanwhile. */
async function measure(place: string): Promise<{ place: string; usedAt: number; bytes: number } | null> {
  try {
    const status = await stat(place)
    const files = status.isDirectory() ? await readdir(place) : []
    const sizes = await Promise.all(files.map(async (file) => (await stat(path.join(place, file))).size))
    return { place, usedAt: status.mtimeMs, bytes: sizes.reduce((sum, size) => sum + size, 0) }
  } catch {
    return null
  }
}
