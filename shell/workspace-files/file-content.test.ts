/*
 * Checks that reading and encoding in slices give the same as doing it in one go. The cases vary
 * how far the expected size is from the real one, how much is kept and where slices cut the
 * content. Each file is written to a temporary folder and read through an open handle.
 */
import { randomBytes } from 'node:crypto'
import { mkdtemp, open, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { encodeUtf8, readAsText, readContent } from './file-content.ts'
import { sha256 } from './file-version.fixture.ts'

test.each([
  ['of the expected size', 6n, {}, 'abcdef', 6],
  ['that has grown', 2n, {}, 'abcdef', 6],
  ['that has grown by a byte', 5n, {}, 'abcdef', 6],
  ['that has grown, of which its old size is wanted', 4n, { keep: 4 }, 'abcd', 6],
  ['that has grown, in part', 2n, { keep: 4 }, 'abcd', 6],
  ['that has shrunk', 9n, {}, 'abcdef', 6],
  ['that has grown beyond the limit', 2n, { limit: 4 }, 'abcde', 5],
])('a file %s is read as far as it is wanted', async (_, expectedSize, options, text, size) => {
  await using handle = await openWith('abcdef')
  const digest = { size, sha256: sha256('abcdef'.slice(0, size)) }
  expect(await readAsText(handle, expectedSize, options)).toEqual({ ...digest, text, isBinary: false })
  const whole = { size: 6, sha256: sha256('abcdef'), bytes: Buffer.from('abcdef') }
  // For an expected size of 5 the buffer has 6 bytes and the file fills them all, so only a
  // further, empty read shows the end.
  expect(await readContent(handle, expectedSize)).toEqual(whole)
})

test('long texts come through in one piece, whatever is in them', async () => {
  // One round takes 14 bytes, 2,800,000 in all. The second slice ends at byte 1,572,864, six bytes
  // into a round and so inside a character.
  const text = '\uFEFFa会议😀'.repeat(200_000)
  const bytes = Buffer.from(text)
  expect((await encodeUtf8(text, bytes.length))?.equals(bytes)).toBe(true)
  expect(await encodeUtf8(text, bytes.length - 1)).toBeNull()
  // Beyond the sound text: one that starts inside a character, one of continuation bytes alone and
  // one of lead bytes alone.
  for (const broken of [bytes, bytes.subarray(2), Buffer.alloc(2_000_000, 0x80), Buffer.alloc(2_000_000, 0xf0)]) {
    await using handle = await openWith(broken)
    expect((await readAsText(handle, BigInt(broken.length))).text === broken.toString()).toBe(true)
  }
})

test.each([
  ['whole', 2_000_000n, Infinity],
  ['in part', 2_000_000n, 1_000_000],
  ['after it has grown', 1n, Infinity],
])('a long binary file is read %s', async (_, expectedSize, keep) => {
  const bytes = randomBytes(2_000_000).fill(0, 4095, 4096)
  await using handle = await openWith(bytes)
  // With an expected size of 1 the slices have 65,536 bytes, no multiple of three, so the base64
  // decoder has to carry bytes over.
  const { text, ...rest } = await readAsText(handle, expectedSize, { keep })
  expect(rest).toEqual({ isBinary: true, size: bytes.length, sha256: sha256(bytes) })
  expect(text === bytes.subarray(0, keep).toString('base64')).toBe(true)
})

/**
 * The caller closes the handle at the end of its scope; the folder goes once the test has
 * finished.
 */
async function openWith(content: string | Buffer) {
  const folder = await mkdtemp(path.join(tmpdir(), 'content-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  await writeFile(path.join(folder, 'a'), content)
  return open(path.join(folder, 'a'))
}
