/*
 * Drives useSharedContent from outside with a shelf of contents, a connection that reads only
 * while its conversation is held, and a host that merely records what it is asked to open. The
 * preview tests put contents on the shelf, show them as an artifact and look at what is shown or
 * which error key is set. Counting the held conversations tells whether the retained ones were
 * closed again. The last test checks the choice of kind by itself.
 */
import { ContentShelf, nativePresentation } from '@quillstead/artifact-contract/presentations.fixture'
import type { ContentRef } from '@quillstead/types/product-record'
import type { ProjectedArtifact } from '@quillstead/types/projection'
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope } from 'vue'
import type { PreviewBundle } from '../../browser-runner/index.ts'
import type { SharedConversationRead } from '../hosted/files/shared-project-history.ts'
import { type SharedContentPort, useSharedContent } from './use-shared-content.ts'
import { sharedContentPreviewKind } from './shared-content-kind.ts'

const HASH = 'a'.repeat(64)

/** A conversation with what the agent has made in it, and somebody who looks at that. */
function open() {
  const shelf = new ContentShelf()
  const snapshot = { artifacts: [] as ProjectedArtifact[] }
  // Holds the reads that aren't closed yet. The one made for the composable's read option stays
  // open, so a size of 1 means that the others were given back.
  const held = new Set<SharedConversationRead>()
  const hold = () => {
    const read = { snapshot, close: () => held.delete(read) } as unknown as SharedConversationRead
    held.add(read)
    return read
  }
  const port = {
    retainConversation: hold,
    async readContent(read: SharedConversationRead, content: ContentRef) {
      // Makes a read through a closed conversation fail, as the slides test needs once the page is
      // closed.
      if (!held.has(read)) throw new Error('Shared snapshot is closed')
      return shelf.read(content)
    },
  } as unknown as SharedContentPort
  const release = vi.fn(async () => {})
  const host = {
    open: vi.fn(async (bundle: PreviewBundle) => ({ url: 'https://site.test/', expiresAt: bundle.expiresAt, release })),
  }
  const own = hold()
  const scope = effectScope()
  // Stopping the scope runs the composable's clean-up, which also clears the expiry timer of an
  // application left open.
  onTestFinished(() => scope.stop())
  // run gives undefined only for a scope that has been stopped, hence the assertion at the end.
  const contents = scope.run(() =>
    useSharedContent({ port: () => port, read: () => own, pickExport: () => undefined, previewHost: () => host }),
  )!

  async function show(
    kind: ProjectedArtifact['kind'],
    content: ContentRef,
    dependencies: ContentRef[] = [],
    fields: Partial<ProjectedArtifact> = {},
  ) {
    const artifact = {
      artifact_id: 'artifact',
      current_version: '3',
      title: 'Made',
      kind,
      current_content_ref: content,
      current_dependency_refs: dependencies,
      ...fields,
    } as ProjectedArtifact
    // Goes into the snapshot before the opening, since the previews refuse an artifact that the
    // conversation doesn't show.
    snapshot.artifacts = [artifact]
    await contents.open({ name: 'Made', content, artifact })
    return contents.shown.value?.content
  }
  return { ...contents, shelf, show, host, release, held }
}

/**
 * Stores an application of one page from the inside out, as each document refers to contents
 * already on the shelf. With a status other than ready the root names no site bundle and the
 * dependencies leave it out.
 */
async function site(shelf: ContentShelf, status = 'ready') {
  const page = await shelf.put('<p>Hello</p>', 'text/html')
  const routing = { mode: 'spa', fallback: 'index.html' }
  const sourceFile = { path: 'index.html', kind: 'text', media_type: 'text/html', content_ref: page, executable: false }
  const tree = await shelf.put(
    {
      schema_version: 'quillstead.web-source-tree.v1',
      files: [sourceFile],
      entrypoint: 'index.html',
      build_profile: 'static',
    },
    'application/json',
  )
  const siteFile = { path: 'index.html', media_type: 'text/html', content_ref: page, cache_policy: 'entry-no-cache' }
  const bundle = await shelf.put(
    {
      schema_version: 'quillstead.web-site-bundle.v1',
      files: [siteFile],
      entrypoint: 'index.html',
      routing,
      source_revision_hash: HASH,
      build_receipt: { engine: 'static', runtime_release_ref: 'r1', diagnostics_hash: HASH },
    },
    'application/json',
  )
  const isReady = status === 'ready'
  const built = isReady ? { runtime_release_ref: 'r1', built_at: '2026-12-27T06:00:00Z' } : {}
  const document = {
    schema_version: 'quillstead.web-application.v1',
    subtype: 'web_project',
    source_tree_ref: tree,
    ...(isReady && { site_bundle_ref: bundle }),
    source_revision_hash: HASH,
    build: { profile: 'static', status, ...built },
    entrypoint: 'index.html',
    routing,
    preview_profile: 'static_safe',
  }
  const root = await shelf.put(document, 'application/vnd.quillstead.web-application+json')
  return { root, dependencies: isReady ? [tree, bundle, page] : [tree, page] }
}

test('an application runs elsewhere, once all that it is made of agrees', async () => {
  const page = open()
  const { root, dependencies } = await site(page.shelf)
  expect(await page.show('application', root, dependencies)).toEqual({ kind: 'application', url: 'https://site.test/' })
  const [bundle] = page.host.open.mock.calls[0]!
  expect(bundle).toMatchObject({
    entrypoint: 'index.html',
    routing: { mode: 'spa', fallback: 'index.html' },
    // It is marked as one whose scripts stay dead.
    previewProfile: 'static-safe',
  })
  // The opening tag, the word and the closing tag make 3 + 5 + 4 = 12 bytes.
  expect(bundle.files.map(({ path, byteLength }) => [path, byteLength])).toEqual([['index.html', 12]])
  page.close()
  expect(page.release).toHaveBeenCalledOnce()

  // Leaves out the page, which the site bundle still names. One file missing from the dependencies
  // fails the whole preview.
  expect(await page.show('application', root, dependencies.slice(0, 2))).toBeUndefined()
  expect(page.error.value).toBe('sharedProject.contentReadFailed')
  const unbuilt = await site(page.shelf, 'building')
  await page.show('application', unbuilt.root, unbuilt.dependencies)
  expect(page.error.value).toBe('sharedProject.contentApplicationNotReady')
  // The success, the refusal and the unbuilt site have all closed what they retained.
  expect(page.held.size).toBe(1)
})

test('slides are read as long as somebody looks at them', async () => {
  const page = open()
  const { version } = await nativePresentation(page.shelf)
  const { content_ref, dependency_refs, artifact_id } = version
  const shown = await page.show('presentation', content_ref, dependency_refs, { artifact_id })
  if (shown?.kind !== 'presentation') throw new Error(page.error.value)
  const { office, slides } = shown.preview
  expect(slides).toHaveLength(2)
  // Page 1 is the second slide. It can be read although open() has closed its own conversation,
  // because the presentation retains another.
  expect(new TextDecoder().decode(await office!.readPage(1))).toBe('second picture')
  page.close()
  // Closing gave that conversation back, so page 0 fails although it exists.
  await expect(office!.readPage(0)).rejects.toThrow()
  expect(page.held.size).toBe(1)
  // Pictures on the web would tell strangers who looks at them.
  const list = await page.shelf.put({ success_pages: [{ image_url: 'https://pictures.test/1' }] }, 'application/json')
  expect(await page.show('presentation', list)).toBeUndefined()
})

test('notes are whole, or not shown', async () => {
  const page = open()
  const plain = await page.shelf.put('# Plan', 'text/markdown')
  expect(await page.show('note', plain)).toEqual({ kind: 'text', text: '# Plan', isMarkdown: true })
  // The same text is refused once a dependency is attached to it.
  expect(await page.show('note', plain, [plain])).toBeUndefined()
  const note = { schema_version: 'quillstead.note-document.v3', title: 'Plan', content: 'Go' }
  expect(await page.show('note', await page.shelf.put(note, 'application/json'))).toMatchObject({ text: 'Go' })
  // This media type is turned away before the note reader is called, hence the key for an
  // unavailable preview and not the one for a failed read.
  expect(await page.show('note', await page.shelf.put(note, 'application/pdf'))).toBeUndefined()
  expect(page.error.value).toBe('sharedProject.contentPreviewUnavailable')
})

// The first case lies exactly on the limit of 1 MiB and still counts as text. 20 MiB is too much
// for a picture, which may have 16 MiB, but not for a video, which may have 32 MiB.
test.each([
  ['text/x-python; charset=utf-8', 1024 * 1024, 'text'],
  ['application/json', 2 * 1024 * 1024, undefined],
  ['image/svg+xml', 10, undefined],
  ['image/png', 20 * 1024 * 1024, undefined],
  ['video/webm', 20 * 1024 * 1024, 'video'],
])('%s of %i bytes', (media_type, length, kind) => {
  expect(sharedContentPreviewKind({ media_type, byte_length: String(length) })).toBe(kind)
})
