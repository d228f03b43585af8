/*
 * Draws a .pptx once and keeps the outcome as content, from which the manifests of several
 * artifact versions can be made. Preparing stores the model, the quality report, the slide
 * pictures and the bundle, then one JSON record that refers to them by content id and digest.
 * Describing loads that record, adds the artifact id and version, and stores the manifest. The two
 * steps share nothing but the content store, so the id given to the second must come from the
 * first.
 */
import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { NATIVE_MANIFEST_MEDIA_TYPE } from '@quillstead/artifact-contract/media-types'
import {
  BUNDLE_MEDIA_TYPE,
  MODEL_MEDIA_TYPE,
  parseRuntimeOfficePresentationManifest,
  type PresentationAsset,
  QUALITY_MEDIA_TYPE,
} from '@quillstead/artifact-contract/native-presentation-manifest'
import type { ContentRef } from '@quillstead/agent-protocol/common'
import type { DeckDrawer } from '@quillstead/office-engine/deck/deck-drawer'
import type { DrawnDeck } from '@quillstead/office-engine/deck/draw-deck'
import type { ContentStore } from '../content/content-store.ts'
import type { VersionContent } from './artifact-store.ts'

/** Makes a presentation ready to stay: with pictures of its slides, and all that the player needs. */
export interface DeckPublisher {
  /** Answers the id of a content from which each version is described, or why the deck can't be drawn. */
  prepare(pptx: ContentRef, title: string, signal: AbortSignal): Promise<PreparedDeckResult>
  /** What a version of an artifact holds of the prepared deck. */
  describe(preparedId: string, artifactId: string, version: number): VersionContent
}

export type PreparedDeckResult =
  | { preparedId: string; problem?: undefined }
  | { preparedId?: undefined; problem: string }

const PROFILE = 'quillstead-deck-drawing-1'

export function createDeckPublisher(contents: ContentStore, decks: DeckDrawer): DeckPublisher {
  const storeDocument = (document: object, mediaType: string): Promise<ContentRef> =>
    contents.receive(Buffer.from(JSON.stringify(document)), mediaType)

  async function storePieces(pptx: ContentRef, title: string, deck: DrawnDeck): Promise<PreparedDeck> {
    const { sourceSha256, rendererSha256, settingsSha256, simplified } = deck
    const documentId = `deck-${sourceSha256.slice(0, 32)}`
    const model = await contents.receive(await readFile(deck.scenes!), MODEL_MEDIA_TYPE)
    const report = {
      version: 'quillstead-deck-quality/1',
      source_sha256: sourceSha256,
      simplified,
      pages_left_out: deck.pages.map(({ leftOut }) => leftOut),
    }
    // These ids are repeated as plain strings in the bundle, in the `*_asset_id` members and in
    // the evidence of the claims, so they can only be changed together.
    const assets = [
      assetOf('model', 'editable-document', model),
      assetOf('pptx', 'pptx', pptx),
      assetOf('quality', 'quality-report', await storeDocument(report, QUALITY_MEDIA_TYPE)),
    ]
    // One page after the other, so that the assets keep the order of the deck and one picture at a
    // time is read. A page with the id 7 becomes the asset `page-7`, an id that the previews and
    // the pages below build again.
    for (const { id, file } of deck.pages) {
      assets.push(assetOf(`page-${id}`, 'preview', await contents.receive(await readFile(file), 'image/png')))
    }
    const previews = deck.pages.map(({ id }) => ({ pageId: id, assetId: `page-${id}` }))
    const bundle = { documentId, pptxAssetId: 'pptx', modelAssetId: 'model', previews }
    // `request_sha256` is taken over the same JSON text that is stored as the bundle, so even a
    // reordered member of the bundle changes it.
    return {
      title,
      kernel: {
        document_id: documentId,
        revision: sourceSha256,
        semantic_digest: digestOf(model),
        request_sha256: createHash('sha256').update(JSON.stringify(bundle)).digest('hex'),
        settings_sha256: settingsSha256,
        renderer_profile: PROFILE,
        renderer_sha256: rendererSha256,
      },
      bundle: referenceTo(await storeDocument(bundle, BUNDLE_MEDIA_TYPE)),
      assets,
      model_asset_id: 'model',
      pptx_asset_id: 'pptx',
      quality_asset_id: 'quality',
      pages: deck.pages.map(({ id, width, height }) => ({
        id,
        image_asset_id: `page-${id}`,
        width,
        height,
        sample: { mode: 'editor' },
      })),
      claims: claimsAbout(sourceSha256),
    }
  }

  return {
    async prepare(pptx, title, signal) {
      try {
        const source = { sha256: digestOf(pptx), stream: () => contents.stream(pptx) }
        const prepared = await storePieces(pptx, title, await decks.draw(source, { signal }))
        // Refuses what is too large to be described.
        parseRuntimeOfficePresentationManifest(manifestOf(prepared, NOBODY, 1))
        // Stored only after the check above, so an id that is answered belongs to a record that
        // has parsed as a manifest once.
        const { contentId } = await storeDocument(prepared, 'application/json')
        return { preparedId: contentId!.value }
      } catch (error) {
        // An abort has to reach the caller as an exception. Without this line it would be answered
        // as a problem of the deck.
        signal.throwIfAborted()
        return { problem: error instanceof Error ? error.message : String(error) }
      }
    },

    describe(preparedId, artifactId, version) {
      const prepared = JSON.parse(Buffer.from(contents.load(contents.byId(preparedId))).toString()) as PreparedDeck
      const manifest = manifestOf(prepared, artifactId, version)
      // Parsed before it is stored, so a manifest that the parser refuses is not kept. The parser
      // also lists the contents that the manifest depends on.
      const { dependencies } = parseRuntimeOfficePresentationManifest(manifest)
      return {
        content: contents.store(JSON.stringify(manifest), NATIVE_MANIFEST_MEDIA_TYPE),
        dependencies: dependencies.map(({ content_id }) => contents.byId(content_id)),
      }
    },
  }
}

/** The .pptx itself, where a content only describes it. */
export function presentationFile(contents: ContentStore, content: ContentRef): ContentRef {
  if (content.mediaType !== NATIVE_MANIFEST_MEDIA_TYPE) return content
  const manifest: unknown = JSON.parse(Buffer.from(contents.load(content)).toString())
  return contents.byId(parseRuntimeOfficePresentationManifest(manifest).presentation.content_id)
}

/** A manifest that doesn't say yet of which version it is. */
interface PreparedDeck {
  /**
   * The other members have no types here: it is the manifest parser that checks them, at run time.
   */
  title: string
  [member: string]: unknown
}

/**
 * The artifact id for the trial parse in `prepare`. It doesn't get into the stored record, to
 * which `describe` adds the real one.
 */
const NOBODY = '00000000-0000-4000-8000-000000000001'

/**
 * The prepared members are spread last and would win over the identity, so a record must not hold
 * `version`, `artifact_id` or `artifact_version` itself. Version 3 becomes the string "3".
 */
function manifestOf(prepared: PreparedDeck, artifactId: string, version: number): object {
  const identity = { version: 'presentation-artifact/4', artifact_id: artifactId, artifact_version: String(version) }
  return { ...identity, ...prepared }
}

function assetOf(id: string, role: PresentationAsset['role'], content: ContentRef) {
  return { id, role, content: referenceTo(content) }
}

/** As pages read it. */
export function referenceTo(content: ContentRef): PresentationAsset['content'] {
  return {
    content_id: content.contentId!.value,
    byte_length: String(content.byteLength),
    media_type: content.mediaType,
    sha256: digestOf(content),
  }
}

/**
 * Two hex characters for each byte, so the 32 bytes of a SHA-256 give 64. A reference without a
 * digest makes this throw.
 */
function digestOf({ sha256 }: ContentRef): string {
  return Buffer.from(sha256!.value).toString('hex')
}

/** What is known of the .pptx: it could be read and drawn here, and nobody has tried anything else. */
function claimsAbout(subjectSha256: string): object[] {
  // Shared by the four claims that nothing here has tested; each adds its own reason.
  const unknown = { status: 'not_proven', basis: 'none', evidenceAssetIds: [] }
  return [
    { kind: 'structure', status: 'passed', basis: 'static-inspection', evidenceAssetIds: ['quality'] },
    { kind: 'layout', ...unknown, reason: 'The slides were not compared with those of an office program.' },
    { kind: 'native-editability', ...unknown, reason: 'The file was not changed and saved on trial.' },
    { kind: 'playback', ...unknown, reason: 'The presentation was not played on trial.' },
    { kind: 'target-application', ...unknown, reason: 'The file was not opened in an office program.' },
  ].map((claim) => ({ ...claim, subjectSha256, profileId: PROFILE }))
}
