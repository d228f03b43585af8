import { FileQueryFailureCode, type FileReadView, FileRepresentation } from '@quillstead/agent-protocol/file_query'
import { documentKindOf } from '../attachments/document.ts'
import type { ContentStore } from '../content/content-store.ts'
import { FileRefusal, type FoundFile, type OpenedFile } from './found-file.ts'
import type { KeptTexts } from './kept-texts.ts'
import { MIN_WINDOW_BYTES, readTextWindow } from './text-window.ts'

/** A part of what is in a file: of its text, or of what the text of a document says. A picture is one part. */
export type ReadView = (file: FoundFile, offset: number, limit: number, signal: AbortSignal) => Promise<FileView>

type FileView = Partial<Omit<FileReadView, '$typeName' | 'entry'>>

const DEFAULT_BYTES = 16 * 1024
const MAX_BYTES = 64 * 1024
/** Documents are read as a whole. */
const MAX_DOCUMENT = 64 * 1024 * 1024

export function createFileViews(texts: KeptTexts, contents: Pick<ContentStore, 'stream'>): ReadView {
  /** Nothing for a file that is no document. */
  async function documentText({ name }: FoundFile, { content, stream }: OpenedFile, signal: AbortSignal) {
    const kind = documentKindOf(name, content.mediaType)
    if (!kind || content.byteLength > MAX_DOCUMENT) return undefined
    const document = await texts.document(Buffer.concat(await Array.fromAsync(stream())), kind, signal)
    return 'error' in document ? undefined : Buffer.from(document.text)
  }

  /** Nobody wants to read how a presentation is kept. */
  function whatIsRead(file: OpenedFile): OpenedFile {
    const { content, described = content } = file
    return described === content ? file : { content: described, stream: () => contents.stream(described) }
  }

  return async (file, offset, limit, signal) => {
    const bytes = Math.min(limit || DEFAULT_BYTES, MAX_BYTES)
    if (bytes < MIN_WINDOW_BYTES) {
      throw new FileRefusal(FileQueryFailureCode.INVALID_QUERY, 'No character fits into so few bytes')
    }
    const opened = whatIsRead(await file.open())
    if (opened.content.mediaType.startsWith('image/')) return pictureView(opened, offset)
    const extracted = await documentText(file, opened, signal)
    const window = await readTextWindow(extracted ? [extracted] : opened.stream(), offset, bytes)
    if (!window) return unsupportedView(offset)
    return {
      text: window.text,
      representation: extracted ? FileRepresentation.EXTRACTED_TEXT : FileRepresentation.SOURCE_TEXT,
      extractionStatus: 'complete',
      nextOffset: window.hasMore ? BigInt(window.end) : undefined,
      resolvedStart: BigInt(window.start),
      resolvedEnd: BigInt(window.end),
    }
  }
}

function pictureView({ content }: OpenedFile, offset: number): FileView {
  const isWanted = offset === 0
  return {
    representation: FileRepresentation.VISUAL_CONTENT,
    extractionStatus: 'complete',
    resolvedStart: BigInt(offset),
    resolvedEnd: BigInt(isWanted ? 1 : offset),
    referencedContent: isWanted ? [content] : [],
  }
}

function unsupportedView(offset: number): FileView {
  return {
    representation: FileRepresentation.UNSUPPORTED,
    extractionStatus: 'unsupported',
    resolvedStart: BigInt(offset),
    resolvedEnd: BigInt(offset),
  }
}
