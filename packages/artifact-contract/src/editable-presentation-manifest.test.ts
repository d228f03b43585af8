/*
 * Tests the parser for both families of manifests, and the decoder that finds a presentation file
 * from bytes. Two builders give a valid manifest for each family, and each refusal changes a part
 * of one of them. The fixtures contain blanks, capitals and an unknown member on purpose, so that
 * the good cases also show what is tolerated.
 */
import { expect, test } from 'vitest'
import { parseRuntimeEditablePresentationManifest } from './editable-presentation-manifest.ts'
import { PPTX_MEDIA_TYPE } from './media-types.ts'
import { decodeRuntimePresentationFile } from './presentation-file.ts'
import {
  ARTIFACT_ID,
  ContentShelf,
  nativePresentation,
  type LooseDocument as Manifest,
} from './presentations.fixture.ts'

const digest = 'a'.repeat(64)
/**
 * The number ends the id: 1 gives `000000000001` as the last group. The blanks around the id must
 * be trimmed, and the length 10 must come back as the text '10'.
 */
const reference = (number: number, media_type: string) => ({
  content_id: ` 00000000-0000-4000-8000-${String(number).padStart(12, '0')} `,
  media_type,
  byte_length: 10 as number | string,
  sha256: digest,
})
const QUALITY = 'application/vnd.quillstead.presentation-quality+json'

const slidespec = (): Manifest => ({
  title: ' Plans ',
  schema_version: 'slidespec/2',
  template_ref: { template_id: ARTIFACT_ID.toUpperCase(), version: 1, sha256: digest },
  native_editable: true,
  page_count: 3,
  qa_status: 'passed',
  issue_count: 0,
  previews: [],
  presentation: reference(1, PPTX_MEDIA_TYPE),
  slidespec: reference(2, 'application/vnd.tavel.slidespec+json'),
  quality: reference(3, QUALITY),
  unknown: true,
})

/**
 * The version decides which parts exist: only 1 has a visual review, and 3 has no PDF. The time of
 * the review is the lowest signed number of 64 bits, the edge of what is accepted.
 */
const delivery = (version: number): Manifest => ({
  version: `presentation-artifact/${version}`,
  native_editable: true,
  title: 'Plans',
  artifact_id: ARTIFACT_ID,
  artifact_version: 5,
  document: reference(1, 'application/vnd.quillstead.presentation-document+json'),
  output_pptx: reference(2, PPTX_MEDIA_TYPE),
  scene: reference(3, 'application/json'),
  object_map: reference(4, 'application/json'),
  assets: [reference(5, 'image/jpeg')],
  quality: {
    status: version === 1 ? 'verified' : 'compiled',
    target_application_status: 'not_proven',
    compiler_profile: 'compiler@1',
    font_profile_sha256: digest,
    compiler_report: reference(6, QUALITY),
    ...(version === 1 && {
      visual_review: {
        status: 'passed',
        candidate_sha256: digest,
        model_route_sha256: digest,
        profile: 'review@2',
        completed_at_ms: '-9223372036854775808',
        model_invocation_ids: [ARTIFACT_ID],
      },
    }),
  },
  previews: {
    source_pptx_sha256: digest,
    ...(version < 3 && { pdf: reference(7, 'application/pdf') }),
    pages: [{ id: 'page-1', width: 1600, height: 900, image: reference(8, 'image/png') }],
  },
})

test('reads the manifests of each family', () => {
  const spec = parseRuntimeEditablePresentationManifest(slidespec())
  expect(spec).toMatchObject({ title: 'Plans', pageCount: 3, templateRef: { template_id: ARTIFACT_ID } })
  expect(spec.presentation).toMatchObject({ content_id: '00000000-0000-4000-8000-000000000001', byte_length: '10' })
  // The first version doesn't read its template reference, so a broken one does no harm and is
  // left out of the result.
  const old = { ...slidespec(), schema_version: 'slidespec/1', template_ref: 'broken' }
  expect(parseRuntimeEditablePresentationManifest(old).templateRef).toBeUndefined()

  const deliveries = [1, 2, 3].map(
    (version) => parseRuntimeEditablePresentationManifest(delivery(version)).htmlDelivery,
  )
  expect(deliveries.map((html) => html?.proofVersion)).toEqual([1, 1, 2])
  // Document, PPTX, scene, object map, asset, report, PDF and page picture make 8 distinct
  // contents. Version 3 lacks the PDF, which leaves 7.
  expect(deliveries.map((html) => html?.dependencies.length)).toEqual([8, 8, 7])
})

/**
 * Each row has a name, a manifest and a part of the expected message. The message matters: it
 * shows that the intended check refused, not an earlier one. The 41 pages can be empty objects
 * because the length of the list is checked before its entries.
 */
const faults: [string, Manifest, string][] = [
  [
    'two pictures of three pages',
    { ...slidespec(), previews: [reference(8, 'image/png'), reference(9, 'image/png')] },
    'preview count',
  ],
  ['no template', { ...slidespec(), template_ref: null }, 'template_ref is required'],
  ['a count as text', { ...slidespec(), page_count: '3' }, 'page_count must be a non-negative safe integer'],
  [
    'a length with a blank',
    { ...slidespec(), quality: { ...reference(3, QUALITY), byte_length: ' 1' } },
    'unsigned decimal',
  ],
  ['a claim to be verified', withQuality(2, { status: 'verified' }), 'delivery quality must be verified'],
  ['an empty review', withQuality(3, { visual_review: null }), 'must not claim visual review'],
  ['a PDF that nobody made', withPreviews(3, { pdf: null }), 'must not contain a PDF'],
  ['pictures of another file', withPreviews(3, { source_pptx_sha256: 'b'.repeat(64) }), 'do not belong'],
  ['41 pages', withPreviews(3, { pages: Array.from({ length: 41 }, () => ({})) }), 'pages has invalid coverage'],
]

test.each(faults)('refuses %s', (_name, manifest, detail) => {
  expect(() => parseRuntimeEditablePresentationManifest(manifest)).toThrow(detail)
})

test('finds the file of a presentation, whatever its manifest', async () => {
  const shelf = new ContentShelf()
  const { bytes, version } = await nativePresentation(shelf)
  expect((await decodeRuntimePresentationFile(bytes, version)).reference.media_type).toBe(PPTX_MEDIA_TYPE)

  // A byte order mark is put in front, so these cases also show that the decoder copes with one.
  const encode = (manifest: Manifest) => new TextEncoder().encode(`\ufeff${JSON.stringify(manifest)}`)
  expect(await decodeRuntimePresentationFile(encode(slidespec()), version)).toMatchObject({ title: 'Plans' })
  // The manifest names artifact version 5. It is refused for the version of the fixture, and
  // accepted once that version is set to '5'.
  await expect(decodeRuntimePresentationFile(encode(delivery(3)), version)).rejects.toThrow('another Artifact version')
  await expect(decodeRuntimePresentationFile(encode(delivery(3)), { ...version, version: '5' })).resolves.toBeDefined()
})

/**
 * Replaces members of the quality record in a fresh manifest, so that no row of the table affects
 * another.
 */
function withQuality(version: number, changes: object): Manifest {
  const manifest = delivery(version)
  return { ...manifest, quality: { ...manifest.quality, ...changes } }
}

function withPreviews(version: number, changes: object): Manifest {
  const manifest = delivery(version)
  return { ...manifest, previews: { ...manifest.previews, ...changes } }
}
