/*
 * Checks the two ways of saving an export: through the browser's save dialog and through the
 * desktop shell. Fakes stand in for both ends and record what reaches them. The tests cover the
 * order and range of writes, when a file counts as whole, what cancelling gives, and which file
 * names are proposed.
 */
import { expect, test, vi } from 'vitest'
import { installDesktopBridge } from '../../../../shell/bridge/desktop-bridge.fixture.ts'
import { openDesktopExportWriter } from './desktop-export-writer.ts'
import { pickProjectExportWriter, projectExportFileName } from './project-export-writer.ts'

/** The browser's dialog, and the file that the user chooses in it. */
function playPicker() {
  // Collects the written bytes in one list, so a test can compare order and content together.
  const pieces: number[] = []
  const stream = {
    write: vi.fn(async (bytes: Uint8Array) => void pieces.push(...bytes)),
    close: vi.fn(async () => {}),
    abort: vi.fn(async () => {}),
  }
  const showSaveFilePicker = vi.fn(async () => ({ createWritable: async () => stream }))
  vi.stubGlobal('showSaveFilePicker', showSaveFilePicker)
  return { pieces, stream, showSaveFilePicker }
}

test('the browser gets the bytes in their order, and the file once it is whole', async () => {
  const { pieces, stream } = playPicker()
  const writer = (await pickProjectExportWriter('a.txt', { contentByteLength: Promise.resolve('3') }))!
  await writer.write(0n, Uint8Array.of(1, 2))
  // Two bytes are written, so offset 1 would overlap. The next write starts correctly at 2 but
  // would end at 4, beyond the announced 3.
  await expect(writer.write(1n, Uint8Array.of(3))).rejects.toThrow('PROJECT_EXPORT_RANGE_INVALID')
  await expect(writer.write(2n, Uint8Array.of(3, 4))).rejects.toThrow('PROJECT_EXPORT_RANGE_INVALID')
  await expect(writer.commit()).rejects.toThrow('PROJECT_EXPORT_INCOMPLETE')
  // Deliberately not awaited: the following write is refused while this one is still under way.
  const writing = writer.write(2n, Uint8Array.of(3))
  await expect(writer.write(3n, new Uint8Array())).rejects.toThrow('PROJECT_EXPORT_RANGE_INVALID')
  await writing
  await writer.commit()
  expect(pieces).toEqual([1, 2, 3])
  await writer.abort()
  // Aborting after a successful commit must not reach the stream.
  expect(stream.abort).not.toHaveBeenCalled()
})

// A tar archive consists of 512-byte blocks and ends with two empty ones. So 1024 and 1536 pass,
// 1500 is no multiple of 512, and 512 is too short.
test.each([
  [1024, true],
  [1536, true],
  [1500, false],
  [512, false],
])('whether an archive of %d bytes is whole: %s', async (length, isWhole) => {
  const { stream } = playPicker()
  const writer = (await pickProjectExportWriter('a.tar'))!
  await writer.write(0n, new Uint8Array(length))
  if (isWhole) return writer.commit()
  await expect(writer.commit()).rejects.toThrow('PROJECT_EXPORT_INCOMPLETE')
  // Two aborts at once must reach the stream a single time.
  await Promise.all([writer.abort(), writer.abort()])
  expect(stream.abort).toHaveBeenCalledOnce()
  await expect(writer.commit()).rejects.toThrow('PROJECT_EXPORT_CLOSED')
})

test('whoever cancels the dialog gets nothing, and a wrong length opens none', async () => {
  const { showSaveFilePicker } = playPicker()
  // A leading zero, ten digits, and one byte more than 256 MiB; each is refused before the dialog
  // opens.
  for (const contentByteLength of ['01', '1234567890', '268435457']) {
    await expect(pickProjectExportWriter('a', { contentByteLength })).rejects.toThrow('PROJECT_EXPORT_RANGE_INVALID')
  }
  expect(showSaveFilePicker).not.toHaveBeenCalled()
  showSaveFilePicker.mockRejectedValueOnce(new DOMException('', 'AbortError'))
  // The length fails too, but the cancelled dialog decides: the result is null and not the error.
  expect(await pickProjectExportWriter('a', { contentByteLength: Promise.reject(new Error('offline')) })).toBeNull()
  vi.stubGlobal('showSaveFilePicker', undefined)
  await expect(pickProjectExportWriter('a')).rejects.toThrow('PROJECT_STREAMING_EXPORT_UNAVAILABLE')
})

test.each([
  ['text/plain', 'CON.txt', 'file-CON.txt'],
  ['Text/Markdown; charset=utf-8', 'report', 'report.md'],
  ['application/x-other', '', 'content.bin'],
  ['image/png', 'a: b', 'a_ b.png'],
])('a file of %s called %j becomes %j', (mediaType, title, name) => {
  expect(projectExportFileName(mediaType, title)).toBe(name)
})

test('the shell is asked once the length is known, and has to count along', async () => {
  // The shell reports 2 written bytes each time. That fits the first write, but the second should
  // end at 2 + 1 = 3 and is therefore refused.
  const { calls } = installDesktopBridge(({ command }) =>
    command.endsWith('open') ? { exportHandle: 'e' } : { written: '2' },
  )
  const writer = (await openDesktopExportWriter('a.txt', { contentByteLength: Promise.resolve('3') }))!
  await writer.write(0n, Uint8Array.of(1, 2))
  await expect(writer.write(2n, Uint8Array.of(3))).rejects.toThrow('PROJECT_EXPORT_RANGE_INVALID')
  await writer.abort()
  // The length arrives resolved, offsets travel as decimal text, and the refused write did reach
  // the shell before its answer was checked.
  expect(calls.map(({ payload }) => payload)).toEqual([
    { name: 'a.txt', contentByteLength: '3' },
    { exportHandle: 'e', offset: '0', bytes: Uint8Array.of(1, 2) },
    { exportHandle: 'e', offset: '2', bytes: Uint8Array.of(3) },
    { exportHandle: 'e' },
  ])
  installDesktopBridge()
  expect(await openDesktopExportWriter('a.tar')).toBeNull()
})

// Archive names lose accents, and each run of other characters becomes one hyphen, trimmed at the
// ends. The Chinese title leaves nothing, hence `project`. The long one is cut to 120 characters
// and then loses its trailing hyphen. File names keep spaces and change less.
test.each([
  ['Angebote Müller & Söhne.tar', false, 'Angebote-Muller-Sohne.tar'],
  ['共享项目.tar', false, 'project.tar'],
  ['.. (old)  v1.2 .tar', false, 'old-v1.2.tar'],
  [`${'long '.repeat(60)}.tar`, false, expect.stringMatching(/^long-[a-z-]{100,120}\.tar$/)],
  ['Termin 14:30.md', true, 'Termin 14_30.md'],
  ['CON', true, 'file-CON'],
])('%s is proposed under a name that the shell takes', async (name, isFile, proposed) => {
  const { calls } = installDesktopBridge()
  await openDesktopExportWriter(name, isFile ? { contentByteLength: '1' } : undefined)
  expect(calls[0]!.payload).toMatchObject({ name: proposed })
})
