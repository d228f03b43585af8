/*
 * Runs `moveFiles` on real temporary folders and compares the names and contents on both sides
 * afterwards. Wrapped threads let a test act or fail just before a chosen job, which puts another
 * program's write or a lost thread at an exact moment. Other tests start from a half-finished move
 * or kill a process in the middle of one.
 */
import { existsSync, linkSync, mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { killWhileRunning } from '@quillstead/desktop-host-storage/killed-process.fixture'
import { BROKE_OFF } from './disk-threads.ts'
import { type MovingThreads, createMovingThreads, moveFiles } from './move-files.ts'

/** Enough of them to be moved by threads. */
const MANY = Object.fromEntries(Array.from({ length: 300 }, (_, index) => [`${index}.md`, `text ${index}`]))

test.each([
  ['the same', tmpdir()],
  ['another', existsSync('/dev/shm') ? '/dev/shm' : tmpdir()],
])('many files move to %s volume, and take the place of none', async (_, volume) => {
  // Each stays for its own reason. The place of notes.md is taken from the start, that of late.md
  // only during the move, and state.db has a free place beside a foreign state.db-wal, which holds
  // back the whole family.
  const staying = { 'notes.md': 'old', 'late.md': 'old', 'state.db': 'old' }
  const source = folderWith({ ...MANY, ...staying })
  const there = { 'notes.md': 'new', 'state.db-wal': 'new' }
  const target = folderWith(there, volume)
  // By the time of the link job the target has been listed without late.md, so only the failing
  // link can reveal it.
  const afterAnotherProgram = threadsWith((job) => {
    if (job === 'link') writeFileSync(path.join(target, 'late.md'), 'new')
  })

  const stayed = await moveFiles(source, target, readdirSync(source), afterAnotherProgram)
  expect(stayed.toSorted()).toEqual(Object.keys(staying).toSorted())
  expect(contentOf(source)).toEqual(staying)
  expect(contentOf(target)).toEqual({ ...MANY, ...there, 'late.md': 'new' })
})

test('a move of many files that was cut short while they got their new names is finished', async () => {
  const [source, target] = [folderWith(MANY), folderWith({})]
  // One file with both names is what a move leaves when it stops between linking and unlinking. It
  // must count as moved, not as a conflict.
  linkSync(path.join(source, '7.md'), path.join(target, '7.md'))
  expect(await moveFiles(source, target, readdirSync(source), createMovingThreads())).toEqual([])
  expect([contentOf(source), contentOf(target)]).toEqual([{}, MANY])
})

// The thread breaks off before any work, after one file got its new name, or after one lost its
// old name. In the last case 299 of the 300 names are left in the source.
test.each([
  ['link', () => {}],
  ['link', (source: string, target: string) => linkSync(path.join(source, '7.md'), path.join(target, '7.md'))],
  ['unlink', (source: string) => rmSync(path.join(source, '7.md'))],
])('a move is finished without the thread that fails to %s (%#)', async (failingJob, doPart) => {
  const [source, target] = [folderWith(MANY), folderWith({})]
  const threads = threadsWith((job) => {
    if (job !== failingJob) return
    doPart(source, target)
    // This code makes `moveFiles` go on without threads. Any other would reach the caller.
    throw Object.assign(new Error('no thread'), { code: BROKE_OFF })
  })
  expect(await moveFiles(source, target, readdirSync(source), threads)).toEqual([])
  expect([contentOf(source), contentOf(target)]).toEqual([{}, MANY])
})

test('a process killed while it moves many files loses none', async () => {
  const mover = new URL('endless-moving.fixture.ts', import.meta.url)
  const [source, target] = [folderWith(MANY), folderWith({})]
  for (let delay = 0; delay < 8; delay += 1) {
    expect(await killWhileRunning(mover, [source, target], delay)).toBe(true)
    // The kill may leave files in either folder or in both. Moving back what reached the target
    // restores the start for the next round.
    expect(await moveFiles(target, source, readdirSync(target), createMovingThreads())).toEqual([])
    expect([contentOf(source), contentOf(target)]).toEqual([MANY, {}])
  }
})

function threadsWith(beforeJob: (name: string) => void): MovingThreads {
  const threads = createMovingThreads()
  // If `beforeJob` throws, the job itself is not started.
  return (name, ...details) => {
    beforeJob(name)
    return threads(name, ...details)
  }
}

function folderWith(files: Record<string, string>, volume = tmpdir()): string {
  const folder = mkdtempSync(path.join(volume, 'move-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  for (const [name, content] of Object.entries(files)) writeFileSync(path.join(folder, name), content)
  return folder
}

function contentOf(folder: string): Record<string, string> {
  return Object.fromEntries(readdirSync(folder).map((name) => [name, readFileSync(path.join(folder, name), 'utf8')]))
}
