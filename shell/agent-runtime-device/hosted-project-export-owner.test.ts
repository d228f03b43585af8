/*
 * Exports files into a real temporary folder and looks at what lies there afterwards. The function
 * given to the owner stands in for the save dialog and answers with a path in that folder. A test
 * opens an export, writes parts at offsets given as decimal text, then commits or aborts; most
 * failures are followed by a look at the folder, which must hold no leftovers. Each test gets a
 * folder of its own.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { HostedProjectExportOwner } from './hosted-project-export-owner.ts'

let folder: string
beforeEach(async () => void (folder = await mkdtemp(path.join(tmpdir(), 'export-'))))
afterEach(async () => {
  // The last test fakes timers; they are put back even when it fails midway.
  vi.useRealTimers()
  await rm(folder, { recursive: true })
})

const ownerOf = () => new HostedProjectExportOwner(async (_page, name) => path.join(folder, name))
const CHUNK = new Uint8Array(32_768).fill(7)

/**
 * Without a length the export is an archive of unknown size. The `!` holds because `ownerOf`
 * always chooses a path; a cancelled dialog would give null.
 */
async function openExport(owner: HostedProjectExportOwner, name = 'a.tar', length?: string) {
  const handle = (await owner.open(1, name, length))!.exportHandle
  return {
    write: (offset: string, bytes: unknown) => owner.write(1, handle, offset, bytes),
    commit: () => owner.commit(1, handle),
    abort: () => owner.abort(1, handle),
  }
}

test('a file appears under its name once it is whole', async () => {
  const owner = ownerOf()
  const archive = await openExport(owner)
  expect(await archive.write('0', CHUNK)).toEqual({ written: '32768' })
  // The second offset is where the first part ended, and the answer is the new total: 32768 + 512
  // = 33280.
  expect(await archive.write('32768', CHUNK.subarray(0, 512))).toEqual({ written: '33280' })
  // Until the commit the bytes lie under a temporary name in the target's own folder.
  expect(await readdir(folder)).toEqual([expect.stringMatching(/^\.quillstead-export-/)])
  expect(await archive.commit()).toEqual({ committed: true })
  expect(await readdir(folder)).toEqual(['a.tar'])
  expect(await readFile(path.join(folder, 'a.tar'))).toEqual(Buffer.alloc(33_280, 7))

  // With an announced length of 0 the file is whole at once, so no write is needed.
  await (await openExport(owner, 'nothing.txt', '0')).commit()
  expect(await readFile(path.join(folder, 'nothing.txt'), 'utf8')).toBe('')
})

test('nothing is replaced', async () => {
  await writeFile(path.join(folder, 'a.txt'), 'mine')
  const content = await openExport(ownerOf(), 'a.txt', '1')
  await content.write('0', CHUNK.subarray(0, 1))
  await expect(content.commit()).rejects.toMatchObject({ code: 'PROJECT_EXPORT_TARGET_EXISTS' })
  expect(await readFile(path.join(folder, 'a.txt'), 'utf8')).toBe('mine')
  expect(await readdir(folder)).toEqual(['a.txt'])
})

// Each case follows a good first part of 32768 bytes out of 32770, so two bytes are still due at
// offset 32768. Three are too many, and `032768` is refused although it is the same number.
test.each([
  ['a part twice', '0', CHUNK],
  ['a gap', '32769', CHUNK],
  ['an offset in another form', '032768', CHUNK],
  ['too much at once', '32768', new Uint8Array(32_769)],
  ['more than was announced', '32768', new Uint8Array(3)],
  ['nothing', '32768', new Uint8Array()],
  ['no bytes', '32768', 'text'],
])('%s ends the export', async (_, offset, bytes) => {
  const content = await openExport(ownerOf(), 'a.txt', '32770')
  await content.write('0', CHUNK)
  await expect(content.write(offset, bytes)).rejects.toMatchObject({ code: 'PROJECT_EXPORT_RANGE_INVALID' })
  await expect(content.commit()).rejects.toMatchObject({ code: 'PROJECT_EXPORT_UNAVAILABLE' })
  expect(await readdir(folder)).toEqual([])
})

// Tar archives consist of blocks of 512 bytes. 1000 is one block and 488 bytes, 1100 two blocks
// and 76, so neither ends on a block.
test.each([1000, 1100])('an archive of %d bytes is not whole', async (length) => {
  const archive = await openExport(ownerOf())
  await archive.write('0', CHUNK.subarray(0, length))
  await expect(archive.commit()).rejects.toMatchObject({ code: 'PROJECT_EXPORT_INCOMPLETE' })
  expect(await readdir(folder)).toEqual([])
})

// 268435457 is one byte more than 256 MiB. `aux` is a reserved device name on Windows, whatever
// its ending, and a final dot is dropped there.
test.each([
  ['a.tar', '007', 'PROJECT_EXPORT_RANGE_INVALID'],
  ['a.tar', '268435457', 'PROJECT_EXPORT_RANGE_INVALID'],
  ['a.', '1', 'PROJECT_EXPORT_NAME_INVALID'],
  ['aux.txt', '1', 'PROJECT_EXPORT_NAME_INVALID'],
  ['../a.tar', undefined, 'PROJECT_EXPORT_NAME_INVALID'],
  ['a.zip', undefined, 'PROJECT_EXPORT_NAME_INVALID'],
])('%j of %j bytes is refused', async (name, length, code) => {
  await expect(ownerOf().open(1, name, length)).rejects.toMatchObject({ code })
})

test('a page has one export, and gives it back by going away', async () => {
  const owner = ownerOf()
  const archive = await openExport(owner)
  await expect(owner.open(1, 'b.tar', undefined)).rejects.toMatchObject({ code: 'PROJECT_EXPORT_CAPACITY' })
  // Not awaited, so that the release meets a write under way. Either may settle first or fail;
  // what counts is that the folder is empty.
  const writing = archive.write('0', CHUNK)
  await Promise.allSettled([writing, owner.releaseSender(1)])
  expect(await readdir(folder)).toEqual([])
  await (await openExport(owner)).abort()
  await owner.close()
  await expect(owner.open(1, 'a.tar', undefined)).rejects.toMatchObject({ code: 'PROJECT_EXPORT_CAPACITY' })
})

test('whoever cancels the dialog, or goes away while it is open, leaves nothing behind', async () => {
  expect(await new HostedProjectExportOwner(async () => null).open(1, 'a.tar', undefined)).toBeNull()
  const choice = Promise.withResolvers<string>()
  const owner = new HostedProjectExportOwner(() => choice.promise)
  const opening = owner.open(1, 'a.tar', undefined)
  // Also not awaited: the dialog is still open, and the path is chosen only after the release.
  const released = owner.releaseAll()
  choice.resolve(path.join(folder, 'a.tar'))
  expect(await opening).toBeNull()
  await released
  expect(await readdir(folder)).toEqual([])
})

test('after five minutes without a part nothing is left', async () => {
  // Just these two are faked, as the file work needs the real event loop.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const owner = ownerOf()
  const archive = await openExport(owner)
  vi.advanceTimersByTime(299_999)
  await archive.write('0', CHUNK)
  // Together 599998 ms have passed, more than five minutes, yet the export lives, because the
  // write in between restarted the wait.
  vi.advanceTimersByTime(299_999)
  await archive.write('32768', CHUNK)
  vi.advanceTimersByTime(300_000)
  await expect(archive.write('65536', CHUNK)).rejects.toMatchObject({ code: 'PROJECT_EXPORT_UNAVAILABLE' })
  await owner.releaseAll()
  expect(await readdir(folder)).toEqual([])
})
