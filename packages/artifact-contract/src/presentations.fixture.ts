/*
 * Builds presentation manifests for tests, along with the contents they refer to. A shelf stores
 * bytes and hands out references; `nativePresentation` fills it with a deck's parts and assembles
 * the manifest from those references. `versionOf` then stores the manifest itself and derives the
 * version record from it, so the hashes and lengths belong to real bytes on the same shelf.
 */
import { sha256Hex } from '@quillstead/types/digests'
import type { ContentRef } from '@quillstead/types/product-record'
import { NATIVE_MANIFEST_MEDIA_TYPE, PPTX_MEDIA_TYPE } from './media-types.ts'

/** Contents by their references, as the runtime keeps them. */
export class ContentShelf {
  readonly #bytes = new Map<string, Uint8Array<ArrayBuffer>>()

  /**
   * Strings are stored as they are and objects as JSON. The id comes from the number of contents
   * so far: the first ends in 000000000001. Id and bytes are settled before the first `await`, so
   * overlapping calls can't get the same id. Equal contents put twice get two ids.
   */
  async put(content: string | object, media_type: string): Promise<ContentRef> {
    const text = typeof content === 'string' ? content : JSON.stringify(content)
    const bytes = new TextEncoder().encode(text)
    const number = String(this.#bytes.size + 1).padStart(12, '0')
    const content_id = `00000000-0000-4000-8000-${number}`
    this.#bytes.set(content_id, bytes)
    return { content_id, byte_length: String(bytes.length), media_type, sha256: await sha256Hex(bytes) }
  }

  /** The bytes are the caller's own. */
  read = async ({ content_id }: ContentRef): Promise<Uint8Array<ArrayBuffer>> => {
    const bytes = this.#bytes.get(content_id)
    if (!bytes) throw new Error(`There is no content ${content_id}`)
    return bytes.slice()
  }
}

/** A document that a test may change as it likes. */
// oxlint-disable-next-line no-explicit-any
export type LooseDocument = Record<string, any>

export const ARTIFACT_ID = '11111111-1111-4111-8111-111111111111'

/**
 * Has the length of a SHA-256 in hex, but is computed from nothing.
 */
const digest = (letter: string) => letter.repeat(64)

/** A deck of two pages, as the device publishes it. `change` makes something else of it. */
export async function nativePresentation(shelf: ContentShelf, change: (manifest: LooseDocument) => void = () => {}) {
  const bundle = await shelf.put({}, 'application/vnd.quilloffice.bundle+json')
  const pptx = await shelf.put('the deck', PPTX_MEDIA_TYPE)
  // Needs `pptx` to be stored already, since a claim carries the hash of that file.
  const claim = (kind: string) => ({
    kind,
    status: 'not_proven',
    subjectSha256: pptx.sha256,
    basis: 'none',
    profileId: 'deck',
    evidenceAssetIds: [],
    reason: 'Nobody has looked',
  })
  const manifest = {
    version: 'presentation-artifact/4',
    artifact_id: ARTIFACT_ID,
    artifact_version: '3',
    title: 'Plans',
    kernel: {
      document_id: 'deck',
      revision: digest('a'),
      semantic_digest: digest('b'),
      request_sha256: digest('c'),
      settings_sha256: digest('d'),
      renderer_profile: 'deck',
      renderer_sha256: digest('e'),
    },
    bundle,
    assets: [
      {
        id: 'model',
        role: 'editable-document',
        content: await shelf.put({}, 'application/vnd.quilloffice.presentation+json'),
      },
      { id: 'pptx', role: 'pptx', content: pptx },
      {
        id: 'quality',
        role: 'quality-report',
        content: await shelf.put('{ }', 'application/vnd.quilloffice.quality+json'),
      },
      { id: 'picture-1', role: 'preview', content: await shelf.put('first picture', 'image/png') },
      { id: 'picture-2', role: 'preview', content: await shelf.put('second picture', 'image/png') },
    ],
    model_asset_id: 'model',
    pptx_asset_id: 'pptx',
    quality_asset_id: 'quality',
    pages: [1, 2].map((page) => ({
      id: `page-${page}`,
      image_asset_id: `picture-${page}`,
      width: 1600,
      height: 900,
      sample: { mode: 'editor' },
    })),
    claims: ['structure', 'layout', 'native-editability', 'playback', 'target-application'].map(claim),
  }
  // Must run before `versionOf`, so that the stored bytes, their hash and the dependencies include
  // the change. The change has to leave `bundle` and the `content` of the assets in place, because
  // `versionOf` reads them.
  change(manifest)
  return { manifest, ...(await versionOf(shelf, manifest)) }
}

/** What the runtime records of a version with that manifest. */
export async function versionOf(
  shelf: ContentShelf,
  manifest: { bundle: ContentRef; assets: { content: ContentRef }[] },
) {
  const content_ref = await shelf.put(manifest, NATIVE_MANIFEST_MEDIA_TYPE)
  // Keyed by id, so a content that the manifest names twice is listed once. On an empty shelf the
  // deck's parts take ids 1 to 6 and the manifest 7; the dependencies are then 1 to 6, in that
  // order, without the manifest.
  const named = new Map(
    [manifest.bundle, ...manifest.assets.map(({ content }) => content)].map((ref) => [ref.content_id, ref]),
  )
  const version = {
    artifact_id: ARTIFACT_ID,
    version: '3',
    content_ref,
    content_hash: content_ref.sha256,
    dependency_refs: [...named.values()].sort((left, right) => (left.content_id < right.content_id ? -1 : 1)),
  }
  return { bytes: await shelf.read(content_ref), version }
}
