import { mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { takeFileTurn } from './file-turns.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'turns-'))
  vi.stubEnv('TMPDIR', folder)
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

test('of those who replace a file one does so at a time', async () => {
  let running = 0
  const most: number[] = []
  const replace = async () => {
    most.push(++running)
    await new Promise((resolve) => setTimeout(resolve, 2))
    running -= 1
  }
  await Promise.all(Array.from({ length: 8 }, () => takeFileTurn('/w/a.md', replace)))
  expect(most).toEqual(Array(8).fill(1))
  expect(await readdir(folder)).toEqual([])
})

test('a turn that somebody has left there, and that can’t be taken away, holds up nobody', async () => {
  let turn = ''
  await takeFileTurn('/w/a.md', async () => {
    turn = path.join(folder, (await readdir(folder))[0]!)
    writeFileSync(path.join(turn, 'kept'), '')
  })
  utimesSync(turn, 0, 0)
  const start = performance.now()
  expect(await takeFileTurn('/w/a.md', async () => 'saved')).toBe('saved')
  expect(performance.now() - start).toBeLessThan(1000)
})
