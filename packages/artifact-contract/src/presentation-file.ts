/*
 * Parses a manifest to learn which of two decoders it belongs to, then reduces either result to
 * the .pptx reference and the title.
 */
import type { ContentRef } from '@quillstead/types/product-record'
import { parseRuntimeEditablePresentationManifest } from './editable-presentation-manifest.ts'
import {
  decodeRuntimeOfficePresentationManifest,
  isRuntimeOfficePresentationManifest,
  type ManifestVersionRecord,
} from './native-presentation-manifest.ts'

/** The .pptx that a presentation's manifest names, and the title by which the user knows it. */
export async function decodeRuntimePresentationFile(
  bytes: Uint8Array<ArrayBuffer>,
  version: ManifestVersionRecord,
): Promise<{ reference: ContentRef; title: string }> {
  // With `fatal`, bytes that aren't UTF-8 throw here instead of reaching JSON.parse as replacement
  // characters.
  const manifest: unknown = JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes))
  if (isRuntimeOfficePresentationManifest(manifest)) {
    const { presentation, title } = await decodeRuntimeOfficePresentationManifest(bytes, version)
    return { reference: presentation, title }
  }
  const { htmlDelivery, presentation, title } = parseRuntimeEditablePresentationManifest(manifest)
  // A manifest without `htmlDelivery` passes. One that has it must match in both id and version: a
  // delivery for version 2 is refused when version 3 is asked for.
  const isOwn =
    !htmlDelivery ||
    (htmlDelivery.artifactId === version.artifact_id && htmlDelivery.artifactVersion === version.version)
  if (!isOwn) throw new Error('Presentation belongs to another Artifact version')
  return { reference: presentation, title }
}
