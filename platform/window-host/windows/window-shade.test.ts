/*
 * Checks the shade against a real temporary folder. Each `start` stands for a new start of the
 * application, which shares nothing with the one before but the mark on disk.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { createWindowShade } from './window-shade.ts'

it('knows at the next start whether the pages were dark, and gets over a full disk', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'window-shade-'))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  const complaints: unknown[] = []
  const start = (place = folder) =>
    createWindowShade({ markPath: () => path.join(place, 'dark'), complain: (error) => void complaints.push(error) })
  const first = start()
  expect(first.wasDark()).toBe(false)
  first.pageDrawn(true)
  const second = start()
  expect(second.wasDark()).toBe(true)
  second.pageDrawn(true)
  second.pageDrawn(false)
  expect(start().wasDark()).toBe(false)
  // A folder that doesn't exist makes the write fail like a full disk: the error is complained of
  // and not thrown.
  start(path.join(folder, 'missing')).pageDrawn(true)
  expect(complaints).toHaveLength(1)
})
