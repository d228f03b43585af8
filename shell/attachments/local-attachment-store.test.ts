/*
 * Runs the store and the scheme handler against real files in a temporary folder that each test
 * gets anew. The tests store through the public functions, then look at the returned records, the
 * folder's entries or the served response. Damage is made by hand, by cutting or removing files
 * inside an attachment, and by killing a separate process that stores without end. The helpers
 * read the shared folder variable when called, so they work only inside a test.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { mkdir, mkdtemp, readFile, readdir, rm, stat, truncate, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { killWhileRunning } from '@quillstead/desktop-host-storage/killed-process.fixture'
import { handleLocalAttachmentProtocolRequest } from './attachment-scheme.ts'
import {
  clearLocalAttachments,
  getLocalAttachment,
  getLocalAttachmentRoot,
  listLocalAttachments,
  storeLocalAttachment,
  storeLocalAttachmentFromPath,
} from './local-attachment-store.ts'

let folder = ''
const at = (...names: string[]) => path.join(folder, ...names)
const digest = (bytes: Uint8Array | string) => createHash('sha256').update(bytes).digest('hex')

beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'attachments-'))
})

afterEach(() => rm(folder, { recursive: true }))

// A file, a typed array and a plain array of numbers bring the same six bytes. The blank name in
// the third store falls back to "b.png" from the second, and its missing type to the one given in
// the first.
test('the same content is kept once, under its latest labels', async () => {
  await writeFile(at('a.png'), 'pixels')
  const first = await storeLocalAttachmentFromPath(folder, at('a.png'), { mimeType: ' Image/PNG ' })
  const second = await storeLocalAttachment(folder, { bytes: new TextEncoder().encode('pixels'), fileName: 'b.png' })
  const third = await storeLocalAttachment(folder, { bytes: [...Buffer.from('pixels')], fileName: ' ' })

  const id = digest('pixels')
  expect(await readdir(getLocalAttachmentRoot(folder))).toEqual([id])
  expect(third).toEqual({
    id,
    fileName: 'b.png',
    mimeType: 'image/png',
    size: 6,
    sha256: id,
    localUri: `quillstead-attachment://${id}`,
    localPath: at('attachments', id, 'blob'),
    createdAt: first.createdAt,
    updatedAt: expect.any(String),
  })
  expect(second.fileName).toBe('b.png')
  // An id in capitals finds the attachment too. The type is worked out on reading, so the stored
  // result lacks it.
  expect(await getLocalAttachment(folder, id.toUpperCase())).toEqual({ ...third, type: 'image' })
  const modes = [id, `${id}/blob`, `${id}/meta.json`].map(async (name) => (await stat(at('attachments', name))).mode)
  // The mask cuts off the bits for the kind of file, leaving the permissions.
  expect((await Promise.all(modes)).map((mode) => mode & 0o777)).toEqual([0o700, 0o600, 0o600])
})

// A name keeps its last segment that isn't empty, so "///" has none and gets the fallback. Letters
// followed by a combining accent become one character, and the direction override and control
// characters vanish.
test.each([
  ['../../x/report.pdf', 'report.pdf'],
  ['C:\\files\\a:b [2]?.txt', 'a:b [2]?.txt'],
  ['हिन्दी रिपोर्ट.txt', 'हिन्दी रिपोर्ट.txt'],
  ['///', 'attachment'],
  ['季度 报告-2.xlsx', '季度 报告-2.xlsx'],
  ['re\u0301sume\u0301.pdf', 'résumé.pdf'],
  ['\0\u202egnp.exe\n', 'gnp.exe'],
])('the name %j is kept as %j', async (fileName, kept) => {
  expect((await storeLocalAttachment(folder, { bytes: Buffer.from('x'), fileName })).fileName).toBe(kept)
})

test('only files with a content are stored', async () => {
  await writeFile(at('empty'), '')
  // Nobody writes to this pipe, so a plain blocking open would wait here for ever.
  execFileSync('mkfifo', [at('pipe')])
  await expect(storeLocalAttachmentFromPath(folder, at('empty'))).rejects.toThrow('附件内容为空，无法保存')
  await expect(storeLocalAttachmentFromPath(folder, at('pipe'))).rejects.toThrow('附件路径不是文件')
  await expect(storeLocalAttachmentFromPath(folder, folder)).rejects.toThrow('附件路径不是文件')
  await expect(storeLocalAttachment(folder, {})).rejects.toThrow('附件内容为空，无法保存')
  await expect(storeLocalAttachment(folder, { bytes: 'text' })).rejects.toThrow('Unsupported attachment byte payload')
  // The failed stores have removed their temporary folders as well.
  expect(await readdir(getLocalAttachmentRoot(folder))).toEqual([])
})

test('a kind of attachments is cleared, and what is damaged stays', async () => {
  const store = (fileName: string, mimeType: string) =>
    storeLocalAttachment(folder, { bytes: Buffer.from(fileName), fileName, mimeType })
  const frame = await store('Computer_Use_1.png', 'image/png')
  const image = await store('cat.png', 'image/png')
  const other = await store('notes.txt', 'text/plain')
  const damaged = await store('torn.png', 'image/png')
  // Cut in the middle, this is no JSON. The attachment can't be read, so it is neither listed nor
  // cleared by its kind.
  await writeFile(at('attachments', damaged.id, 'meta.json'), '{"version": 1, "id"')
  const leftover = at('attachments', `.incoming.quillstead-${crypto.randomUUID()}.tmp`)
  await mkdir(leftover)
  // Dated 1970, the leftover is older than a day, so listing removes it. With its real age it
  // would be kept as possibly in use.
  await utimes(leftover, 0, 0)

  // Spaces around a category are ignored, but capitals are not.
  await expect(clearLocalAttachments(folder, { category: 'Images' })).rejects.toThrow(
    'Invalid local attachment clear category',
  )
  // The frame is an image/png too, but its name decides first, so clearing images leaves it. It
  // and the note make up the remaining two.
  expect(await clearLocalAttachments(folder, { category: ' images ' })).toMatchObject({
    deletedCount: 1,
    deletedBytes: image.size,
    category: 'images',
    remainingSummary: { totalCount: 2, imageCount: 0, computerUseFrameBytes: frame.size, otherCount: 1 },
  })
  const { items } = await listLocalAttachments(folder)
  expect(items.map(({ id }) => id).toSorted()).toEqual([frame.id, other.id].toSorted())
  await clearLocalAttachments(folder)
  expect(await readdir(getLocalAttachmentRoot(folder))).toEqual([damaged.id])
})

test('a content that was torn is replaced by the next store', async () => {
  const { id, localPath } = await storeLocalAttachment(folder, { bytes: Buffer.from('whole') })
  // Leaves 2 of 5 bytes and no metadata. The next store finds the folder taken, sees that the
  // sizes differ and replaces the content.
  await truncate(localPath, 2)
  await rm(at('attachments', id, 'meta.json'))
  await storeLocalAttachment(folder, { bytes: Buffer.from('whole') })
  expect(await readFile(localPath, 'utf8')).toBe('whole')
  expect((await listLocalAttachments(folder)).summary.totalBytes).toBe(5)
})

test('a process killed while it stores leaves whole attachments only', async () => {
  const storing = new URL('endless-storing.fixture.ts', import.meta.url)
  // The last argument grows from 0 to 25.3 in steps of 2.3, so that the rounds differ.
  for (let round = 0; round < 12; round += 1) {
    expect(await killWhileRunning(storing, [folder], round * 2.3)).toBe(true)
  }
  const names = await readdir(getLocalAttachmentRoot(folder))
  // Names with a leading dot are temporary folders, which a killed process may leave; all others
  // must be listed.
  const ids = names.filter((name) => !name.startsWith('.'))
  const { items } = await listLocalAttachments(folder)
  expect(items.map(({ id }) => id).toSorted()).toEqual(ids.toSorted())
  for (const { id, localPath } of items) expect(digest(await readFile(localPath))).toBe(id)
  // The process id is part of the contents, so each of the 12 processes adds at least one
  // attachment of its own.
  expect(items.length).toBeGreaterThan(11)
})

// The whole origin must match: a longer host, https for a local server or a longer application
// name gets no permission.
test.each([
  ['quillstead://app', 'quillstead://app'],
  ['http://localhost:5173', 'http://localhost:5173'],
  ['http://localhost:5173.evil.example', null],
  ['https://localhost:5173', null],
  ['quillstead://application', null],
])('a page of %s reads attachments: %s', async (origin, allowed) => {
  const { id } = await storeLocalAttachment(folder, { bytes: Buffer.from('text'), fileName: '附件 1.txt' })
  const answer = await request(`quillstead-attachment://${id.toUpperCase()}`, { origin })
  expect(await answer.text()).toBe('text')
  // Comparing all headers also shows that a refused origin gets no header at all, and that plain
  // content gets no sandbox.
  expect(Object.fromEntries(answer.headers)).toEqual({
    'content-type': 'application/octet-stream',
    'cache-control': 'public, max-age=31536000, immutable',
    'content-disposition': 'inline; filename="%E9%99%84%E4%BB%B6%201.txt"',
    'x-content-type-options': 'nosniff',
    ...(allowed && { 'access-control-allow-origin': allowed }),
  })
})

test('stored documents run no scripts, and only ids are served', async () => {
  // The type is searched for whole words, so a charset after it or a prefix such as "svg+" makes
  // no difference.
  for (const mimeType of ['text/html; charset=utf-8', 'image/svg+xml', 'application/xml']) {
    const { id } = await storeLocalAttachment(folder, { bytes: Buffer.from(mimeType), mimeType })
    // With three slashes the host is empty, and the id is taken from the path.
    const answer = await request(`tavel-attachment:///${id}`)
    expect(await answer.text()).toBe(mimeType)
    expect(answer.headers.get('content-security-policy')).toBe('sandbox')
  }
  // One digit short, and a path with encoded slashes: both fail the id check before any file is
  // opened.
  for (const id of ['0'.repeat(63), '..%2f..%2fsecret']) {
    const answer = await request(`quillstead-attachment://${id}`)
    expect([answer.status, await answer.text()]).toEqual([404, 'Invalid attachment id'])
  }
})

function request(url: string, headers: Record<string, string> = {}): Promise<Response> {
  return handleLocalAttachmentProtocolRequest(folder, { url, headers: new Headers(headers) })
}
