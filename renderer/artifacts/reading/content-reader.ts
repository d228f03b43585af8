/*
 * Reads the content of an artifact, for the preview or for a download. Both ways begin with the
 * root reference of the artifact and bind the given read function to that artifact, so that
 * further contents are fetched on its behalf. The kind and the media type of the root then decide:
 * a JSON root of a note, a picture, a film or a presentation is a document to follow, while other
 * roots are mostly the content itself. The results are plain objects, and no state is kept between
 * calls. What can't be read ends in an ArtifactFailure whose code says why.
 */
import { isJsonMediaType, isTextualMediaType, normalizeMediaType } from '@quillstead/artifact-contract/media-types'
import { isRuntimeOfficePresentationManifest } from '@quillstead/artifact-contract/native-presentation-manifest'
import { parseRuntimeEditablePresentationManifest } from '@quillstead/artifact-contract/editable-presentation-manifest'
import { readChunkedNoteDocument } from '@quillstead/artifact-contract/note-document'
import { decodeFile } from '@quillstead/types/decode-file'
import type { PresentationPreview } from '@quillstead/types/file-reference'
import type { ContentRef } from '@quillstead/types/product-record'
import { utf8Length } from '@quillstead/types/utf8'
import { ArtifactFailure } from '../model/artifact-failure.ts'
import type { ArtifactReadResult } from '../model/artifact-repository.ts'
import type { PreviewArtifact } from '../model/preview-artifact.ts'
import { type ReadContent, readVerifiedContent } from '../playback/verified-content.ts'
import { base64Of } from './base64.ts'
import { decodeText, parseDocument } from './documents.ts'
import { type MediaContent, type MediaKind, readMediaArtifactContent } from './media-document.ts'
import { decodeArtifactOfficeManifest } from './native-presentation.ts'
import { readDrawnPresentation, readPresentationRoot } from './presentation-reading.ts'

/** Puts together what an artifact of the agent holds: its content is often a document that names further ones. */
export interface ArtifactContentReader {
  /**
   * Given a drawn presentation, the root is not fetched up front; the reading of drawn
   * presentations gets its reference instead.
   */
  read(artifact: PreviewArtifact, drawn?: PresentationPreview | null): Promise<ArtifactReadResult>
  /**
   * For callers who hold the bytes of the root already, which saves fetching them again.
   */
  readNote(artifact: PreviewArtifact, root: ContentRef, rootBytes: Uint8Array): Promise<ArtifactReadResult>
  download(artifact: PreviewArtifact): Promise<ArtifactDownload>
}

/** The file itself, or where it lies on the web. */
export type ArtifactDownload = { title: string; mimeType: string } & (
  | { bytes: Uint8Array<ArrayBuffer>; sourceUrl?: undefined }
  | { sourceUrl: string; bytes?: undefined }
)

/** The bytes belong to the reader, who may change them. */
export type ReadArtifactContent = (
  artifact: PreviewArtifact,
  reference: ContentRef,
  signal?: AbortSignal,
) => Promise<Uint8Array<ArrayBuffer>>

/** The lifetime bounds what is read later: the pictures of slides. */
export function createRuntimeArtifactContentReader(
  readContent: ReadArtifactContent,
  lifetime?: AbortSignal,
): ArtifactContentReader {
  return {
    async read(artifact, drawn) {
      const root = artifact.runtimeContentRef
      // Refused before anything is fetched.
      if (!root) throw new ArtifactFailure('noContent')
      const read: ReadContent = (reference, signal) => readContent(artifact, reference, signal)
      // Has to come before the root is read and the kind is looked at, as a drawn preview takes
      // the place of both.
      if (drawn) return readDrawnPresentation(artifact, root, drawn, read, lifetime)

      const bytes = await read(root)
      switch (artifact.semanticKind) {
        case 'presentation':
          return readPresentationRoot(artifact, root, bytes, read, lifetime)
        case 'note':
          return readNote(artifact, root, bytes, read)
        case 'image':
        case 'video':
          return readMedia(artifact, artifact.semanticKind, root, bytes, read)
        default:
          // The digest is that of the stored bytes, not of the text shown. "café" with a line feed
          // takes five bytes in Latin 1 but six in UTF-8, so the digest of the text encoded anew
          // would differ.
          return {
            path: artifact.path,
            fileName: artifact.title,
            ...artifactContentFromBytes(bytes, root.media_type),
            contentSha256: root.sha256,
            editable: isTextualMediaType(root.media_type),
            openable: false,
          }
      }
    },
    readNote: (artifact, root, bytes) =>
      readNote(artifact, root, bytes, (reference, signal) => readContent(artifact, reference, signal)),
    async download(artifact) {
      const root = artifact.runtimeContentRef
      // The same condition as in read, but with its own code.
      if (!root) throw new ArtifactFailure('noFileContent')
      const read: ReadContent = (reference, signal) => readContent(artifact, reference, signal)
      return downloadOf(artifact, root, await read(root), read)
    },
  }
}

/** What a file holds, as the preview takes it. */
export function artifactContentFromBytes(
  bytes: Uint8Array,
  mediaType: string,
): Pick<ArtifactReadResult, 'mimeType' | 'size' | 'isBinary' | 'textContent' | 'base64Content' | 'previewUrl'> {
  // Drops parameters: 'text/csv; charset=utf-8' becomes 'text/csv', and the comparisons below rely
  // on that.
  const mimeType = normalizeMediaType(mediaType)
  const size = bytes.length
  if (isTextualMediaType(mimeType)) {
    const textContent = decodeFile(bytes)
    const text = { mimeType, size, isBinary: false, textContent }
    // An SVG is both: its text can be shown as source, and its address as a picture. The text is
    // percent-encoded, since a bare # would end the data of the address.
    if (mimeType !== 'image/svg+xml') return text
    return { ...text, previewUrl: `data:image/svg+xml;charset=utf-8,${encodeURIComponent(textContent)}` }
  }
  const base64Content = base64Of(bytes)
  // Built for all binary content, but handed out just for images, video and audio. The byte of "x"
  // as image/png gives data:image/png;base64,eA==
  const previewUrl = `data:${mimeType};base64,${base64Content}`
  return {
    mimeType,
    size,
    isBinary: true,
    base64Content,
    ...(/^(image|video|audio)\//.test(mimeType) && { previewUrl }),
  }
}

async function readNote(
  artifact: PreviewArtifact,
  root: ContentRef,
  rootBytes: Uint8Array,
  read: ReadContent,
): Promise<ArtifactReadResult> {
  const { title, content } = await readNoteText(artifact, root, rootBytes, read)
  // The size is that of the text put together, not of the document that lists its blocks. Notes
  // can't be edited here, for the text may come from several contents.
  return {
    path: artifact.path,
    fileName: title,
    size: utf8Length(content),
    mimeType: 'text/markdown',
    isBinary: false,
    textContent: content,
    editable: false,
    openable: false,
  }
}

/**
 * Shared by preview and download, so both give the same text. A JSON root is a note document with
 * its own title; another text is the note itself and takes the title of the artifact.
 */
async function readNoteText(
  artifact: PreviewArtifact,
  root: ContentRef,
  rootBytes: Uint8Array,
  read: ReadContent,
): Promise<{ title: string; content: string }> {
  if (isJsonMediaType(root.media_type)) {
    const document = parseDocument(rootBytes, 'note')
    // The references of the artifact are handed over to be compared with the blocks of the
    // document. A missing list counts as empty, which is what a note with its text inline needs.
    const note = await readChunkedNoteDocument(document, artifact.runtimeDependencyRefs ?? [], read)
    if (!note) throw new ArtifactFailure('noteMalformed')
    return note
  }
  if (!isTextualMediaType(root.media_type)) throw new ArtifactFailure('noteNotReadable')
  // Stricter than for plain files, where decodeFile finds an older encoding: here bytes that are
  // no UTF-8 fail with noteNotText.
  try {
    return { title: artifact.title, content: decodeText(rootBytes) }
  } catch (cause) {
    throw new ArtifactFailure('noteNotText', { cause })
  }
}

async function readMedia(
  { path, title }: PreviewArtifact,
  kind: MediaKind,
  root: ContentRef,
  rootBytes: Uint8Array<ArrayBuffer>,
  read: ReadContent,
): Promise<ArtifactReadResult> {
  // A JSON root names the picture or film; another root is the picture or film itself.
  const media: MediaContent = isJsonMediaType(root.media_type)
    ? await readMediaArtifactContent(parseDocument(rootBytes, kind), kind, read)
    : { bytes: rootBytes, mediaType: root.media_type }
  // A previewUrl tells the two forms apart. With it, the media lies on the web and already has the
  // fields of the result; without it, there are bytes that still have to be turned into them.
  const content = media.previewUrl === undefined ? artifactContentFromBytes(media.bytes, media.mediaType) : media
  return { path, fileName: title, ...content, editable: false, openable: false }
}

async function downloadOf(
  artifact: PreviewArtifact,
  root: ContentRef,
  rootBytes: Uint8Array<ArrayBuffer>,
  read: ReadContent,
): Promise<ArtifactDownload> {
  const { semanticKind, title } = artifact
  if (semanticKind === 'note') {
    const note = await readNoteText(artifact, root, rootBytes, read)
    // The download is Markdown text, even when the root is a JSON document.
    return { title: note.title, mimeType: 'text/markdown', bytes: new TextEncoder().encode(note.content) }
  }
  // A presentation whose root is no JSON is the file itself and falls through to the last return.
  if (semanticKind === 'presentation' && isJsonMediaType(root.media_type)) {
    const document = parseDocument(rootBytes, 'presentationFile')
    // Two kinds of manifest name a .pptx. The parsed document is enough to tell them apart, but
    // the native one is decoded from the raw bytes together with its artifact.
    const isNative = isRuntimeOfficePresentationManifest(document)
    const manifest = isNative
      ? await decodeArtifactOfficeManifest(artifact, rootBytes)
      : parseRuntimeEditablePresentationManifest(document)
    const { presentation } = manifest
    const bytes = await (isNative ? readVerifiedContent(presentation, read) : read(presentation))
    // Title and type come from the manifest and its reference, not from the artifact, whose root
    // is just JSON.
    return { title: manifest.title, mimeType: presentation.media_type, bytes }
  }
  if ((semanticKind === 'image' || semanticKind === 'video') && isJsonMediaType(root.media_type)) {
    const media = await readMediaArtifactContent(parseDocument(rootBytes, 'media'), semanticKind, read)
    // Media on the web is not fetched: the caller gets the address in place of bytes.
    return media.previewUrl === undefined
      ? { title, mimeType: media.mediaType, bytes: media.bytes }
      : { title, mimeType: media.mimeType, sourceUrl: media.previewUrl }
  }
  // Reached by plain files, and by pictures, films and presentations whose root is the file
  // itself.
  return { title, mimeType: root.media_type, bytes: rootBytes }
}
