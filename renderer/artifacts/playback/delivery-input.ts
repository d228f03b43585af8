/*
 * Packs a presentation into one buffer and a request that tells the engine where each piece lies.
 * The declared sizes are added up and checked first, then the bundle is read and parsed, then the
 * assets are read one after another into the buffer. A failure or abort on the way rejects the
 * whole call, so nobody gets a half-filled input.
 */
import {
  parseOfficeJson,
  type PresentationArtifactManifest,
} from '@quillstead/artifact-contract/native-presentation-manifest'
import type { DeliveryRequest } from '@quillstead/quilloffice/playback-client/delivery-inputs'
import { ArtifactFailure } from '../model/artifact-failure.ts'
import { type ReadContent, readVerifiedContent } from './verified-content.ts'

/** A whole presentation, as the engine takes it. */
export interface DeliveryPlaybackInput {
  /** All of its pieces, one behind the other. */
  contents: Uint8Array<ArrayBuffer>
  request: DeliveryRequest
}

const MAX_BYTES = 128 * 1024 * 1024

export async function packDeliveryPlaybackInput(
  { assets, bundle, kernel }: PresentationArtifactManifest,
  read: ReadContent,
  width: number,
  signal: AbortSignal,
): Promise<DeliveryPlaybackInput> {
  signal.throwIfAborted()
  // Summed as BigInt, so that huge declared sizes stay exact, and checked before anything is read
  // or reserved. Exactly 134217728 bytes still pass.
  const byteLength = assets.reduce((sum, { content }) => sum + BigInt(content.byte_length), 0n)
  if (byteLength > MAX_BYTES) throw new ArtifactFailure('playbackInputLimit')
  const text = new TextDecoder('utf-8', { fatal: true }).decode(await readVerifiedContent(bundle, read, signal))
  const parsedBundle = parseOfficeJson(text) as DeliveryRequest['delivery']['bundle']

  const contents = new Uint8Array(Number(byteLength))
  const places: { assetId: string; byteOffset: string; byteLength: string }[] = []
  let offset = 0
  for (const { id, content } of assets) {
    const bytes = await readVerifiedContent(content, read, signal)
    // Assets of 5 and 3 bytes get the offsets "0" and "5".
    places.push({ assetId: id, byteOffset: String(offset), byteLength: String(bytes.length) })
    contents.set(bytes, offset)
    offset += bytes.length
  }
  // The last read may have ended just before an abort.
  signal.throwIfAborted()

  const { documentId, revision, semanticDigest, settingsSha256, rendererProfile, rendererSha256 } = kernel
  const renderer = { profile: rendererProfile, implementationSha256: rendererSha256 }
  const expected = { documentId, revision, semanticDigest, settingsDigest: settingsSha256, renderer }
  return { contents, request: { width, delivery: { bundle: parsedBundle, contents: places, expected } } }
}
