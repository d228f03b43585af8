/*
 * Runs the sharing code of the page against the test service, with a map in place of the disk and
 * a hook that can fail or disturb requests. openSharing joins the parts: requests of the page go
 * through the hook to the service, and links are read through a reader on the same store. The
 * tests then take decks, notes and local files through sharing, renewal and revocation, and look
 * at what a link shows after each step. The last one calls the share service alone.
 */
import { NATIVE_MANIFEST_MEDIA_TYPE } from '@quillstead/artifact-contract/media-types'
import type { ArtifactMaterialization, ProductArtifact } from '@quillstead/types/artifacts'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { beforeEach, expect, test, vi } from 'vitest'
import { ContentShelf, nativePresentation } from '../../packages/artifact-contract/src/presentations.fixture.ts'
import { createReader } from '../../platform/cloud/reader/reader.ts'
import { signInByCode, startTestService, temporaryFolder } from '../../platform/cloud/service.fixture.ts'
import {
  createTestPublications,
  deckWithPages,
  noteInBlocks,
  publishable,
} from '../../shell/agent-runtime-device/publications.fixture.ts'
import { installDesktopBridge } from '../../renderer/shell/bridge/desktop-bridge.fixture.ts'
import { API, installApi, signIn } from '../../renderer/shell/http/http.fixture.ts'
import {
  type PreviewArtifact,
  previewArtifactFromRuntimeArtifact,
} from '../../renderer/artifacts/model/preview-artifact.ts'
import { artifactShareService } from '../../renderer/artifacts/publication/artifact-share-service.ts'
import { createArtifactSharing } from '../../renderer/artifacts/publication/artifact-sharing.ts'

const SHARES = 'https://share.test'
const DECK = '/documents/Deck.pptx'
const workspace = { id: 'work', path: '/documents' } as WorkspaceRecord
/**
 * The disk of the tests, by full path. A test changes a file by setting its entry again.
 */
const files = new Map<string, { text: string; modifiedMs: number }>()

beforeEach(() => {
  files.clear()
  vi.stubGlobal('window', globalThis)
  vi.stubGlobal('location', new URL('http://localhost'))
  // Answers three kinds of question about a file: its text, its state, and otherwise its bytes in
  // Base64. A path without an entry counts as an empty file. The identity is the same for each
  // file, so a change shows only in size and time.
  installDesktopBridge(({ command, payload }) => {
    const { text = '', modifiedMs = 0 } = files.get((payload as { filePath: string }).filePath) ?? {}
    if (command === 'workspace_read_local_file') return { size: text.length, mimeType: '', textContent: text }
    // btoa takes only characters up to 255, so the texts in the map must keep to those.
    return command === 'workspace_stat_local_file'
      ? { size: text.length, modifiedMs, fileIdentity: 'file' }
      : { base64Content: btoa(text) }
  })
  // Filled in only where the engine does not have it.
  Uint8Array.fromBase64 ??= (text) => Uint8Array.from(atob(text), (letter) => letter.charCodeAt(0))
})

interface PublicShare {
  data: { preview_manifest: { pages: { url: string }[] } }
}

/** A page with the real shell's copies and the real service behind it. */
async function openSharing(artifact: ProductArtifact, shelf: ContentShelf, shareOrigin: string | null = SHARES) {
  // Null stands for a service without an address for links. Undefined would not do as an argument,
  // because the default would put SHARES in its place.
  const service = await startTestService(temporaryFolder(), shareOrigin ?? undefined)
  // Reader and service share store and clock, so a link that is revoked in one is gone in the
  // other.
  const reader = createReader({ store: service.store, now: () => service.clock.now, log: console })
  signIn().access = await signInByCode(service)
  // An object rather than a bare function, so that a test can put in another hook after
  // openSharing has returned.
  const trouble = { before: (_route: string): Response | void => {} }
  /** By the service itself. */
  const answered: string[] = []
  const requests = installApi(async ({ url, init, headers }) => {
    // The hook sees method and path without the address, as in GET /v1/….
    const route = `${init.method ?? 'GET'} ${url.replace(`${API}/api`, '')}`
    // A response from the hook ends the request here, and the service never sees it. A hook that
    // returns nothing lets it pass, and may still have changed something on the way.
    const failure = trouble.before(route)
    if (failure) return failure
    const { statusCode, rawPayload } = await service.app.inject({
      method: (init.method ?? 'GET') as 'GET',
      url: url.replace(API, ''),
      payload: init.body instanceof Uint8Array ? Buffer.from(init.body) : (init.body as string | undefined),
      headers: { ...Object.fromEntries(headers), host: '127.0.0.1:8011', origin: 'https://page.test' },
    })
    // Noted only after the service has replied, so requests that the hook answered are in requests
    // but not here.
    answered.push(route)
    return new Response(new Uint8Array(rawPayload), { status: statusCode })
  })

  const publications = createTestPublications(shelf, artifact)
  const { owner, page } = publications
  // Each publication call goes to the owner of the copies together with the page it comes from. A
  // file made from an artifact is found at DECK, whatever the artifact is.
  const device: Parameters<typeof createArtifactSharing>[0]['device'] = {
    materializeArtifact: async () => ({ path: DECK }) as ArtifactMaterialization,
    getArtifactPublicationSource: (conversationId, artifactId) => owner.source({ ...page, conversationId, artifactId }),
    prepareArtifactPublication: (conversationId, artifactId, expectedVersionId) =>
      owner.prepare({ ...page, conversationId, artifactId, expectedVersionId }),
    readArtifactPublicationPart: (handle, offset, length) => owner.readPart({ ...page, handle, offset, length }),
    releaseArtifactPublication: (handle) => owner.release({ ...page, handle }),
  }
  // Each openSharing starts with an empty memory, so no share is carried over from an earlier
  // test.
  const storage = new Map<string, string>()
  const sharing = createArtifactSharing({
    device,
    userId: () => 'ada',
    storage: { getItem: (key) => storage.get(key) ?? null, setItem: (key, value) => void storage.set(key, value) },
  })
  const shown = previewArtifactFromRuntimeArtifact(artifact, workspace)
  return {
    ...publications,
    ...sharing,
    service,
    requests,
    answered,
    trouble,
    request: { artifact: shown, workspace, options: { expiresAt: null } },
    /** Reads what the service shows, or a link as a stranger does. */
    async read(url: string) {
      // Paths below /api/ go to the service, others to the reader, both without a sign-in. The
      // result is the text on 200 and otherwise the bare status, so one expectation can tell a
      // page from a 404.
      const { pathname } = new URL(url)
      const answer = pathname.startsWith('/api/')
        ? await service.app.inject({ url: pathname, headers: { host: '127.0.0.1:8011' } })
        : await reader.inject(pathname)
      return answer.statusCode === 200 ? answer.body : answer.statusCode
    },
  }
}

test('a deck goes from the agent to whoever has the link, through a service that stumbles', async () => {
  const shelf = new ContentShelf()
  const { runtime, request, left, trouble, read } = await openSharing(await deckWithPages(shelf), shelf)
  // Only requests for parts are counted, because the count stands behind the &&. The first two get
  // 503, and the third gives 3 < 3, which is false, and passes.
  let failures = 0
  trouble.before = (route) => {
    if (route.includes('/parts/') && (failures += 1) < 3) return new Response('{}', { status: 503 })
  }
  const share = await runtime.share(request)
  expect(share).toMatchObject({ visibility: 'unlisted', cacheStatus: 'fresh', revokedAt: null })
  const about = (await artifactShareService.getPublicShare(share.slug)) as PublicShare
  const pages = about.data.preview_manifest.pages.map(({ url }) => read(url))
  expect(await Promise.all(pages)).toEqual(['page one', 'page two'])
  // Once the upload is complete none of the shell's copies may remain.
  expect(left()).toEqual([])
  expect(await runtime.getShareState(request)).toMatchObject({ shareId: share.shareId })

  // The same version again needs no upload.
  trouble.before = (route) => {
    // Any upload of a part would now be refused, so the second share can only succeed by finding
    // the first.
    if (route.includes('/parts/')) return new Response('{}', { status: 409 })
  }
  expect(await runtime.share(request)).toMatchObject({ shareId: share.shareId })
  await runtime.revokeShare({ ...request, shareId: share.shareId })
  expect(await runtime.getShareState(request)).toBeNull()
  expect(await read(share.url)).toBe(404)
})

test('a refused upload says why, and keeps no copy', async () => {
  const shelf = new ContentShelf()
  const { runtime, request, left, trouble } = await openSharing(await noteInBlocks(shelf), shelf)
  let tries = 0
  trouble.before = (route) => {
    // The number in the message tells the tries apart: a repeated commit would report full 2.
    if (route.endsWith('/commit')) return new Response(`{"message":"full ${(tries += 1)}"}`, { status: 409 })
  }
  await expect(runtime.share(request)).rejects.toThrow('full 1')
  expect(left()).toEqual([])

  // An artifact that comes from another event is no longer the version on offer, and is turned
  // down with a code that can be told from other failures.
  const origin = { event: '', eventId: '00000000-0000-4000-8000-000000000000' }
  await expect(runtime.share({ ...request, artifact: { ...request.artifact, origin } })).rejects.toMatchObject({
    code: 'artifact.versionChanged',
  })
  const picture: PreviewArtifact = { ...request.artifact, semanticKind: 'image' }
  await expect(runtime.share({ ...request, artifact: picture })).rejects.toThrow('只支持分享')
  // Asking for the state of a kind that cannot be shared gives null, while sharing it throws.
  expect(await runtime.getShareState({ ...request, artifact: picture })).toBeNull()
})

test('a delivered presentation is shared as the file that it is, wherever it was opened', async () => {
  const shelf = new ContentShelf()
  const native = await nativePresentation(shelf)
  const deck = await publishable(shelf, 'presentation', native.manifest, native.version.dependency_refs)
  const { runtime, local, request, read } = await openSharing(deck, shelf)
  // DECK is also where the artifact is materialized, so the link must show this text and not the
  // manifest.
  files.set(DECK, { text: 'PK', modifiedMs: 1 })
  request.artifact.runtimeContentRef!.media_type = NATIVE_MANIFEST_MEDIA_TYPE
  const share = await runtime.share(request)
  expect(await read(share.url)).toBe('PK')
  // The same presentation, now opened as a local file by its path.
  const opened = { ...request, artifact: { ...request.artifact, backing: 'local', path: DECK } as const }
  // Both ways must find the one share, or a file opened from disk would look unshared.
  for (const state of [runtime.getShareState(request), local.getShareState(opened)]) expect(await state).toEqual(share)
  // Revoked on the runtime side, it must be gone on the local side too.
  await runtime.revokeShare({ ...request, shareId: share.shareId })
  expect([await local.getShareState(opened), await read(share.url)]).toEqual([null, 404])
})

test('a file keeps its link from version to version, until its owner takes it back', async () => {
  const shelf = new ContentShelf()
  const { local, request, read, requests, trouble } = await openSharing(await noteInBlocks(shelf), shelf)
  // The ending is in capitals and the title has a question mark after it; the type sent below must
  // still be text/html.
  const path = '/documents/Page.HTML'
  files.set(path, { text: '<p>one', modifiedMs: 1 })
  const artifact = { ...request.artifact, title: 'Page.HTML?x', path, localPath: path, backing: 'local' } as const
  const file = { ...request, artifact }
  const share = await local.share(file)
  expect(await read(share.url)).toBe('<p>one')
  expect(await local.getShareState(file)).toEqual(share)

  files.set(path, { text: '<p>two', modifiedMs: 2 })
  const renewed = await local.share({ ...file, existingShare: share })
  expect(renewed).toMatchObject({ url: share.url, sourceModifiedMs: 2 })
  // The link stays while the published artifact behind it is a new one.
  expect(renewed.publishedArtifactId).not.toBe(share.publishedArtifactId)
  expect(await read(share.url)).toBe('<p>two')
  // The latest session is the one of the renewal. It names the artifact to be replaced, which is
  // how the link can stay.
  const [session] = requests.filter(({ url }) => url.endsWith('/artifact-publish-sessions')).slice(-1)
  expect(JSON.parse(session!.init.body as string)).toMatchObject({
    mime_type: 'text/html',
    replace_published_artifact_id: share.publishedArtifactId,
  })

  // Saved while it is uploaded: the link goes on showing the whole former version.
  trouble.before = (route) => {
    // The new text is as long as the old one, six characters, so only the time tells that the file
    // has changed. The hook returns nothing, and the part itself still reaches the service.
    if (route.includes('/parts/')) files.set(path, { text: '<p>new', modifiedMs: 3 })
  }
  await expect(local.share({ ...file, existingShare: renewed })).rejects.toMatchObject({
    code: 'artifact.shareFileChanged',
  })
  expect(await read(share.url)).toBe('<p>two')
  await local.revokeShare({ ...file, shareId: share.shareId })
  expect(await local.getShareState(file)).toBeNull()
  expect(await read(share.url)).toBe(404)

  // The service no longer knows the link.
  trouble.before = () => {}
  const { shareId } = await local.share(file)
  // With 503 the revocation fails and the share stays remembered, so it can be tried again. With
  // 404 there is nothing left to revoke: the call must succeed and the share is forgotten. The
  // catch would fail the test on an error other than 503.
  for (const status of [503, 404]) {
    trouble.before = () => new Response('{}', { status })
    await local
      .revokeShare({ ...file, shareId })
      .catch((error: unknown) => expect(error).toMatchObject({ status: 503 }))
    expect(await local.getShareState(file)).toEqual(status === 503 ? expect.objectContaining({ shareId }) : null)
  }
})

test('sharing is offered only where a link opens for others', async () => {
  const shelf = new ContentShelf()
  for (const origin of [SHARES, null]) {
    const { local, runtime, requests, answered, trouble } = await openSharing(await noteInBlocks(shelf), shelf, origin)
    // The first requests fail before they reach the service, so answered stays empty.
    trouble.before = () => new Response('{}', { status: 500 })
    expect(local.isOffered()).toBe(false)
    // As long as the service is out of order nobody knows, so it is asked again.
    await expect.poll(() => (runtime.isOffered(), requests.length)).toBeGreaterThan(1)
    trouble.before = () => {}
    // One answer from the service itself settles the question.
    await expect.poll(() => (runtime.isOffered(), answered)).toHaveLength(1)
    if (origin) await expect.poll(() => local.isOffered()).toBe(true)
    else await new Promise((resolve) => setTimeout(resolve, 20))
    const asked = requests.length
    // The offer is asked first and the requests are counted after it, which shows that a known
    // answer is not fetched again.
    expect([runtime.isOffered(), requests.length]).toEqual([origin !== null, asked])
  }
})

test('whoever reads a shared file shows nothing of the account', async () => {
  signIn()
  // Three forms of address: only the one that starts with a single slash belongs to the service
  // and gets its origin in front. The other two stay as they are.
  const manifest = { content_url: '/api/a', download_url: '//cdn.test/b', pages: [{ url: 'https://cdn.test/c' }] }
  const requests = installApi(() => new Response(JSON.stringify({ data: { slug: 's', preview_manifest: manifest } })))
  expect(await artifactShareService.getPublicShare('a/b')).toEqual({
    data: { slug: 's', preview_manifest: { ...manifest, content_url: `${API}/api/a` } },
  })
  // The slash in the slug is encoded, so it stays one segment of the path. Although somebody is
  // signed in, neither token nor cookies go along.
  const [{ url, headers, init }] = requests as [(typeof requests)[number]]
  expect([url, headers.get('Authorization'), init.credentials]).toEqual([
    `${API}/api/v1/public/artifact-shares/a%2Fb`,
    null,
    'omit',
  ])
  // The text below detail.error becomes the message of the error, beside the status.
  installApi(() => new Response('{"detail":{"error":"gone"}}', { status: 410 }))
  await expect(artifactShareService.fetchPublicContent('s')).rejects.toMatchObject({ status: 410, message: 'gone' })
})
