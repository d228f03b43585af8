/*
 * Checks on a real temporary folder which drawn decks survive a clean-up, given their age, their
 * size and whether their name has a dot.
 */
import { mkdir, mkdtemp, readdir, rm, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { keepRecentDecks } from './kept-decks.ts'

test('the decks that were used last stay, and none goes that somebody may be reading', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'kept-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const add = async (name: string, minutesAgo: number) => {
    const place = path.join(folder, name)
    if (name.endsWith('.pptx')) await writeFile(place, 'deck')
    else {
      await mkdir(place)
      await writeFile(path.join(place, '1.png'), 'x'.repeat(100))
    }
    const usedAt = new Date(Date.now() - minutesAgo * 60_000)
    // Comes after the writing, which would itself set a folder's time to now.
    await utimes(place, usedAt, usedAt)
  }
  await add('now', 0)
  await add('just', 5)
  await add('hour', 60)
  await add('day', 1440)
  await add('half-drawn.1', 60)
  await add('being-drawn.2', 1)
  await add('left.pptx', 60)
  // Newest first, the finished decks add up to 100, 200, 300 and 400 bytes, so of these only the
  // day-old one is over.
  await keepRecentDecks(folder, 300)
  expect((await readdir(folder)).sort()).toEqual(['being-drawn.2', 'hour', 'just', 'now'])
  // Now "just" is over as well, at 200 bytes, but five minutes are too few for it to go.
  await keepRecentDecks(folder, 150)
  expect((await readdir(folder)).sort()).toEqual(['being-drawn.2', 'just', 'now'])
})
