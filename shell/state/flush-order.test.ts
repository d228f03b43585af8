import { readFileSync } from 'node:fs'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { replaceFile } from './durable-files.ts'

/** Only folders are flushed this way; files are by their handle. */
const onFolderFlush = vi.hoisted(() => vi.fn<() => void>())
vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>()
  const fsync = (...details: Parameters<typeof fs.fsync>) => {
    onFolderFlush()
    fs.fsync(...details)
  }
  return { ...fs, fsync }
})

test.skipIf(process.platform === 'win32')('a folder is flushed only once the new file has the name', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'flush-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const file = path.join(folder, 'notes.md')
  await writeFile(file, 'old')
  const flushed: string[] = []
  onFolderFlush.mockImplementation(() => void flushed.push(readFileSync(file, 'utf8')))

  await replaceFile(file, 'new', { beforeReplace: () => sleep(50) })
  expect(flushed).toEqual(['new'])
})
