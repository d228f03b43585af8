/*
 * Checks how artifacts get their file names and how the materializer writes, opens, reveals and
 * exports them. Tests work on real files in a folder of their own, while the shell and the
 * starting of programs are mocks whose calls can be read. Most go through `materialize` first,
 * since the descriptor it returns is what the other methods take. Refusals are told apart by their
 * `code`, and the folder is then read to see what was or wasn't left on disk.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { PPTX_MEDIA_TYPE } from '@quillstead/artifact-contract/media-types'
import { expect, test, vi } from 'vitest'
import { artifactFileName } from './artifact-file-name.ts'
import { type ArtifactMaterializerOptions, createAgentRuntimeArtifactMaterializer } from './artifact-materializer.ts'
import { CONVERSATION_ID, testArtifact, testDeck, testFolder } from './artifacts.fixture.ts'

/**
 * The cache is one level below the test's folder, so that a listing of the folder shows anything
 * written beside it. `options` come last and replace the defaults. A test that passes its own
 * `shell` or `execFile` must watch that one, as the mocks returned here are then not in use.
 */
function createTestMaterializer(options: Partial<ArtifactMaterializerOptions> = {}) {
  const folder = testFolder()
  // `openPath` reports failure by the text it resolves with, so the empty text stands for success.
  const shell = { openPath: vi.fn(async () => ''), showInFolder: vi.fn() }
  const execFile = vi.fn(async () => ({ stdout: '', stderr: '' }))
  const materializer = createAgentRuntimeArtifactMaterializer({
    root: path.join(folder, 'cache'),
    shell,
    createPreviewUrl: (file) => `preview:${file}`,
    listOpenMethods: async () => [],
    execFile,
    ...options,
  })
  return { folder, materializer, shell, execFile }
}

// The `.5` of "Plan 2.5" counts as an extension: it stays for Markdown but gives way to `.pptx`.
// Of the long names, 58 characters of three bytes and `.txt` make 178 bytes, where one more would
// pass the limit of 180. In the last row everything after `a` is extension, so `a` goes first.
// What is left begins with its only dot and has no extension, so it loses characters from its end
// down to 180 bytes.
test.each([
  ['Plan 2.5', 'text/markdown', 'note', 'Plan 2.5'],
  ['Plan 2.5', PPTX_MEDIA_TYPE, 'presentation', 'Plan 2.pptx'],
  ['Deck.PPTX', PPTX_MEDIA_TYPE, 'presentation', 'Deck.PPTX'],
  ['', 'image/png', ' Image ', 'image.png'],
  ['...', 'text/csv', '', 'artifact.csv'],
  [' .. ', 'application/x-unknown', 'file', 'file'],
  ['a\tb／c: d?', 'text/plain', 'file', 'ab-c- d-.txt'],
  ['计'.repeat(300), 'text/plain', 'file', `${'计'.repeat(58)}.txt`],
  [`a.${'b'.repeat(300)}`, 'text/plain', 'file', `.${'b'.repeat(179)}`],
])('the artifact %j of type %s gets a name that every disk takes', (title, mediaType, kind, name) => {
  expect(artifactFileName(title, mediaType, kind)).toBe(name)
})

test('a version is written once, and what the user has made of the file is kept beside it', async () => {
  const { materializer } = createTestMaterializer()
  const request = testArtifact('# Plan')
  // Both calls start before either is done, so they compete for the same file and must still
  // agree.
  const files = await Promise.all([materializer.materialize(request), materializer.materialize(request)])
  const [file] = files
  expect(files[1]).toEqual(file)
  expect(file).toMatchObject({ fileName: 'Plan.md', size: 6, cache: true })
  // An unchanged time of modification shows that the third call found the file intact and left it
  // alone.
  const { mtimeMs } = statSync(file.path)
  await materializer.materialize(request)
  expect(statSync(file.path).mtimeMs).toBe(mtimeMs)

  writeFileSync(file.path, 'my own words')
  await materializer.materialize(request)
  // The artifact's own name goes back to its true content, and the user's words move to the next
  // numbered name. Two entries in the folder mean that no temporary file stays behind either.
  const kept = path.join(path.dirname(file.path), 'Plan (1).md')
  expect([readFileSync(file.path, 'utf8'), readFileSync(kept, 'utf8')]).toEqual(['# Plan', 'my own words'])
  expect(readdirSync(path.dirname(file.path))).toHaveLength(2)
})

// The first row has a wrong number of bytes. The second has as many as "a" but a zero instead of
// the letter, so only a look at the content can tell.
test.each([
  ['ARTIFACT_CONTENT_INTEGRITY_MISMATCH', { ...testArtifact('a'), bytes: new Uint8Array(2) }],
  ['ARTIFACT_CONTENT_INTEGRITY_MISMATCH', { ...testArtifact('a'), bytes: new Uint8Array(1) }],
  ['ARTIFACT_VERSION_AUTHORITY_MISMATCH', testArtifact('a', { current_version: '2' })],
  ['INVALID_ARTIFACT_VERSION', testArtifact('a', { current_version: '0' })],
  ['INVALID_ARTIFACT_ID', testArtifact('a', { artifact_id: '../../etc' })],
])('it refuses with %s before it writes anything', async (code, request) => {
  const { folder, materializer } = createTestMaterializer()
  await expect(materializer.materialize(request)).rejects.toMatchObject({ code })
  // Not even the cache folder may exist yet: the checks come before the first step on disk.
  expect(readdirSync(folder)).toEqual([])
})

test('a file is opened by the program of choice where the system can do that', async () => {
  for (const platform of ['darwin', 'linux'] as const) {
    const { materializer, shell, execFile } = createTestMaterializer({ platform })
    const file = await materializer.materialize(testArtifact('a'))
    // The name of the program is trimmed, and reaches `open` as an argument of its own. On Linux
    // the wish is ignored and the shell opens the file.
    await materializer.open(file, { preferredApp: ' Writer ' })
    expect(execFile.mock.calls).toEqual(
      platform === 'darwin' ? [['open', ['-a', 'Writer', file.path], { timeoutMs: 10_000 }]] : [],
    )
    expect(shell.openPath).toHaveBeenCalledTimes(platform === 'darwin' ? 0 : 1)
    // Set only after the calls were counted. Without a preferred program both systems go through
    // the shell, and its text becomes the message of the error.
    shell.openPath.mockResolvedValue('No program for this file')
    await expect(materializer.open(file)).rejects.toMatchObject({
      code: 'MATERIALIZED_ARTIFACT_OPEN_FAILED',
      message: 'No program for this file',
    })
  }
})

test('nothing outside the cache is touched, but for what was delivered and is still a file', async () => {
  const workspace = testFolder()
  const delivered = path.join(workspace, 'Deck.pptx')
  writeFileSync(delivered, 'deck')
  // Stands in for delivery to a workspace: the file lies outside the cache, and its descriptor
  // says so with `cache: false`.
  const { materializer, shell } = createTestMaterializer({
    workspaceFiles: { materialize: async ({ descriptor }) => ({ ...descriptor, path: delivered, cache: false }) },
  })
  const home = { workspaceId: null, conversationId: CONVERSATION_ID, account: 'me', assertCurrent() {} }
  const file = await materializer.materialize({ ...testDeck('deck'), workspace: home })
  await materializer.reveal(file)
  expect(shell.showInFolder).toHaveBeenCalledWith(delivered)

  const outside = { code: 'MATERIALIZED_ARTIFACT_PATH_OUTSIDE_CACHE' }
  // Each stranger borrows a valid descriptor and changes only the path, so nothing else can cause
  // the refusal. The second begins with the root as text and leaves it by `..`, which a mere
  // comparison of beginnings would miss.
  for (const stranger of [path.join(workspace, 'diary.txt'), `${materializer.root}/../diary.txt`, ' ']) {
    await expect(materializer.open({ ...file, path: stranger })).rejects.toMatchObject(outside)
    await expect(materializer.previewUrl({ ...file, path: stranger })).rejects.toMatchObject(outside)
    await expect(materializer.exportTo({ ...file, path: stranger }, workspace)).rejects.toMatchObject(outside)
  }
  // The path is still the delivered one, but now a link to another file stands there. Having been
  // delivered once is not enough, and the code differs from that for strangers.
  const elsewhere = path.join(workspace, 'diary.txt')
  writeFileSync(elsewhere, 'secret')
  rmSync(delivered)
  symlinkSync(elsewhere, delivered)
  await expect(materializer.open(file)).rejects.toMatchObject({ code: 'ARTIFACT_WORKSPACE_FILE_INVALID' })
})

test('an exported copy takes the next free name, and never writes through a link', async () => {
  const { folder, materializer } = createTestMaterializer()
  const file = await materializer.materialize(testArtifact('new'))
  const target = path.join(folder, 'desk')
  mkdirSync(target)
  writeFileSync(path.join(target, 'Plan.md'), 'old')
  // The link leads nowhere, so a test for existence that follows links would take the name for
  // free, and writing there would create `nowhere`. The copy must skip to number two, and the
  // listing below shows that `nowhere` was not made.
  symlinkSync(path.join(folder, 'nowhere'), path.join(target, 'Plan (1).md'))
  const exported = await materializer.exportTo(file, target)
  expect(exported).toBe(path.join(target, 'Plan (2).md'))
  expect(readFileSync(exported, 'utf8')).toBe('new')
  expect(readFileSync(path.join(target, 'Plan.md'), 'utf8')).toBe('old')
  expect(readdirSync(folder).sort()).toEqual(['cache', 'desk'])

  // The copy exported above serves as a destination that exists but is no folder. For a missing
  // one the file system's own code comes through.
  const refusals = [
    [undefined, 'ARTIFACT_EXPORT_DESTINATION_REQUIRED'],
    [exported, 'ARTIFACT_EXPORT_DESTINATION_NOT_DIRECTORY'],
    [path.join(folder, 'missing'), 'ENOENT'],
  ]
  for (const [destination, code] of refusals) {
    await expect(materializer.exportTo(file, destination)).rejects.toMatchObject({ code })
  }
})
