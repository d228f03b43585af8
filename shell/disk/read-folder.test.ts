/*
 * Checks that `readFolder` finds the same entries by both of its ways of reading, with and without
 * a filter.
 */
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { readFolder } from './read-folder.ts'

// Zero bytes choose the reading at once, 2 ** 30 the reading in pieces, and undefined lets the
// function ask. The 2001 entries exceed one piece of 1024.
test.each([0, 2 ** 30, undefined])('a folder of %s bytes is read whole, or what is wanted of it', async (size) => {
  const folder = await mkdtemp(path.join(tmpdir(), 'folder-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  await mkdir(path.join(folder, 'docs'))
  for (let file = 0; file < 2000; file += 1) await writeFile(path.join(folder, `${file}`), '')
  const entries = await readFolder(folder, { size })
  expect(entries.map(({ name }) => name).toSorted()).toEqual((await readdir(folder)).toSorted())
  expect(entries.filter((entry) => entry.isDirectory()).map(({ name }) => name)).toEqual(['docs'])
  const wanted = await readFolder(folder, { size, isWanted: (entry) => entry.isDirectory() })
  expect(wanted.map(({ name }) => name)).toEqual(['docs'])
})
