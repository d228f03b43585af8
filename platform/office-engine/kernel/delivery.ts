/*
 * Turns the description of a delivery and its one block of bytes into what a playback needs for
 * each page. The profile and the document id are compared first, then the digests, and the model
 * is parsed only after its digest has matched. Whatever doesn't fit goes through `refuse`, which
 * throws, so the pages come back complete or not at all.
 */
import { digestOf } from './digest.ts'
import { refuse } from './replies.ts'
import { type DeckScenes, SCENES_VERSION, type ScenePage } from '../scene-format.ts'
import { type Viewport, viewportFor } from './viewport.ts'

/** What the page hands over to play a published presentation. All of its contents lie in one piece, behind each other. */
export interface DeliveryRequest {
  width: number
  height?: number | null
  delivery: {
    bundle: {
      documentId: string
      pptxAssetId: string
      modelAssetId: string
      previews: readonly { pageId: string; assetId: string }[]
    }
    contents: readonly { assetId: string; byteOffset: string; byteLength: string }[]
    expected: {
      documentId: string
      revision: string
      semanticDigest: string
      renderer: { profile: string; implementationSha256: string }
    }
  }
}

/** What each page needs to be played, as the playback of a page wants it. */
export interface PageRequest {
  page: { viewport: Viewport; expectedSourceSha256: string; slide: string }
  scene: ScenePage
}

/** The ways to draw that this engine understands, whichever version of it has drawn. */
const KNOWN_PROFILES: readonly string[] = ['quillstead-deck-drawing-1']
const INPUTS_PROFILE = 'delivery-playback-inputs-v1-draft'

export function prepareDelivery({ width, height, delivery }: DeliveryRequest, contents: Uint8Array): object {
  const { bundle, expected } = delivery
  if (!KNOWN_PROFILES.includes(expected.renderer.profile)) {
    refuse('unavailable', 'This presentation was made by an engine that this version doesn’t know')
  }
  if (bundle.documentId !== expected.documentId) refuse('invalid_input', 'The parts belong to different presentations')
  // Offsets and lengths are decimal strings that count from the start of `contents`: '100' and
  // '20' stand for the bytes 100 to 119. `subarray` gives a view of them, not a copy.
  const assetOf = (id: string): Uint8Array => {
    const place = delivery.contents.find(({ assetId }) => assetId === id)
    if (!place) refuse('invalid_input', 'A part of the presentation is missing')
    const start = Number(place.byteOffset)
    return contents.subarray(start, start + Number(place.byteLength))
  }
  const model = assetOf(bundle.modelAssetId)
  // This digest is used twice: it has to equal the revision, and every page request carries it so
  // that the session can check the file it is given.
  const source = { id: bundle.pptxAssetId, sha256: digestOf(assetOf(bundle.pptxAssetId)) }
  if (digestOf(model) !== expected.semanticDigest || source.sha256 !== expected.revision) {
    refuse('invalid_input', 'The presentation is damaged')
  }
  const scenes = readScenes(model)
  // The previews decide which pages there are and in which order. A scene that no preview names is
  // left out, while a preview without a scene refuses the whole delivery.
  const pages = bundle.previews.map(({ pageId }) => {
    const scene = scenes.find(({ id }) => id === pageId)
    if (!scene) refuse('invalid_input', 'A page of the presentation is missing')
    const viewport = viewportFor(scene, width, height ?? undefined)
    const page = { viewport, expectedSourceSha256: source.sha256, slide: pageId }
    return { pageId, request: { page, scene } satisfies PageRequest }
  })
  const { documentId, revision } = expected
  return { status: 'prepared', inputs: { profile: INPUTS_PROFILE, documentId, revision, source, pages } }
}

/**
 * Has to run after the digest check. The version is compared before anyone looks into the pages,
 * because the cast checks nothing about their shape.
 */
function readScenes(model: Uint8Array): readonly ScenePage[] {
  const { version, pages } = JSON.parse(new TextDecoder().decode(model)) as DeckScenes
  if (version !== SCENES_VERSION) refuse('unavailable', 'This presentation is of a kind that this version doesn’t know')
  return pages
}
