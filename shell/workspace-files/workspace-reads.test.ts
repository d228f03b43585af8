/*
 * Calls the workspace's read, chunk, stat and preview commands by name against files that each
 * test has written itself. Whole reads come first, then the size limits and reading in parts, then
 * names that are missing, are no files or lead outside. A refusal because of size comes back as
 * the answer's text, while file system failures reject with a code, so the tests look at both.
 */
import { execFileSync } from 'node:child_process'
import { symlink, truncate } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { sha256, versionOf } from './file-version.fixture.ts'
import { createWorkspaceRoom } from './workspace-files.fixture.ts'

const OUTSIDE = '路径必须位于已授权工作区内'
const base64 = (content: string | Uint8Array) => Buffer.from(content).toString('base64')

// Each row gives a title, the content, extra payload fields and what differs from the usual
// answer. 会议 takes 6 bytes in UTF-8, so 4 bytes keep 会 and one byte of the next character, which
// decodes to U+FFFD. A NUL after 5000 characters leaves the file text, one at index 1 makes it
// binary, and one beyond the kept 3 bytes doesn't count.
test.each([
  ['text with a byte-order mark', '\uFEFF会议', {}, { isBinary: false, textContent: '\uFEFF会议' }],
  ['another encoding', Buffer.from([0xbb, 0xe1, 0x41]), {}, { textContent: '\uFFFD\uFFFDA' }],
  ['a character cut at the end', '会议', { max_bytes: 4 }, { truncated: true, textContent: '会\uFFFD' }],
  ['a late NUL', `${'x'.repeat(5000)}\0`, {}, { isBinary: false }],
  ['a NUL', 'a\0b', {}, { isBinary: true, base64Content: base64('a\0b') }],
  ['a NUL that is cut off', 'abc\0', { maxBytes: 3 }, { truncated: true, textContent: 'abc' }],
  ['much text', '会议😀 notes\n'.repeat(99_999), {}, { textContent: '会议😀 notes\n'.repeat(99_999) }],
])('a whole read of %s', async (_, content, payload, expected) => {
  const { at, write, call } = await createWorkspaceRoom()
  await write({ 'a.md': content })
  const { expected_file_identity: fileIdentity } = await versionOf(at('a.md'))
  // Size and hash cover the whole content even when the reply is cut: the row with 4 bytes kept
  // still expects a size of 6.
  const size = Buffer.byteLength(content)
  expect(await call('workspace_read_local_file', { path: 'a.md', ...payload })).toMatchObject({
    path: at('a.md'),
    fileName: 'a.md',
    mimeType: 'text/markdown',
    truncated: false,
    size,
    fileIdentity,
    contentSha256: sha256(content),
    ...expected,
  })
})

test('a file that is too large for a whole read is read in parts', async () => {
  const { at, write, call } = await createWorkspaceRoom()
  await write({ big: 'abc' })
  // Growing the file fills it with zero bytes, so it still starts with "abc" but exceeds the
  // default limit of 32 MiB.
  await truncate(at('big'), 40 * 2 ** 20)
  const { size } = await call('workspace_stat_local_file', { path: 'big' })
  const refusal = (limit: number) =>
    `文件大小 ${size} bytes 超过整读上限 ${limit} bytes，请使用 workspace_read_local_file_chunk 分块读取`
  expect(await call('workspace_read_local_file', { path: 'big' })).toBe(refusal(32 * 2 ** 20))
  // The limit is read from the environment on each call, so the same room obeys the new value at
  // once.
  vi.stubEnv('QUILLSTEAD_WORKSPACE_FULL_READ_MAX_BYTES', '1048576')
  expect(await call('workspace_read_local_file', { path: 'big' })).toBe(refusal(2 ** 20))
  vi.unstubAllEnvs()

  const chunk = async (payload: object) => {
    const answer = await call('workspace_read_local_file_chunk', { path: 'big', ...payload })
    return [answer.offset, answer.byteLength, answer.base64Content.slice(0, 4)]
  }
  // A size of 0 is passed over in favour of the next field, here the length of 3.
  expect(await chunk({ max_bytes: 0, length: 3 })).toEqual([0, 3, base64('abc')])
  expect(await chunk({ offset: 1.9, chunkSize: 2 })).toEqual([1, 2, base64('bc')])
  // A negative offset starts at 0, and without a size the chunk is as long as its limit allows.
  expect(await chunk({ offset: -1 })).toEqual([0, 8 * 2 ** 20, base64('abc')])
  // Reading at the very end gives an empty chunk, not an error.
  expect(await chunk({ offset: size })).toEqual([size, 0, ''])
})

test('missing files, other things than files, and what lies outside', async () => {
  const { folder, at, write, call } = await createWorkspaceRoom()
  await write({ 'docs/a.md': '', '../secret': 'secret' })
  await symlink('docs/a.md', at('link'))
  // This link leads to the workspace's parent folder, where "secret" lies.
  await symlink(folder, at('out'))
  // Opening a named pipe for reading normally waits for a writer, so a plain open would hang here.
  execFileSync('mkfifo', [at('pipe')])
  const commands = ['read_local_file', 'read_local_file_chunk', 'stat_local_file', 'create_local_preview_url'] as const
  const tryAll = async (name: string) => {
    const answers = commands.map((command) => call(`workspace_${command}`, { path: name }))
    return Promise.all(answers.map((answer) => answer.catch((error) => error.code)))
  }
  const newUrl = { previewUrl: `quillstead-preview:${at('new.md')}` }
  expect(await tryAll('new.md')).toMatchObject([{ missing: true }, 'ENOENT', 'ENOENT', newUrl])
  expect(await tryAll('out/secret')).toEqual([OUTSIDE, OUTSIDE, OUTSIDE, OUTSIDE])
  // A missing name behind an outward link must be refused, not reported as missing.
  expect((await tryAll('out/new.md'))[0]).toBe(OUTSIDE)
  const folderStatus = { isDirectory: true, fileIdentity: '' }
  expect((await tryAll('docs')).slice(0, 3)).toMatchObject(['NOT_A_FILE', 'NOT_A_FILE', folderStatus])
  expect((await tryAll('pipe')).slice(0, 3)).toMatchObject(['NOT_A_FILE', 'NOT_A_FILE', { isFile: false }])
  const { previewUrl } = await call('workspace_create_local_preview_url', { path: 'link' })
  expect(previewUrl).toBe(`quillstead-preview:${at('docs/a.md')}`)
})
