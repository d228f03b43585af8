import { mkdtemp, open, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { decodeUtf8, encodeUtf8, readContent } from './file-content.ts'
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
  const folder = await mkdtemp(path.join(tmpdir(), 'content-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  await writeFile(path.join(folder, 'a'), 'abcdef')
  await using handle = await open(path.join(folder, 'a'))
  const content = await readContent(handle, expectedSize, options)
  expect([content.bytes.toString(), content.size]).toEqual([text, size])
  expect(content.sha256).toBe(sha256('abcdef'.slice(0, size)))
})

test('long texts come through in one piece, whatever is in them', async () => {
  const text = '\uFEFFa会议😀'.repeat(200_000)
  const bytes = Buffer.from(text)
  expect((await encodeUtf8(text, bytes.length))?.equals(bytes)).toBe(true)
  expect(await encodeUtf8(text, bytes.length - 1)).toBeNull()
  for (const broken of [bytes, bytes.subarray(2), Buffer.alloc(2_000_000, 0x80), Buffer.alloc(2_000_000, 0xf0)]) {
    expect((await decodeUtf8(broken)) === broken.toString()).toBe(true)
  }
})
