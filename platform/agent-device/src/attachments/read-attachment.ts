import type { Readable, Writable } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { watchOverProcess } from '@quillstead/desktop-host-storage/helper-process'
import type { DocumentKind } from './document.ts'
import type { Picture } from './pictures.ts'

/** What the device asks of a process of its own: a line of JSON, and then the attachment. */
export type AttachmentRequest = { document: DocumentKind } | { picture: true } | { page: number }

/** A line of JSON again, and then what was read. */
export interface AttachmentReply {
  /** Why it can't be read, in a sentence for the user and the model. */
  error?: string
  extent?: string
  picture?: { mediaType: string; width: number; height: number }
}

const LIMITS = { ms: 30_000, bytes: 1024 * 1024 * 1024 }

/** Whoever has made the file may want to stop the device, so it is read apart from it, and not for long. */
export async function readAttachment(input: Readable, output: Writable): Promise<void> {
  watchOverProcess(LIMITS)
  const all = await buffer(input)
  const end = all.indexOf('\n')
  const request = JSON.parse(all.subarray(0, end).toString()) as AttachmentRequest
  const { reply, content = '' } = await read(request, new Uint8Array(all.subarray(end + 1))).catch((error: Error) => ({
    reply: { error: error.message },
    content: undefined,
  }))
  output.write(`${JSON.stringify(reply satisfies AttachmentReply)}\n`)
  output.end(content)
}

async function read(
  request: AttachmentRequest,
  bytes: Uint8Array,
): Promise<{ reply: AttachmentReply; content?: string | Uint8Array }> {
  if ('document' in request) {
    const { documentText } = await import('./document-text.ts')
    const { text, extent } = await documentText(bytes, request.document)
    return { reply: { extent }, content: text }
  }
  const { bytes: content, ...picture } = await readPicture(request, bytes)
  return { reply: { picture }, content }
}

async function readPicture(
  request: Exclude<AttachmentRequest, { document: DocumentKind }>,
  bytes: Uint8Array,
): Promise<Picture> {
  if ('page' in request) return (await import('./pdf-page.ts')).pdfPage(bytes, request.page)
  return (await import('./pictures.ts')).modelPicture(bytes)
}
