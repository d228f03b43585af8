/*
 * Asks the service about files by posts and passes the answers that carry data through validators,
 * which get the target and the file or query that was asked for. Contents take another way: an
 * authenticated fetch whose body is streamed into a buffer of the expected size and then hashed.
 * The function for that is exported, so it can be used without a port.
 */
import {
  captureFilePreparation,
  FileQueryProtocolError,
  validateFileContentDescriptor,
  validateFileContentRef,
  validateFileInspection,
  validateFilePage,
  validateFileRead,
  validateFileReference,
} from '@quillstead/agent-runtime-product-client/page'
import { sha256Hex } from '@quillstead/types/digests'
import type { FileEntry, FileQueryTarget, FileReference } from '@quillstead/types/file-reference'
import type { ProductFilePort } from '@quillstead/types/product-file-port'
import type { ContentRef } from '@quillstead/types/product-record'
import { fileQueryEndpointPath, type FileQueryAction } from '../../shell/bridge/file-reference.ts'
import { throwIfReadAborted } from '../../shell/support/abortable-read.ts'
import type { ProductCommands } from './command-transport.ts'

/** Sends a request to a path below the API's root on behalf of the user, or to another address. */
export type ServiceFetch = (address: string, init: RequestInit) => Promise<Response>

export interface HttpFilePort extends ProductFilePort {
  /** Has what is left of an archived conversation's files made available. */
  prepareArchive(conversationId: string, options?: ReadOptions): Promise<void>
  /** The same for one upload of a time before there were contents. */
  prepareFile(target: FileQueryTarget, file: FileReference, options?: ReadOptions): Promise<FileEntry>
}

interface ReadOptions {
  signal?: AbortSignal
}

/** Files of conversations and workspaces, over the product's API. */
export function createProductFilePort(
  { post }: Pick<ProductCommands, 'post'>,
  authenticatedFetch?: ServiceFetch,
): HttpFilePort {
  const ask = (target: FileQueryTarget, action: FileQueryAction, body: object, { signal }: ReadOptions = {}) =>
    post<unknown>(fileQueryEndpointPath(target, action), body, { signal })

  return {
    async prepareArchive(conversation_id, options) {
      // Awaited only so that a failure reaches the caller; the reply itself is dropped.
      await ask({ conversation_id }, 'prepare-archive', {}, options)
    },
    async prepareFile(target, file, options) {
      // Refused before a request is made.
      if (file.source.kind !== 'legacy_attachment') {
        throw new Error('Only original archived uploads need preparation')
      }
      const reply = await ask(target, 'prepare', { file_ref: file }, options)
      const prepared = captureFilePreparation(reply, target)
      // The reply may carry another revision than the one asked for, which must not fail the
      // inspection. Only this copy gets the asked revision: for "r1" asked and "r2" answered, the
      // check sees "r1" and the caller receives the reply with "r2".
      const sameVersion = { ...prepared, file_ref: { ...prepared.file_ref, revision: file.revision } }
      validateFileInspection(sameVersion, target, file)
      return reply as FileEntry
    },
    async openFile(target, file, { signal, includePreview } = {}) {
      const body = { file_ref: file, ...(includePreview && { include_preview: true }) }
      return validateFileContentDescriptor(await ask(target, 'open', body, { signal }), target, file)
    },
    readContent: (target, file, content, { signal } = {}) =>
      readProductFileContent(authenticatedFetch, target, file, content, signal),
    async listFiles(target, query, options) {
      return validateFilePage(await ask(target, 'list', query, options), target, query)
    },
    async inspectFile(target, file, { signal, refreshReference = false } = {}) {
      // The presence of the key decides, not its value: a full reference is sent as such, anything
      // without a revision as a mere identity.
      const named = 'revision' in file ? { file_ref: file } : { file_identity: file }
      const body = { ...named, ...(refreshReference && { refresh_reference: true }) }
      return validateFileInspection(await ask(target, 'inspect', body, { signal }), target, file, refreshReference)
    },
    async readFile(target, query, options) {
      return validateFileRead(await ask(target, 'read', query, options), target, query)
    },
  }
}

/** Refuses a content that isn't what the reference says, as soon as that shows. */
export async function readProductFileContent(
  authenticatedFetch: ServiceFetch | undefined,
  target: FileQueryTarget,
  file: FileReference,
  content: ContentRef,
  signal?: AbortSignal,
): Promise<Uint8Array> {
  // Both validations precede the request, so a bad reference costs no round trip and no buffer.
  validateFileReference(file, target)
  const bytes = new Uint8Array(validateFileContentRef(content))
  if (!authenticatedFetch) throw new Error('Authenticated Product file transport is not installed')
  const response = await authenticatedFetch(fileQueryEndpointPath(target, 'content'), {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Accept: 'application/octet-stream' },
    body: JSON.stringify({ file_ref: file, content_ref: content }),
    cache: 'no-store',
    signal,
  })
  const { ok, status, headers, body } = response
  if (!ok) {
    // Statuses without a code of their own share one: 403 gives "file_query_denied", 500 gives
    // "file_query_unavailable".
    const code = REFUSALS[status] ?? 'file_query_unavailable'
    throw Object.assign(new Error(`File content request failed (${status})`), { status, code })
  }
  const announced = headers.get('Content-Length')
  // Both lengths are compared as text. A missing header is no reason to refuse, because readInto
  // counts the bytes anyway. The unread body is cancelled so that the download doesn't go on.
  if (!body || (announced !== null && announced !== content.byte_length)) {
    await body?.cancel()
    throw new FileQueryProtocolError()
  }
  await readInto(bytes, body, signal)
  if ((await sha256Hex(bytes)) !== content.sha256) throw new FileQueryProtocolError()
  // The signal may have been aborted while the digest was computed.
  throwIfReadAborted(signal)
  return bytes
}

const REFUSALS: Readonly<Record<number, string>> = { 403: 'file_query_denied', 409: 'file_query_changed' }

/**
 * Fills the buffer exactly or throws. For 5 bytes, pieces of 3 and 2 pass; 3 and 3 fail before the
 * second is written; 3 alone fails after the loop.
 */
async function readInto(bytes: Uint8Array, body: ReadableStream<Uint8Array>, signal?: AbortSignal): Promise<void> {
  const reader = body.getReader()
  let length = 0
  try {
    for (;;) {
      throwIfReadAborted(signal)
      const { value, done } = await reader.read()
      if (done) break
      if (length + value.length > bytes.length) throw new FileQueryProtocolError()
      bytes.set(value, length)
      length += value.length
    }
    if (length !== bytes.length) throw new FileQueryProtocolError()
  } finally {
    // Cancelling ends the download after a failure and does nothing once the stream is closed. Its
    // own error is swallowed, so that it can't replace the one being thrown. It must precede the
    // release, after which the reader can't cancel any more.
    await reader.cancel().catch(() => {})
    reader.releaseLock()
  }
}
