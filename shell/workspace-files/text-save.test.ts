/*
 * Checks that saving a text replaces one known version of a file, keeps the replaced text, and
 * leaves the file alone when that version is no longer there. A save carries the identity and
 * digest that its editor last saw. Several tests disturb a save while it runs: with a second save,
 * another program, a killed process or a folder swapped for a link. They then compare the disk
 * with the answer, as neither would prove enough alone.
 */
import { execFileSync } from 'node:child_process'
import { readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { chmod, readFile, readdir, rm, stat, symlink } from 'node:fs/promises'
import path from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { killWhileRunning } from '@quillstead/desktop-host-storage/killed-process.fixture'
import { sha256, versionOf } from './file-version.fixture.ts'
import { createWorkspaceRoom, keepSwappingFolder } from './workspace-files.fixture.ts'

const SAVE = 'workspace_write_local_text_file'
const CONFLICT = { code: 'WORKSPACE_FILE_CONFLICT', message: '文件已被其他程序修改，请重新载入后再保存' }

async function createSaveRoom(files: Record<string, string | Uint8Array>) {
  const room = await createWorkspaceRoom()
  await room.write(files)
  // Before the first save there is no history folder, which counts as no copies.
  const history = () => readdir(room.at('.quillstead/document-history'), { recursive: true }).catch(() => [])
  return {
    ...room,
    /** The copies of replaced texts, without the folders that hold them. */
    kept: async () => (await history()).filter((name) => name.includes('/')),
    read: (name: string) => readFile(room.at(name), 'utf8'),
    // Without a version the current one is read just before saving. Tests about conflicts pass an
    // older one.
    save: async (name: string, text: string, version?: object) =>
      room.call(SAVE, { path: name, text, ...(version ?? (await versionOf(room.at(name)))) }),
  }
}

test('of two windows that save one file one wins, the other is told, and both texts exist', async () => {
  const { at, save, kept, read } = await createSaveRoom({ 'docs/a.md': 'old' })
  // An unusual mode, so that the check below can tell whether the new file took it over.
  await chmod(at('docs/a.md'), 0o640)
  // Both saves carry this one version. The first in the queue changes the file, so for the second
  // it is out of date.
  const version = await versionOf(at('docs/a.md'))
  const [saved, refusal] = await Promise.all([
    save('docs/a.md', 'one', version),
    save('docs/a.md', 'two', version).catch((error) => error),
  ])
  expect(saved).toMatchObject({ path: at('docs/a.md'), size: 3, contentSha256: sha256('one') })
  // A save puts another file in the old one's place, so an editor must go on with the identity
  // from the answer.
  expect(saved.fileIdentity).not.toBe(version.expected_file_identity)
  const details = {
    currentFileIdentity: saved.fileIdentity,
    currentContentSha256: sha256('one'),
    currentModifiedMs: saved.modifiedMs,
  }
  expect(refusal).toMatchObject({ ...CONFLICT, details })

  expect(await read('docs/a.md')).toBe('one')
  expect((await stat(at('docs/a.md'))).mode & 0o777).toBe(0o640)
  // No temporary file is left beside the text.
  expect(await readdir(at('docs'))).toEqual(['a.md'])
  // The folder is named after the digest of the relative path, so copies of one file lie together.
  const folder = at('.quillstead/document-history', sha256('docs/a.md'))
  expect(path.dirname(saved.previousVersionPath)).toBe(folder)
  expect(path.basename(saved.previousVersionPath)).toMatch(
    new RegExp(`^\\d{4}-\\d\\d-\\d\\dT\\d\\d-\\d\\d-\\d\\d-\\d{3}Z-${sha256('old')}-[0-9a-f-]{36}\\.md$`),
  )
  expect(await readFile(saved.previousVersionPath, 'utf8')).toBe('old')
  // Copies are for the owner alone, even though the group may read the original.
  expect([(await stat(folder)).mode & 0o777, (await stat(saved.previousVersionPath)).mode & 0o777]).toEqual([
    0o700, 0o600,
  ])
  expect(await kept()).toHaveLength(1)
  // An editor that goes on with what the first save answered.
  await save('docs/a.md', '', {
    expectedFileIdentity: saved.fileIdentity,
    expectedContentSha256: saved.contentSha256.toUpperCase(),
  })
  // The camel case names and a digest in capitals were accepted, and an empty text is a valid one.
  expect(await read('docs/a.md')).toBe('')
})

test('replaced texts stay out of Git, also where earlier ones lie already', async () => {
  // The second file stands for a copy from before, which Git must not list either.
  const { folder, save, kept } = await createSaveRoom({ 'a.env': 'SECRET=1', '.quillstead/document-history/0/old': '' })
  await save('a.env', '')
  expect(await kept()).toHaveLength(2)
  const git = (...details: string[]) => execFileSync('git', details, { cwd: path.join(folder, 'ws'), encoding: 'utf8' })
  git('init', '--quiet')
  expect(git('status', '--porcelain', '--untracked-files=all')).toBe('?? a.env\n')
})

test('a process killed while it saves leaves one whole version, and every replaced one', async () => {
  // The first line is the digest of what follows, so a file can be checked by itself: a mixture of
  // two versions would not fit its own digest.
  const { folder, at, read, kept } = await createSaveRoom({ 'a.md': `${sha256('')}\n` })
  const seen = new Set<string>()
  // On a busy machine the first ones end before they have saved anything.
  for (let round = 0; round < 12 || seen.size < 2; round += 1) {
    const saving = new URL('endless-saving.fixture.ts', import.meta.url)
    expect(await killWhileRunning(saving, [path.join(folder, 'ws')], round * 1.3)).toBe(true)
    const [digest, body = ''] = (await read('a.md')).split('\n')
    expect(sha256(body)).toBe(digest)
    seen.add(body)
  }
  const copies = await kept()
  for (const text of seen) {
    // Copies are named by the digest of the whole file, so the first line has to be put back
    // before hashing.
    const digest = sha256(`${sha256(text)}\n${text}`)
    const isCurrent = (await versionOf(at('a.md'))).expected_content_sha256 === digest
    // Each text seen is either still in the file or among the copies; none may be lost between the
    // two.
    expect(isCurrent || copies.some((name) => name.includes(digest))).toBe(true)
  }
})

// The long text is just over the limit: 2 ** 25 / 3 + 1 is cut to 11184811 characters of three
// bytes each, 33554433 bytes in all. Counted in characters it would pass.
test.each([
  ['text with a NUL', { text: 'a\0' }, 'text cannot contain NUL bytes'],
  ['too much text', { text: '会'.repeat(2 ** 25 / 3 + 1) }, 'text exceeds 33554432 bytes'],
  [
    'half a digest',
    { expected_content_sha256: 'abc' },
    'expected file identity and SHA-256 are required for conflict-safe save',
  ],
  ['a folder', { path: 'docs' }, 'path must reference a file'],
  ['a file with a NUL', { path: 'nul' }, 'binary files cannot be edited as text'],
  ['a file in another encoding', { path: 'gbk' }, 'binary files cannot be edited as text'],
  ['a file outside', { path: 'out/secret' }, '路径必须位于已授权工作区内'],
])('%s is refused, and nothing is written', async (_, payload, message) => {
  // 0xbb can't begin a character in UTF-8, so "gbk" is not readable as text although it holds no
  // NUL.
  const files = { 'a.md': 'old', 'docs/x': '', nul: 'a\0', gbk: Buffer.from([0xbb, 0xe1]), '../secret': 'secret' }
  const { folder, at, call, read, kept } = await createSaveRoom(files)
  await symlink(folder, at('out'))
  // Always the version of a.md, also where the payload names another path. The messages show that
  // those are refused for what they are and not as a conflict.
  const version = await versionOf(at('a.md'))
  expect(await call(SAVE, { path: 'a.md', text: 'new', ...version, ...payload })).toBe(message)
  expect([await read('a.md'), await read('../secret'), await kept()]).toEqual(['old', 'secret', []])
})

test('a missing file is not created', async () => {
  const { at, save, call } = await createSaveRoom({ 'a.md': '' })
  // Has to be read before the file is removed, as afterwards there is nothing to take a version
  // from.
  const version = await versionOf(at('a.md'))
  await rm(at('a.md'))
  await expect(save('a.md', 'new', version)).rejects.toMatchObject({ code: 'ENOENT' })
  expect((await call('workspace_get_file_node', { path: 'a.md' })).node.missing).toBe(true)
})

test.each([
  ['edited', (filePath: string) => writeFileSync(filePath, 'theirs')],
  ['removed', (filePath: string) => rmSync(filePath)],
  ['replaced', (filePath: string) => renameSync(`${filePath}.new`, filePath)],
])('a file %s by another program during a save stays so', async (_, change) => {
  const { at, save } = await createSaveRoom({ 'a.md': 'old', 'a.md.new': 'theirs' })
  // The temporary file in the folder is the sign that the save has begun to write.
  const isWriting = () => readdirSync(at()).some((name) => name.endsWith('.tmp'))
  // 16 MiB, below the limit but large enough that the writing takes a while and can be caught.
  const failure = save('a.md', 'ours'.repeat(4 * 2 ** 20)).then(
    () => 'saved',
    (error) => error.code,
  )
  // The check and the change are both synchronous, so no callback of the save in this process can
  // run between them.
  while (!isWriting()) await nextTurn()
  change(at('a.md'))
  const content = () => readFile(at('a.md'), 'utf8').catch(() => null)
  const theirs = await content()
  // After a removal there is no file to compare with, hence ENOENT; the other two changes are
  // conflicts.
  expect(await failure).toBe(theirs === null ? 'ENOENT' : CONFLICT.code)
  expect(await content()).toBe(theirs)
  expect(isWriting()).toBe(false)
})

test('links stay links, and names of any length can be saved', async () => {
  // 242 bytes, which fits as a file name. Everything after the first dot counts as its extension,
  // though, so a copy's name with time and digest in front would be too long; it ends in .txt
  // instead. ".env" has no extension and gets the same.
  const long = `1.${'字'.repeat(80)}`
  const { at, save, read } = await createSaveRoom({ 'docs/a.md': 'old', [long]: 'old', '.env': 'old' })
  await symlink('docs/a.md', at('link'))
  const { previousVersionPath } = await save('link', 'new')
  expect([await read('docs/a.md'), await read('link')]).toEqual(['new', 'new'])
  // The copy is filed under the file that the link leads to, not under the link.
  expect(previousVersionPath).toContain(sha256('docs/a.md'))
  for (const name of [long, '.env']) {
    expect((await save(name, 'new')).previousVersionPath).toMatch(/\.txt$/)
    expect(await read(name)).toBe('new')
  }
})

test('a link swapped in during a save lets nothing be written outside', async () => {
  const { folder, at, save, read, call } = await createSaveRoom({ 'swapped/a.md': '0', '../outside/a.md': 'secret' })
  const stopSwapping = keepSwappingFolder(at('swapped'), path.join(folder, 'outside'))
  let saved = 0
  // Goes on past 200 attempts until one save has succeeded, because a test in which all were
  // refused would prove nothing.
  for (let attempt = 0; attempt < 200 || saved === 0; attempt += 1) {
    // In the middle of a swap the version may not be readable; that attempt is passed over.
    const version = await versionOf(at('swapped/a.md')).catch(() => null)
    const answer = version && (await save('swapped/a.md', `${attempt}`, version).catch(() => null))
    if (answer?.size) saved += 1
  }
  // The folder must have come to rest before the checks below look at it.
  await stopSwapping()
  // The listing would also show a temporary file that was written through the link.
  expect(await readdir(path.join(folder, 'outside'))).toEqual(['a.md'])
  expect(await read('../outside/a.md')).toBe('secret')
  expect((await call('workspace_list_directory', { path: 'swapped' })).children).toHaveLength(1)
})
