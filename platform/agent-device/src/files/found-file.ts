import type { MessageInitShape } from '@bufbuild/protobuf'
import type { ContentRef } from '@quillstead/agent-protocol/common'
import { FileQueryFailureCode, type FileQuerySourceSchema } from '@quillstead/agent-protocol/file_query'
import { DeviceFailure } from '../failure.ts'

/** A file or a folder, wherever it comes from, in the version that is there now. */
export interface FoundFile {
  source: FileSource
  revision: string
  name: string
  isDirectory?: boolean
  mediaType?: string
  byteLength?: number
  /** The workspace whose folder it lies in. */
  workspaceId?: string
  modifiedAt: number
  /** When it came into the conversation. */
  associatedAt?: number
  /** Such as "note". */
  semanticKind?: string
  /** Of a web page, where pages are shown with what lies beside them. */
  site?: FileSite
  /** For the one who wants to see what is in it. */
  open(): Promise<OpenedFile>
}

/** All files with which a web page is shown, and the page itself. */
export interface FileSite {
  revision: string
  /** The page's own path. */
  entrypoint: string
  /** From the paths at which the page finds them to their paths in the workspace. */
  files: ReadonlyMap<string, string>
  /** By its path in the workspace, as it was when the page was found. */
  find(filePath: string): Promise<FoundFile>
}

export interface OpenedFile {
  content: ContentRef
  stream(): AsyncIterable<Uint8Array>
  /** The version that it is of. */
  artifact?: { id: string; version: number }
  /** Further contents that the content names. */
  dependencies?: readonly ContentRef[]
  /** Where the content only describes a file: that file. */
  described?: ContentRef
  /** By which the user can change it. */
  ownFileId?: string
}

export type FileSource = NonNullable<MessageInitShape<typeof FileQuerySourceSchema>['identity']>

/** Ends a query for files. Pages give a file up for good, or try again, as the reason says. */
export class FileRefusal extends DeviceFailure {
  readonly reason: FileQueryFailureCode

  constructor(reason: Exclude<FileQueryFailureCode, FileQueryFailureCode.UNSPECIFIED>, message: string) {
    const mayPass = reason === FileQueryFailureCode.UNAVAILABLE || reason === FileQueryFailureCode.INCOMPLETE
    super(`file_query_${FileQueryFailureCode[reason].toLowerCase()}`, message, { retryable: mayPass })
    this.reason = reason
  }
}

export function notFound(): FileRefusal {
  return new FileRefusal(FileQueryFailureCode.NOT_FOUND, 'This file is not there any more')
}
