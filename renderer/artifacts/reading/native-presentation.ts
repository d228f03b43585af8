/*
 * Builds the result for a presentation whose pages each refer to a picture. The manifest is
 * decoded first, against the identity of the artifact, and then leads to the quality report; the
 * two together become the record. Pictures aren't read on the way: the record keeps the reader and
 * fetches one page for each call of readPage. pictureRecord needs only pages and a reader, so it
 * also serves presentations without such a manifest.
 */
import {
  decodeRuntimeOfficePresentationManifest,
  type PresentationArtifactManifest,
} from '@quillstead/artifact-contract/native-presentation-manifest'
import { type SlideLeftOut, slideLeftOut } from '@quillstead/types/file-reference'
import { isJsonObject } from '@quillstead/types/json-object'
import type { ContentRef } from '@quillstead/types/product-record'
import { ArtifactFailure } from '../model/artifact-failure.ts'
import type { ArtifactReadResult } from '../model/artifact-repository.ts'
import type { PresentationPageSource, PresentationRecord } from '../model/presentation-record.ts'
import type { PreviewArtifact } from '../model/preview-artifact.ts'
import { createPlaybackSource } from '../playback/playback-source.ts'
import { type ReadContent, readVerifiedContent } from '../playback/verified-content.ts'
import { parseDocument, sizeOfContent } from './documents.ts'

/** A presentation that our own engine has made. Its pictures are read when somebody looks at them. */
export async function nativePresentationReadResult(
  artifact: PreviewArtifact,
  rootBytes: Uint8Array<ArrayBuffer>,
  read: ReadContent,
  openable: boolean,
  lifetime?: AbortSignal,
): Promise<ArtifactReadResult> {
  // This has to come first, since the manifest names the quality content. If it is refused,
  // nothing further is read.
  const manifest = await decodeArtifactOfficeManifest(artifact, rootBytes)
  const report = parseDocument(await read(manifest.quality), 'quality')
  return {
    path: artifact.path,
    fileName: presentationFileName(manifest.title),
    size: sizeOfContent(manifest.presentation),
    mimeType: manifest.presentation.media_type,
    isBinary: true,
    editable: false,
    openable,
    presentation: nativePresentationRecord(manifest, report, artifact.path, read, lifetime),
  }
}

/** Reads the manifest, which has to belong to the very version that the artifact shows. */
export async function decodeArtifactOfficeManifest(
  artifact: PreviewArtifact,
  rootBytes: Uint8Array<ArrayBuffer>,
): Promise<PresentationArtifactManifest> {
  const { id, runtimeContentRef, runtimeDependencyRefs, runtimeVersion } = artifact
  // Without these three there is nothing to hold the manifest against. An empty list of
  // dependencies passes, because an empty array is truthy; a missing list doesn't.
  if (!runtimeContentRef || !runtimeDependencyRefs || !runtimeVersion) throw new ArtifactFailure('presentationUnbound')
  // The decoder gets the expected identity beside the bytes, so a well-formed manifest of another
  // version is refused too.
  return decodeRuntimeOfficePresentationManifest(rootBytes, {
    artifact_id: id,
    version: runtimeVersion,
    content_ref: runtimeContentRef,
    content_hash: runtimeContentRef.sha256,
    dependency_refs: [...runtimeDependencyRefs],
  })
}

export function nativePresentationRecord(
  manifest: PresentationArtifactManifest,
  report: unknown,
  path: string,
  read: ReadContent,
  lifetime?: AbortSignal,
): PresentationRecord {
  const playback = createPlaybackSource(manifest, read, lifetime)
  // Entries belong to pages by position: the first entry speaks of the first page. A report
  // without the list gives [], and slideLeftOut then gets undefined for each page.
  const lacking = isJsonObject(report) && Array.isArray(report.pages_left_out) ? report.pages_left_out : []
  const pages = manifest.pages.map((page, index) => ({ ...page, left_out: slideLeftOut(lacking[index]) }))
  return pictureRecord(path, pages, { claims: manifest.claims, lifetime, playback }, read)
}

/** A presentation of which each page has a picture among the contents. */
export function pictureRecord(
  path: string,
  pages: readonly { id: string; image: ContentRef; left_out: readonly SlideLeftOut[] }[],
  source: Pick<PresentationPageSource, 'claims' | 'lifetime' | 'playback'>,
  read: ReadContent,
): PresentationRecord {
  return {
    path,
    editable: false,
    office: {
      mode: 'editor',
      ...source,
      // It uses pages and read from the enclosing call and not "this", so a caller may take it off
      // the record and call it alone.
      async readPage(index, signal) {
        // With three pages, 0 to 2 find one. 1.5 fails the integer test, while -1 and 3 pass it
        // and find nothing; all of them end as pageIndex, as a rejected promise because the method
        // is async.
        const page = Number.isInteger(index) ? pages[index] : undefined
        if (!page) throw new ArtifactFailure('pageIndex')
        return readVerifiedContent(page.image, read, signal)
      },
    },
    slides: pages.map(({ id, image, left_out }, index) => ({
      index,
      page_id: id,
      title: String(index + 1),
      image_path: picturePath(image),
      image_url: '',
      left_out,
    })),
  }
}

export function picturePath({ content_id }: ContentRef): string {
  // The path follows from the content alone, so two pages that share a picture share its path.
  return `runtime-content/${content_id}.png`
}

export function presentationFileName(title: string): string {
  // An ending in any case is kept: 'Plans' becomes 'Plans.pptx', while 'Plans.PPTX' stays as it
  // is.
  return /\.pptx$/i.test(title) ? title : `${title}.pptx`
}
