/*
 * Offers the file operations of a shared project by sending each as a query to its home. A call
 * first checks its target, then builds the request, reads the answer through the transfers,
 * decodes it and validates it against what was asked. Reading a content is the exception: its
 * bytes are returned as they come, and the expected length and digest are handed to the transfer
 * instead. All operations share one FileQueryTransfers, and so its limits.
 */
import { FileQueryFailureCode } from '@quillstead/agent-protocol/file_query'
import {
  AgentFileQueryError,
  decodeFileContentDescriptor,
  decodeFileEntry,
  decodeFilePage,
  decodeFileRead,
  fileInspectRequest,
  fileListRequest,
  fileReadRequest,
  validateFileContentDescriptor,
  validateFileContentRef,
  validateFileInspection,
  validateFilePage,
  validateFileRead,
} from '@quillstead/agent-runtime-product-client/page'
import type { FileQueryTarget } from '@quillstead/types/file-reference'
import type { ProductFilePort } from '@quillstead/types/product-file-port'
import { type FileTransferOptions, FileQueryTransfers } from './file-query-transfers.ts'

const EXACT_REFERENCE =
  'The shared Home requires an exact file reference; select the file from its authorized directory first.'

/** The files of a shared project, for whatever shows the files of this device too. */
export function createSharedFileQueries(workspaceId: string, options: FileTransferOptions): ProductFilePort {
  const transfers = new FileQueryTransfers(options)

  // A target that names no workspace is taken to mean this one; one that names another is denied
  // before anything is sent. The methods are async, so callers see either throw as a rejection.
  const ensureTarget = ({ workspace_id }: FileQueryTarget) => {
    options.ensureCurrent()
    if (workspace_id === undefined || workspace_id === workspaceId) return
    throw new AgentFileQueryError({ code: FileQueryFailureCode.DENIED, message: 'Project scope changed' })
  }

  return {
    async listFiles(target, query, { signal } = {}) {
      ensureTarget(target)
      const answer = await transfers.read({ case: 'list', value: fileListRequest(target, query) }, signal)
      return validateFilePage(decodeFilePage(answer), target, query)
    },

    async inspectFile(target, file, { signal, refreshReference = false } = {}) {
      ensureTarget(target)
      // Decided by whether the key is there, not by its value, and before the home is asked.
      if (!('revision' in file)) {
        throw new AgentFileQueryError({ code: FileQueryFailureCode.UNSUPPORTED, message: EXACT_REFERENCE })
      }
      // The flag goes to the home and to the validation below, which must judge the answer by the
      // same choice.
      const value = { ...fileInspectRequest(target, file), refreshReference }
      const answer = await transfers.read({ case: 'inspect', value }, signal)
      return validateFileInspection(decodeFileEntry(answer), target, file, refreshReference)
    },

    async readFile(target, query, { signal } = {}) {
      ensureTarget(target)
      const answer = await transfers.read({ case: 'read', value: fileReadRequest(target, query) }, signal)
      return validateFileRead(decodeFileRead(answer), target, query)
    },

    async openFile(target, file, { signal, includePreview = false } = {}) {
      ensureTarget(target)
      const value = { ...fileInspectRequest(target, file), includePreview }
      const answer = await transfers.read({ case: 'open', value }, signal)
      return validateFileContentDescriptor(decodeFileContentDescriptor(answer), target, file)
    },

    async readContent(target, file, content, { signal } = {}) {
      ensureTarget(target)
      const byteLength = validateFileContentRef(content)
      // Two hex digits make one byte: '0aff' splits into '0a' and 'ff' and gives 10 and 255. A
      // digest of 64 digits gives the 32 bytes that the transfer insists on.
      const sha256 = Uint8Array.from(content.sha256.match(/../g)!, (digits) => parseInt(digits, 16))
      const contentRef = {
        contentId: { value: content.content_id },
        mediaType: content.media_type,
        byteLength: BigInt(byteLength),
        sha256: { value: sha256 },
      }
      const value = { ...fileInspectRequest(target, file), contentRef }
      // Passing what is expected raises the limit from 2 MiB to 264 MiB, and lets a different
      // length or digest be refused before the first piece is fetched.
      return transfers.read({ case: 'content', value }, signal, { byteLength, sha256 })
    },
  }
}
