/*
 * Exercises the artifact reader from end to end with contents that each test first puts on a
 * shelf. A test builds a root, wraps it in an artifact with deck and reads it through readerOf.
 * Refusals mostly come from changing one fact in a set that is otherwise accepted, so that the
 * expected code can be traced to that fact. The references come from the shelf itself, which keeps
 * digests and lengths right unless a test alters them.
 */
import { PPTX_MEDIA_TYPE } from '@quillstead/artifact-contract/media-types'
import {
  ARTIFACT_ID,
  ContentShelf,
  type LooseDocument,
  nativePresentation,
} from '@quillstead/artifact-contract/presentations.fixture'
import type { ContentRef } from '@quillstead/types/product-record'
import { expect, test } from 'vitest'
import { shownArtifact } from './artifacts.fixture.ts'
import { createRuntimeArtifactContentReader } from './content-reader.ts'

const QUALITY = 'application/vnd.quillstead.presentation-quality+json'
/**
 * A SHA-256 digest in hex has 64 characters. Letters from a to f keep the result in that form,
 * though it belongs to none of the contents here.
 */
const digest = (letter: string) => letter.repeat(64)
/**
 * Decoding undefined gives '', so a missing picture fails the comparison and not the decoding.
 */
const text = (bytes: Uint8Array | undefined) => new TextDecoder().decode(bytes)

function deck(runtimeContentRef: ContentRef) {
  // A manifest that is bound to a version has to agree with this one; a test below puts '4' in its
  // place and is refused.
  return shownArtifact({ semanticKind: 'presentation', runtimeContentRef, runtimeVersion: '3' })
}

/**
 * The first argument is dropped because the shelf finds a content by its reference alone.
 */
const readerOf = (shelf: ContentShelf) => createRuntimeArtifactContentReader((_, reference) => shelf.read(reference))

test('shows a .pptx by the pictures that were drawn of it, and only of it', async () => {
  const shelf = new ContentShelf()
  const root = await shelf.put('deck', PPTX_MEDIA_TYPE)
  const good = await shelf.put('slide', 'image/png')
  // All three pages point to the same content, but only the first describes it rightly. The second
  // states another digest. The third states '05' for the five bytes of 'slide': the right number,
  // but not written the way it has to be.
  const preview = {
    source_sha256: root.sha256,
    renderer_sha256: digest('a'),
    settings_sha256: digest('b'),
    pages: [
      { id: 'one', image: good, left_out: ['charts' as const] },
      { id: 'two', image: { ...good, sha256: digest('c') }, left_out: [] },
      { id: 'three', image: { ...good, byte_length: '05' }, left_out: [] },
    ],
  }
  // This succeeds although two of the pictures can't be read, since none is fetched before
  // readPage asks for it.
  const { presentation } = await readerOf(shelf).read(deck(root), preview)
  // Drawn pages bring no titles, so each is called by its number, counted from 1.
  expect(presentation?.slides.map(({ page_id, title }) => [page_id, title])).toEqual([
    ['one', '1'],
    ['two', '2'],
    ['three', '3'],
  ])
  expect(presentation?.slides[0]?.left_out).toEqual(['charts'])
  const { readPage } = presentation!.office!
  expect(text(await readPage(0))).toBe('slide')
  // Each bad page fails by itself and with its own code; the first page was readable just before.
  await expect(readPage(1)).rejects.toMatchObject({ code: 'artifact.contentDigest' })
  await expect(readPage(2)).rejects.toMatchObject({ code: 'artifact.contentLength' })
  // One index before the first page, one between two pages and one just past the last.
  for (const index of [-1, 1.5, 3]) await expect(readPage(index)).rejects.toMatchObject({ code: 'artifact.pageIndex' })

  // Same root and same pages, but the preview says that it was drawn from another file. The read
  // itself is refused, before a page is asked for.
  const other = { ...preview, source_sha256: digest('d') }
  await expect(readerOf(shelf).read(deck(root), other)).rejects.toMatchObject({ code: 'artifact.previewMismatch' })
})

test('shows and downloads what our own engine has made', async () => {
  const shelf = new ContentShelf()
  const { version } = await nativePresentation(shelf)
  const { read, download } = readerOf(shelf)
  // The dependencies are needed besides what deck sets: decodeArtifactOfficeManifest throws
  // presentationUnbound without them.
  const artifact = { ...deck(version.content_ref), runtimeDependencyRefs: version.dependency_refs }
  const { presentation, fileName } = await read(artifact)
  // The name shows the ending that presentationFileName adds, and the claims show that the
  // manifest's own list reaches the record.
  expect([fileName, presentation?.office?.claims.length]).toEqual(['Plans.pptx', 5])
  expect(text(await presentation?.office?.readPage(1))).toBe('second picture')
  expect(text((await download(artifact)).bytes)).toBe('the deck')
  // The bytes are the same as before. Only the version that the artifact states has changed, and
  // the manifest is held against it.
  await expect(read({ ...artifact, runtimeVersion: '4' })).rejects.toThrow('another Artifact version')
})

test('holds slide specifications against their manifest and their report', async () => {
  const shelf = new ContentShelf()
  const presentation = await shelf.put('deck', PPTX_MEDIA_TYPE)
  const template_ref = { template_id: ARTIFACT_ID, version: 1, sha256: digest('a') }
  const page = { id: 'p', layout_id: 'cover', slots: { title: { type: 'text' } }, content: { title: 'Hello' } }
  const finding = { code: 'small', message: 'Small text', severity: 'warning', page_id: 'p', slot_id: 'title' }

  // Puts together a specification, a report and a manifest that agree. Overrides are spread last,
  // so they win over the values here. Changed contents go on the shelf anew and the manifest
  // refers to those, so a refusal comes from facts that disagree and not from a stale digest.
  async function read({ page_count = 1, spec = {}, report = {}, previews = [] as ContentRef[] } = {}) {
    const slidespec = {
      version: 'slidespec/2',
      template_ref,
      output_sha256: presentation.sha256,
      pages: [page],
      ...spec,
    }
    // Two findings stand beside an issue_count of 1, because findings of severity info aren't
    // counted. The second one names a page that the specification doesn't have.
    const quality = {
      version: 'presentation-quality/1',
      native_editable: true,
      qa_status: 'passed',
      issue_count: 1,
      template_ref,
      source_sha256: presentation.sha256,
      preview_source_sha256: presentation.sha256,
      diagnostics: [finding, { ...finding, page_id: 'elsewhere', severity: 'info' }],
      ...report,
    }
    const manifest = {
      title: 'Plans.PPTX',
      schema_version: 'slidespec/2',
      template_ref,
      native_editable: true,
      page_count,
      qa_status: 'passed',
      issue_count: 1,
      previews,
      presentation,
      slidespec: await shelf.put(slidespec, 'application/vnd.quillstead.slidespec+json'),
      quality: await shelf.put(quality, QUALITY),
    }
    return readerOf(shelf).read(deck(await shelf.put(manifest, 'application/json')))
  }

  // Without previews there is nothing to draw, so the file itself comes back as base64. Its name
  // keeps the capital ending.
  expect(await read()).toMatchObject({ fileName: 'Plans.PPTX', base64Content: btoa('deck') })
  // One preview for the one page. Unlike the native kind, the picture is already inside the
  // result, as a data address.
  const drawn = await read({ previews: [await shelf.put('slide', 'image/png')] })
  expect(drawn.presentation?.slides).toMatchObject([
    { title: 'Hello', image_url: `data:image/png;base64,${btoa('slide')}` },
  ])
  const issue = { kind: 'small', detail: 'Small text', element_id: 'title' }
  // Page 'p' is at position 0 and so gets page_number 1. The finding about 'elsewhere' matches no
  // page and becomes global. With no node_id in the findings, slot_id serves as the element_id.
  expect(drawn.presentation?.quality).toEqual({
    version: 'presentation-quality/1',
    qa_status: 'passed',
    issue_count: 1,
    diagnostics: [{ page_id: 'p', page_number: 1, issues: [{ ...issue, severity: 'warning' }] }],
    global_issues: [{ ...issue, severity: 'info' }],
    templates_used: ['cover'],
  })

  // Each of the next four reads breaks one agreement: two pages claimed for one, another output
  // digest, another template version, and a count of 2 where the manifest says 1.
  const mismatch = { code: 'artifact.slidespecMismatch' }
  await expect(read({ page_count: 2 })).rejects.toMatchObject(mismatch)
  await expect(read({ spec: { output_sha256: digest('b') } })).rejects.toMatchObject(mismatch)
  await expect(read({ report: { template_ref: { ...template_ref, version: 2 } } })).rejects.toMatchObject(mismatch)
  await expect(read({ report: { issue_count: 2 } })).rejects.toMatchObject(mismatch)
  // Only the type of the slot differs from the accepted page, and this has a code of its own.
  const unknownSlot = { pages: [{ ...page, slots: { title: { type: 'sound' } } }] }
  await expect(read({ spec: unknownSlot })).rejects.toMatchObject({ code: 'artifact.slidespecSlots' })
})

test('takes a presentation made of web pages only with the proof that its pictures are its own', async () => {
  const shelf = new ContentShelf()
  const image = await shelf.put('slide', 'image/png')
  const output_pptx = await shelf.put('deck', PPTX_MEDIA_TYPE)
  const page = { id: 'p', root: {}, origin: { layout_id: 'cover' } }
  const document = await shelf.put(
    { version: 'presentation-document/1', pages: [page] },
    'application/vnd.quillstead.presentation-document+json',
  )
  const json = await shelf.put('{}', 'application/json')

  // The report is built afresh in each call, so one change can't leak into the next. It is changed
  // before it is put on the shelf, so its digest is right and only its statements are at odds.
  async function read(change: (report: LooseDocument) => void = () => {}) {
    // Several values have to recur elsewhere: the digests of document and output in native_proof,
    // the output again as the source in delivery_proof, the picture's digest in the previews, the
    // fonts in the manifest's font_profile_sha256, and the renderer in both delivery_proof and
    // environment.
    const report = {
      version: 'presentation-quality/2',
      status: 'awaiting_visual_review',
      document_sha256: document.sha256,
      output_sha256: output_pptx.sha256,
      page_count: 1,
      diagnostics: [
        { code: 'a', message: 'A', severity: 'warning', page_id: 'p', node_id: 'node', slot_id: 'slot' },
        { code: 'b', message: 'B', severity: 'info', page_id: 'p' },
      ],
      native_proof: { status: 'passed', document_sha256: document.sha256, output_sha256: output_pptx.sha256 },
      delivery_proof: {
        version: 'presentation-delivery-proof/2',
        status: 'passed',
        source_sha256: output_pptx.sha256,
        page_images: [{ page_id: 'p', sha256: image.sha256 }],
        font_evidence: { format: 'rendered-pdf-font-inventory/1', source_sha256: digest('a') },
        text_layout_sha256: digest('b'),
        renderer_fingerprint: 'renderer',
      },
      environment: { fonts: digest('f'), final_renderer: 'renderer' },
    }
    change(report)
    const manifest = {
      version: 'presentation-artifact/3',
      native_editable: true,
      title: 'Plans',
      artifact_id: ARTIFACT_ID,
      artifact_version: 3,
      document,
      output_pptx,
      scene: json,
      object_map: json,
      assets: [],
      quality: {
        status: 'compiled',
        target_application_status: 'not_proven',
        compiler_profile: 'compiler@1',
        font_profile_sha256: digest('f'),
        compiler_report: await shelf.put(report, QUALITY),
      },
      previews: { source_pptx_sha256: output_pptx.sha256, pages: [{ id: 'p', width: 16, height: 9, image }] },
    }
    return readerOf(shelf).read(deck(await shelf.put(manifest, 'application/json')))
  }

  const { presentation } = await read()
  // The page has no title, so one is made from the manifest's title and the page number.
  expect(presentation?.slides[0]).toMatchObject({ page_id: 'p', title: 'Plans · 第 1 页' })
  // Of the two findings only the warning counts; the other is info.
  expect(presentation?.quality).toMatchObject({ issue_count: 1, templates_used: ['cover'] })
  // The first finding has both a node_id and a slot_id, and the node wins.
  expect(presentation?.quality?.diagnostics).toMatchObject([{ issues: [{ element_id: 'node' }, { severity: 'info' }] }])

  // One entry for each condition of the proof: a pdf_sha256 that is added, then a strange picture,
  // renderer, output and font digest in turn, and last a finding that is an error.
  const changes: ((report: LooseDocument) => void)[] = [
    ({ delivery_proof }) => (delivery_proof.pdf_sha256 = digest('a')),
    ({ delivery_proof }) => (delivery_proof.page_images[0].sha256 = digest('a')),
    ({ delivery_proof }) => (delivery_proof.renderer_fingerprint = 'other'),
    ({ native_proof }) => (native_proof.output_sha256 = digest('a')),
    ({ environment }) => (environment.fonts = digest('a')),
    ({ diagnostics }) => (diagnostics[1].severity = 'error'),
  ]
  for (const change of changes) await expect(read(change)).rejects.toMatchObject({ code: 'artifact.deliveryMismatch' })
})

test('still shows lists of pictures on the web', async () => {
  const shelf = new ContentShelf()
  // Blanks around the first address have to be trimmed, the second element has no address, and the
  // third states its number as text.
  const pages = [
    { image_url: ' https://pictures.example/1 ' },
    {},
    { image_url: 'https://pictures.example/3', page_number: '7' },
  ]
  const root = await shelf.put({ title: 'Old', success_pages: pages }, 'application/json')
  const { presentation } = await readerOf(shelf).read(deck(root))
  // The index is the place in the original list, so the dropped element leaves 0 and 2. The page
  // number is separate: the first falls back to 0 + 1, the last takes its stated 7.
  expect(presentation?.slides.map(({ index, page_id, title }) => [index, page_id, title])).toEqual([
    [0, 'slide-1', 'Old · 第 1 页'],
    [2, 'slide-7', 'Old · 第 7 页'],
  ])
  // The list isn't empty, but no slide is left once elements without an address are dropped.
  const empty = await shelf.put({ success_pages: [{}] }, 'application/json')
  await expect(readerOf(shelf).read(deck(empty))).rejects.toMatchObject({ code: 'artifact.presentationEmpty' })
})
