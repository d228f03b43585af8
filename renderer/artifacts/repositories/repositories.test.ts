/*
 * Checks the runtime and the local artifact repository through their own methods. The runtime one
 * gets a client that reads from a ContentShelf and is extended by each test as needed; the local
 * one talks to a desktop bridge whose answers the test computes. Several tests count calls or
 * number their answers, so the order of the steps within them matters.
 */
import { PPTX_MEDIA_TYPE } from '@quillstead/artifact-contract/media-types'
import { ARTIFACT_ID, ContentShelf, nativePresentation } from '@quillstead/artifact-contract/presentations.fixture'
import type { ArtifactKind, ArtifactMaterialization, ProductArtifact } from '@quillstead/types/artifacts'
import type { ContentRef } from '@quillstead/types/product-record'
import { expect, test, vi } from 'vitest'
import { installDesktopBridge } from '../../shell/bridge/desktop-bridge.fixture.ts'
import {
  type PreviewArtifact,
  previewArtifactFromRuntimeArtifact,
  previewArtifactFromWorkspaceFile,
} from '../model/preview-artifact.ts'
import { workspace } from '../reading/artifacts.fixture.ts'
import { base64Of } from '../reading/base64.ts'
import { createLocalArtifactRepository } from './local-artifact-repository.ts'
import { type ArtifactClient, createRuntimeArtifactRepository } from './runtime-artifact-repository.ts'

/**
 * The version is '3' both on the artifact and in its version view. Tests of a mismatch change the
 * other side, to '2' or '4'.
 */
function artifactOf(kind: ArtifactKind, content_ref: ContentRef, dependency_refs: ContentRef[] = []): ProductArtifact {
  return {
    artifact_id: ARTIFACT_ID,
    conversation_id: 'conversation',
    origin: 'runtime',
    kind,
    lifecycle: 'published',
    current_version: '3',
    title: 'Plans',
    created_at: '',
    updated_at: '',
    current_version_view: {
      artifact_version_id: 'version',
      artifact_id: ARTIFACT_ID,
      version: '3',
      content_ref,
      dependency_refs,
      content_hash: content_ref.sha256,
      committed_at: '',
    },
  }
}

/**
 * Methods in `client` go over the two given here. Any further method is absent in spite of the
 * cast, so a test fails if the repository calls one it wasn't meant to need.
 */
function repositoryOf(shelf: ContentShelf, artifact: ProductArtifact, client: Partial<ArtifactClient> = {}) {
  const repository = createRuntimeArtifactRepository({
    client: {
      getArtifact: async () => ({ schema_version: 'quillstead.product.agent.v1', artifact, versions: [] }),
      readContent: shelf.read,
      ...client,
    } as ArtifactClient,
  })
  return { repository, artifact: previewArtifactFromRuntimeArtifact(artifact, workspace) }
}

test('lists the results of a conversation page by page, as many as are wanted', async () => {
  const shelf = new ContentShelf()
  const note = artifactOf('note', await shelf.put('', 'text/markdown'))
  const asked: unknown[] = []
  const { repository } = repositoryOf(shelf, note, {
    async listArtifacts(_, options) {
      asked.push(options)
      // Each page is as full as was asked for, so 450 wanted results take pages of 200, 200 and
      // 50.
      const artifacts = Array<ProductArtifact>(Number(options?.limit)).fill(note)
      // `asked` counts over both lists below. The fourth call is the first of the second list, and
      // it names no next page although `has_more` is true; the list must end there with 200
      // instead of asking for the same page again.
      const isLast = asked.length === 4
      return {
        schema_version: 'quillstead.product.agent.v1',
        artifacts,
        has_more: true,
        ...(!isLast && { next_before_artifact_id: `page-${asked.length}` }),
      }
    },
  })
  expect(await repository.list({ sessionId: ' conversation ', limit: 450, workspace })).toHaveLength(450)
  // Has to stand before the second list, which adds to `asked`.
  expect(asked).toEqual([
    { limit: 200 },
    { limit: 200, beforeArtifactId: 'page-1' },
    { limit: 50, beforeArtifactId: 'page-2' },
  ])
  expect(await repository.list({ sessionId: 'conversation', limit: 450, workspace })).toHaveLength(200)
  // A blank conversation gives an empty list before the client is reached.
  expect(await repository.list({ sessionId: ' ', workspace })).toEqual([])
})

test('a long local text keeps its encoding, and the signs that lie across two parts', async () => {
  const file = new TextEncoder().encode('a b Müller Größe')
  const answerIn = (bytes: Uint8Array) =>
    installDesktopBridge(({ payload }) => {
      const { offset } = payload as { offset: number }
      // Four bytes at a time, however many were asked for. The first part of both texts is plain
      // English letters, so the encoding can't be told before the second.
      const part = bytes.subarray(offset, offset + 4)
      return { size: bytes.length, base64Content: base64Of(part) }
    })
  const artifact = { path: '/w/a.log', title: 'a.log', mimeType: 'text/plain' } as PreviewArtifact
  const read = async () =>
    (await Array.fromAsync(createLocalArtifactRepository().readTextParts({ artifact, workspace }))).join('')
  answerIn(file)
  expect(await read()).toBe('a b Müller Größe')
  // One byte for each letter: ü becomes FC, which followed by an l is not valid UTF-8, so the
  // older encoding has to be recognized.
  answerIn(Uint8Array.from('Herr Müller', (letter) => letter.charCodeAt(0)))
  expect(await read()).toBe('Herr Müller')
})

test('reads only the version that is shown, and only in its conversation', async () => {
  const shelf = new ContentShelf()
  const table = artifactOf('file', await shelf.put('a,b', 'text/csv'))
  const { repository, artifact } = repositoryOf(shelf, table)
  expect(await repository.read({ artifact, workspace })).toMatchObject({
    textContent: 'a,b',
    editable: false,
    openable: true,
  })
  // Both the version and the conversation are wrong here. The expected code shows that the version
  // is tested first.
  const older = { ...artifact, runtimeVersion: '2', sessionId: 'other' }
  await expect(repository.read({ artifact: older, workspace })).rejects.toMatchObject({
    code: 'artifact.versionChanged',
  })
  // Keeps version '3', so that the conversation alone is what fails.
  const foreign = { ...artifact, sessionId: 'other' }
  await expect(repository.read({ artifact: foreign, workspace })).rejects.toMatchObject({
    code: 'artifact.otherConversation',
  })
  // No `sharing` was given to the repository, so nothing can be shared, whatever the artifact is.
  expect(repository.getCapabilities({ artifact, workspace })).toMatchObject({ canOpenWith: true, canShare: false })
})

test('shows the pictures of a presentation whatever became of its file', async () => {
  const shelf = new ContentShelf()
  const { version } = await nativePresentation(shelf)
  const native = repositoryOf(shelf, artifactOf('presentation', version.content_ref, version.dependency_refs))
  // This client has no `materializeArtifact`. The read succeeds because a presentation that brings
  // its own page source returns before a file is asked for.
  expect((await native.repository.read({ artifact: native.artifact, workspace })).presentation?.slides).toHaveLength(2)

  // Content with nothing but picture addresses has no page source, so the reads below do go on to
  // ask for the file.
  const pictures = { success_pages: [{ image_url: 'https://pictures.example/1' }] }
  const old = artifactOf('presentation', await shelf.put(pictures, 'application/json'))
  const file = { version: '3', path: '/home/me/work/Plans.pptx' } as ArtifactMaterialization
  const read = async (materializeArtifact: ArtifactClient['materializeArtifact']) => {
    const { repository, artifact } = repositoryOf(shelf, old, { materializeArtifact })
    return repository.read({ artifact, workspace })
  }
  // The file isn't marked as modified outside, so the stored pictures stay and take over its path.
  expect(await read(async () => file)).toMatchObject({ path: file.path, presentation: { path: file.path } })
  await expect(read(async () => ({ ...file, version: '4' }))).rejects.toMatchObject({
    code: 'artifact.presentationUpdated',
  })
  // This code is among those that mean there is no file to be had, and the one stored picture
  // still shows. The error further down has no such code and must come through unchanged.
  const gone = Object.assign(new Error('gone'), { code: 'ARTIFACT_WORKSPACE_FILE_MISSING' })
  expect((await read(() => Promise.reject(gone))).presentation?.slides).toHaveLength(1)
  await expect(read(() => Promise.reject(new Error('signed out')))).rejects.toThrow('signed out')
})

test('saves a local text over the version that it knows, and no other', async () => {
  // Goes up with each answer of the bridge: the read gets digest-1, the first save digest-2 and
  // the second digest-3.
  let revision = 1
  const { calls } = installDesktopBridge(({ command }) => {
    const version = { fileIdentity: '1:2', contentSha256: `digest-${revision++}` }
    return command === 'workspace_read_local_file' ? { isBinary: false, textContent: 'A', ...version } : version
  })
  const repository = createLocalArtifactRepository()
  const artifact = localFile('notes.md')
  const request = { artifact, workspace }
  // Refused for want of a baseline before the bridge is called, so the read that follows still
  // gets digest-1.
  await expect(repository.saveText({ ...request, text: 'B' })).rejects.toMatchObject({ code: 'artifact.noBaseline' })
  expect(await repository.read(request)).toMatchObject({ textContent: 'A', editable: true })
  await repository.saveText({ ...request, text: 'B', autosave: true })
  await repository.saveText({ ...request, text: 'C' })
  const writes = calls.filter(({ command }) => command === 'workspace_write_local_text_file')
  // Each write expects the digest of the answer before it: the first that of the read, the second
  // that of the first write. No read is needed between two saves.
  expect(writes.map(({ payload }) => payload)).toMatchObject([
    { expectedContentSha256: 'digest-1', autosave: true, workspaceRoot: workspace.path },
    { expectedContentSha256: 'digest-2' },
  ])
  // The key itself must be missing, not merely undefined.
  expect(writes[1]?.payload).not.toHaveProperty('autosave')

  // Markdown and .pptx are edited rich, YAML as source, and a .pdf not at all.
  const modes = ['a.md', 'a.yaml', 'a.pptx', 'a.pdf'].map((name) => {
    const { canInlineEdit, inlineEditMode } = repository.getCapabilities({ artifact: localFile(name), workspace })
    return [canInlineEdit, inlineEditMode]
  })
  expect(modes).toEqual([
    [true, 'rich'],
    [true, 'source'],
    [true, 'rich'],
    [false, undefined],
  ])
})

test('reads a local text in the encoding that it has', async () => {
  const bytes = Uint8Array.from('Name;Größe\r\nMüller;3\r\n', (letter) => letter.charCodeAt(0))
  installDesktopBridge(({ command, payload }) => {
    if (command === 'workspace_read_local_file') {
      // Decoding these bytes as UTF-8 leaves U+FFFD where ö, ß and ü were, and that sets off the
      // second reading by bytes. There is no identity or digest, so no baseline is kept either.
      return { path: '/w/a.csv', size: bytes.length, isBinary: false, textContent: new TextDecoder().decode(bytes) }
    }
    const { offset } = payload as { offset: number }
    // The 22 bytes arrive in parts of 9, 9 and 4, which the repository has to put together before
    // it decodes them.
    return { base64Content: base64Of(bytes.subarray(offset, offset + 9)) }
  })
  const read = createLocalArtifactRepository().read({ artifact: localFile('a.csv'), workspace })
  expect(await read).toMatchObject({ textContent: 'Name;Größe\r\nMüller;3\r\n' })
})

test('asks for the pictures of a local presentation anew when their addresses have ended', async () => {
  // Numbers the drawings, and the number ends each address. Addresses ending in 1 are answered
  // with 404 below, later ones with their own text, so a page tells which drawing it came from.
  let drawings = 0
  installDesktopBridge(() => {
    drawings += 1
    const image_url = `quillstead-preview://local/${drawings}`
    return {
      slides: [0, 1].map((index) => ({ index, page_id: `p${index}`, title: 'A', image_path: 'a.png', image_url })),
    }
  })
  const asked: string[] = []
  vi.stubGlobal('fetch', async (url: string) => {
    asked.push(url)
    return url.endsWith('/1') ? new Response('', { status: 404 }) : new Response(url)
  })
  const artifact = { ...localFile('deck.pptx'), mimeType: PPTX_MEDIA_TYPE }
  const { presentation } = await createLocalArtifactRepository().read({ artifact, workspace })
  const { readPage } = presentation!.office!
  // Both pages fail on the first drawing at about the same time. They must share one renewal, so
  // `drawings` ends at 2 and not at 3.
  const pages = await Promise.all([readPage(0), readPage(1)])
  expect(pages.map((page) => new TextDecoder().decode(page))).toEqual(Array(2).fill('quillstead-preview://local/2'))
  expect(drawings).toBe(2)
  // There are two slides, so index 2 has no address and is refused without a fetch.
  await expect(readPage(2)).rejects.toMatchObject({ code: 'artifact.pageIndex' })
})

function localFile(name: string) {
  const node = {
    name,
    path: `/home/me/work/${name}`,
    relativePath: name,
    kind: 'file',
    mimeType: '',
    size: 1,
    modifiedMs: 1,
  }
  // `kind` is repeated because in `node` its type has widened to string, while here it is checked
  // as the literal 'file'. The empty `mimeType` leaves the extension to decide how a file is
  // treated.
  return previewArtifactFromWorkspaceFile({ ...node, kind: 'file' }, workspace)
}
