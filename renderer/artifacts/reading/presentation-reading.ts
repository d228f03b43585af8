/*
 * Turns the root of a presentation into a result to show. A .pptx with drawn slides goes through
 * readDrawnPresentation, which starts no read. Anything else goes through readPresentationRoot: a
 * root that isn't JSON comes back as a file, and JSON is tried as a native manifest, then as an
 * editable one, and last as a list of pictures. An editable manifest has to agree with its
 * specification and report before its file or pictures are fetched.
 */
import {
  type EditablePresentationManifest,
  isEditablePresentationManifest,
  parseRuntimeEditablePresentationManifest,
} from '@quillstead/artifact-contract/editable-presentation-manifest'
import { isJsonMediaType, PPTX_MEDIA_TYPE } from '@quillstead/artifact-contract/media-types'
import { isRuntimeOfficePresentationManifest } from '@quillstead/artifact-contract/native-presentation-manifest'
import type { PresentationPreview } from '@quillstead/types/file-reference'
import { isJsonObject } from '@quillstead/types/json-object'
import type { ContentRef } from '@quillstead/types/product-record'
import { trimmedText } from '@quillstead/types/untested-values'
import { ArtifactFailure } from '../model/artifact-failure.ts'
import type { ArtifactReadResult } from '../model/artifact-repository.ts'
import type { PresentationSlideRecord } from '../model/presentation-record.ts'
import type { PreviewArtifact } from '../model/preview-artifact.ts'
import type { ReadContent } from '../playback/verified-content.ts'
import { base64Of } from './base64.ts'
import { parseDocument, sizeOfContent } from './documents.ts'
import {
  nativePresentationReadResult,
  picturePath,
  pictureRecord,
  presentationFileName,
} from './native-presentation.ts'
import { pageTitle } from './page-title.ts'
import { checkSlideSpecAgainstManifest } from './slidespec-proof.ts'

/** A .pptx whose slides the runtime has drawn. */
export function readDrawnPresentation(
  artifact: PreviewArtifact,
  root: ContentRef,
  preview: PresentationPreview,
  read: ReadContent,
  lifetime?: AbortSignal,
): ArtifactReadResult {
  // Pictures drawn from other bytes would show another deck under this title, so the digest has to
  // be that of the root.
  if (preview.source_sha256 !== root.sha256 || root.media_type !== PPTX_MEDIA_TYPE) {
    throw new ArtifactFailure('previewMismatch')
  }
  return {
    ...fixed(artifact, artifact.title),
    size: sizeOfContent(root),
    mimeType: root.media_type,
    presentation: pictureRecord(artifact.path, preview.pages, { claims: [], lifetime }, read),
  }
}

/** A presentation by its root: a file, a manifest that names everything else, or a list of pictures. */
export async function readPresentationRoot(
  artifact: PreviewArtifact,
  root: ContentRef,
  rootBytes: Uint8Array<ArrayBuffer>,
  read: ReadContent,
  lifetime?: AbortSignal,
): Promise<ArtifactReadResult> {
  if (!isJsonMediaType(root.media_type)) return fileResult(artifact, artifact.title, root.media_type, rootBytes)
  const document = parseDocument(rootBytes, 'presentation')
  // The bytes are handed on, not the parsed document, because the native path decodes them again
  // together with the identity of the artifact.
  if (isRuntimeOfficePresentationManifest(document)) {
    return nativePresentationReadResult(artifact, rootBytes, read, false, lifetime)
  }
  if (isEditablePresentationManifest(document)) {
    return readEditablePresentation(artifact, parseRuntimeEditablePresentationManifest(document), read)
  }
  const slides = slidesOfPictureList(document, artifact.title)
  if (slides.length === 0) throw new ArtifactFailure('presentationEmpty')
  return {
    ...fixed(artifact, artifact.title),
    size: 0,
    mimeType: PPTX_MEDIA_TYPE,
    presentation: { path: artifact.path, editable: false, slides },
  }
}

async function readEditablePresentation(
  artifact: PreviewArtifact,
  manifest: EditablePresentationManifest,
  read: ReadContent,
): Promise<ArtifactReadResult> {
  // These two don't depend on each other and are read side by side. If either fails, the whole
  // read fails.
  const [document, report] = await Promise.all([read(manifest.document), read(manifest.quality)])
  const { slidespec, quality, pages } = checkSlideSpecAgainstManifest(
    manifest,
    parseDocument(document, 'slidespec'),
    parseDocument(report, 'quality'),
  )
  const { presentation, previews, title } = manifest
  const fileName = presentationFileName(title)
  // Only here is the file itself fetched. With previews its size is taken from the reference
  // instead.
  if (previews.length === 0) {
    return fileResult(artifact, fileName, presentation.media_type, await read(presentation))
  }

  // The results keep the order of the previews, which lets pictures[index] and pages[index] below
  // speak of the same slide.
  const pictures = await readInTurns(previews, async (preview) => base64Of(await read(preview)))
  return {
    ...fixed(artifact, fileName),
    size: sizeOfContent(presentation),
    mimeType: presentation.media_type,
    presentation: {
      path: artifact.path,
      editable: false,
      slidespec_path: `runtime-content/${manifest.document.content_id}.json`,
      slidespec,
      quality,
      slides: previews.map((preview, index) => ({
        index,
        page_id: pages[index]?.id ?? '',
        title: pages[index]?.title ?? '',
        image_path: picturePath(preview),
        image_url: `data:image/png;base64,${pictures[index]}`,
      })),
    },
  }
}

/** Presentations of old were pictures on the web. Elements without one are left out, and leave a gap in the numbers. */
function slidesOfPictureList(document: unknown, artifactTitle: string): PresentationSlideRecord[] {
  const { success_pages, title: ownTitle } = isJsonObject(document) ? document : {}
  const title = trimmedText(ownTitle) || artifactTitle
  return (Array.isArray(success_pages) ? success_pages : []).flatMap((page: unknown, index) => {
    const { image_url, page_number } = isJsonObject(page) ? page : {}
    const url = trimmedText(image_url)
    if (!url) return []
    // Only a positive whole number is taken: '7' gives 7, while 'x' (NaN), 2.5, 0 and a missing
    // number fall back to the place in the list, index + 1.
    const stated = typeof page_number === 'string' || typeof page_number === 'number' ? Number(page_number) : 0
    const number = Number.isSafeInteger(stated) && stated > 0 ? stated : index + 1
    return [{ index, page_id: `slide-${number}`, title: pageTitle(title, number), image_path: url, image_url: url }]
  })
}

function fileResult(
  artifact: PreviewArtifact,
  fileName: string,
  mimeType: string,
  bytes: Uint8Array,
): ArtifactReadResult {
  // The size counts the raw bytes, not the longer base64 text.
  return { ...fixed(artifact, fileName), size: bytes.length, mimeType, base64Content: base64Of(bytes) }
}

function fixed({ path }: PreviewArtifact, fileName: string) {
  return { path, fileName, isBinary: true, editable: false, openable: false }
}

/**
 * Bounds how many previews are in flight together. With fewer values than this, the spare readers
 * find nothing waiting and end at once.
 */
const MAX_READS_AT_ONCE = 4

/** After a failure nothing more is begun. */
async function readInTurns<Value, Result>(
  values: readonly Value[],
  read: (value: Value) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = []
  // Reversed so that pop, which takes from the end, hands out the first value first. Each entry
  // carries its index, so a result lands in its own place whichever read finishes first.
  const waiting = [...values.entries()].reverse()
  async function readNext(): Promise<void> {
    // Taking an entry is synchronous, so two readers can't get the same one. The test is on the
    // entry, a pair, so a falsy value doesn't end the loop early.
    for (let next = waiting.pop(); next; next = waiting.pop()) results[next[0]] = await read(next[1])
  }
  const readers = Array.from({ length: MAX_READS_AT_ONCE }, readNext)
  try {
    await Promise.all(readers)
  } finally {
    // Promise.all rejects at the first failure while other readers are still busy. Emptying the
    // list they share makes them stop after the read they are in.
    waiting.length = 0
  }
  return results
}
