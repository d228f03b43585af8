import type {
  FileContentDescriptor,
  FileEntry,
  FileIdentity,
  FileListQuery,
  FilePage,
  FileQueryTarget,
  FileReadQuery,
  FileReadView,
  FileReference,
} from './file-reference.ts'
import type { ContentRef } from './product-record.ts'

/**
 * The road from a page to the files of the agent runtime. A failure carries a `code` such as "file_query_changed" or
 * the `status` of the transport; an aborted call rejects with the signal's reason.
 */
export interface ProductFilePort {
  listFiles(target: FileQueryTarget, query: FileListQuery, options?: ReadOptions): Promise<FilePage>
  /** With `refreshReference` the entry refers to the current version, else to the one that was asked for. */
  inspectFile(
    target: FileQueryTarget,
    file: FileReference | FileIdentity,
    options?: ReadOptions & { refreshReference?: boolean },
  ): Promise<FileEntry>
  readFile(target: FileQueryTarget, query: FileReadQuery, options?: ReadOptions): Promise<FileReadView>
  openFile(
    target: FileQueryTarget,
    file: FileReference,
    options?: ReadOptions & { includePreview?: boolean },
  ): Promise<FileContentDescriptor>
  readContent(
    target: FileQueryTarget,
    file: FileReference,
    content: ContentRef,
    options?: ReadOptions,
  ): Promise<Uint8Array>
}

interface ReadOptions {
  signal?: AbortSignal
}
