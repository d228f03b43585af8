/** Files that the agent runtime lists, reads and opens. Members that have no value are null here, unless marked. */
import type { ContentRef } from './product-record.ts'

/** Whose files are meant: those of a conversation, or of a workspace by its runtime scope id. */
export type FileQueryTarget =
  | { conversation_id: string; workspace_id?: undefined }
  | { workspace_id: string; conversation_id?: undefined }

export type FileScope = 'conversation' | 'project' | 'work'

/** Where a file comes from. */
export type FileSource =
  | { kind: 'attachment'; message_id: string; content_id: string }
  | { kind: 'legacy_attachment'; message_id: string; attachment_id: string }
  | { kind: 'artifact'; artifact_id: string }
  | { kind: 'resource'; node_id: string }
  | { kind: 'native'; path: string }
  | { kind: 'native_document'; grant_id: string; document_id: string }
  | { kind: 'hosted'; project_id: string; path: string }
  | {
      kind: 'hosted_creation'
      project_id: string
      run_id: string
      attempt_id: string
      capture_id: string
      path: string
    }
  | { kind: 'native_creation'; invocation_id: string; path: string }

export type FileSourceKind = FileSource['kind']

/** Names a file in every version of it. */
export interface FileIdentity {
  scope: FileScope
  source: FileSource
}

/** Names one version of a file, seen from one target. */
export type FileReference = FileQueryTarget &
  FileIdentity & {
    schema: 'quillstead.file-reference.v1'
    revision: string
  }

export type FileAvailability = 'available' | 'draft' | 'archived' | 'failed' | 'unavailable'

/** A file or a folder. */
export interface FileEntry {
  file_ref: FileReference
  name: string
  is_directory: boolean
  media_type: string | null
  byte_length: number | null
  /** The runtime scope id of the workspace that holds the file on this computer. */
  native_workspace_id: string | null
  modified_at_ms: number
  associated_at_ms: number | null
  semantic_kind: string | null
  availability: FileAvailability
}

export type FileCoverage =
  | 'projected_conversation'
  | 'project_children'
  | 'restricted_conversation'
  | 'archived_conversation'
  | 'project_subtree'
  | 'work_children'
  | 'work_subtree'

/** How far the removal of files from a conversation has come. */
export interface FileRetractionStatus {
  pending: number
  applied: number
  retained: number
  conflict: number
  indeterminate: number
}

export interface FilePage {
  entries: readonly FileEntry[]
  next_cursor: string | null
  revision: string
  coverage: FileCoverage
  retraction_status?: FileRetractionStatus | null
}

export interface FileListQuery {
  scope: FileScope
  /** Lists what this folder holds. */
  parent?: FileReference
  name_query?: string
  cursor?: string | null
  limit?: number
}

export interface FileReadQuery {
  file_ref: FileReference
  offset?: number
  limit?: number
}

/** A window of a file. Offsets count bytes of the text, or pieces of visual content. */
export interface FileReadView {
  entry: FileEntry
  text: string | null
  representation: 'source_text' | 'extracted_text' | 'visual_content' | 'unsupported'
  extraction_status: string
  parser_revision: string | null
  representation_revision: string | null
  quality: FileReadQuality | null
  next_offset: number | null
  resolved_start: number
  resolved_end: number
  referenced_content: readonly ContentRef[]
}

export interface FileReadQuality {
  pages_total: number | null
  pages_with_text: readonly number[]
  issues: readonly { code: string; page: number | null; occurrences: number }[]
}

/** A file opened as content. */
export interface FileContentDescriptor {
  entry: FileEntry
  primary: ContentRef
  dependencies: readonly ContentRef[]
  resource_ref: FileReference | null
  file_tree: FileTree | null
  presentation_preview: PresentationPreview | null
  artifact_origin: { artifact_id: string; version: string } | null
}

export interface FileTree {
  revision: string
  /** The path of one of the files. */
  entrypoint: string
  files: readonly { path: string; file_ref: FileReference; content: ContentRef }[]
}

export interface PresentationPreview {
  source_sha256: string
  renderer_sha256: string
  settings_sha256: string
  pages: readonly { id: string; image: ContentRef; left_out: readonly SlideLeftOut[] }[]
}

/** What a slide may have that its picture lacks. */
export const SLIDE_LEFT_OUT = ['pictures', 'charts', 'diagrams', 'objects'] as const
export type SlideLeftOut = (typeof SLIDE_LEFT_OUT)[number]

/** Those that are known here, of a list from outside. */
export function slideLeftOut(value: unknown): SlideLeftOut[] {
  return SLIDE_LEFT_OUT.filter((kind) => Array.isArray(value) && value.includes(kind))
}
