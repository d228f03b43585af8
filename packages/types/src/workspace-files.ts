import type { SlideLeftOut } from './file-reference.ts'

/** Folders in which the agent may work, and what the shell tells pages about the files in them. */

export interface WorkspaceRecord {
  /** Names the workspace in the shell's commands. */
  id: string
  name: string
  /** Absolute. */
  path: string
  /** Names the folder towards the agent runtime; stays the same when the folder moves. */
  runtimeScopeId: string
  kind: 'default' | 'local'
  createdAt: string
  updatedAt: string
  lastOpenedAt?: string
  /** Nothing lies at the path now. Only the list that pages get tells it. */
  isMissing?: true
}

export const WORKSPACE_CATALOG_VERSION = 'quillstead.desktop.workspace-catalog.v1'

/** Payload of the event "workspace-catalog-changed". */
export interface WorkspaceCatalogChange {
  schemaVersion: typeof WORKSPACE_CATALOG_VERSION
  /** Counts from 1 since the start of the shell. */
  revision: number
  /** When the agent runtime works with this catalog. */
  runtimeActivation: 'current' | 'next-start' | 'failed'
  workspaces: readonly WorkspaceRecord[]
}

export type WorkspaceFileKind = 'directory' | 'image' | 'video' | 'audio' | 'text' | 'file'

/** An entry of a folder listing, a search or a single look-up. */
export interface WorkspaceFileNode {
  /** The relative path; "." for the workspace itself. */
  id: string
  name: string
  path: string
  /** With "/" on every system; empty for the workspace itself. */
  relativePath: string
  kind: WorkspaceFileKind
  mimeType: string
  size: number
  /** Regular files only. */
  fileIdentity?: string
  modifiedMs: number
  /** Folders only. */
  children?: WorkspaceFileNode[]
  childrenLoaded: boolean
  childCount?: number
  unreadable?: true
  missing?: true
  availability?: 'missing'
}

/** An entry of the whole tree. */
export interface WorkspaceTreeNode {
  /** The relative path; "." for the workspace itself. */
  id: string
  name: string
  path: string
  /** With the system's own separator; empty for the workspace itself. */
  relativePath: string
  kind: WorkspaceFileKind
  /** Empty for a folder. */
  mimeType: string
  size: number
  fileIdentity?: string
  modifiedMs: number
  children?: WorkspaceTreeNode[]
  /** Not everything that the folder holds was read. */
  truncated?: true
  unreadable?: true
}

export interface WorkspaceFileTree {
  workspacePath: string
  root: WorkspaceTreeNode
  stats: { total: number; truncated: boolean; maxDepth: number; limit: number }
}

export interface WorkspaceDirectoryListing {
  workspacePath: string
  directory: WorkspaceFileNode
  children: WorkspaceFileNode[]
  pageInfo: { total: number }
}

export interface WorkspaceSearchResults {
  workspacePath: string
  query: string
  results: WorkspaceFileNode[]
  pageInfo: { total: number; scanned: number }
}

/** Payload of the event "workspace-file-change". */
export interface WorkspaceFileChange {
  watcherId: string
  changeType: 'modified'
  path: string
  /** Relative to the workspace, as the system reports it. */
  name: string
  timestamp: string
  /** The watcher itself failed. */
  error?: string
}

/** Text when the file holds text, else base64; neither when the file is missing. */
export interface WorkspaceFileContent {
  path: string
  fileName: string
  /** Of the whole file, as is the digest. */
  size: number
  mimeType: string
  isBinary: boolean
  truncated: boolean
  missing?: true
  fileIdentity?: string
  modifiedMs?: number
  contentSha256?: string
  textContent?: string
  base64Content?: string
}

export interface WorkspaceFileChunk {
  path: string
  fileName: string
  size: number
  mimeType: string
  offset: number
  byteLength: number
  base64Content: string
}

export interface WorkspaceFileStatus {
  path: string
  size: number
  modifiedMs: number
  modifiedAtMs: number
  isFile: boolean
  isDirectory: boolean
  dev: string
  ino: string
  fileIdentity: string
}

export interface WorkspaceTextSaved {
  path: string
  size: number
  modifiedMs: number
  /** The next save has to name these two. */
  fileIdentity: string
  contentSha256: string
  previousVersionPath: string
}

export interface DocumentImageStored {
  /** As the document names it, seen from its own folder. */
  source: string
}

export interface WorkspaceFileRenamed {
  oldPath: string
  newPath: string
  size: number
  modifiedMs: number
  dev: string
  ino: string
  fileIdentity: string
}

export interface WorkspaceFileRemoved {
  path: string
  deleted: true
  recoveryPath: string
}

export interface WorkspaceOutputListing {
  files: { name: string; path: string; media_type: WorkspaceOutputType; size: number; created_at: string }[]
  stats: {
    total_files: number
    total_size: number
    by_type: Partial<Record<WorkspaceOutputType, { count: number; size: number }>>
  }
}

export type WorkspaceOutputType = 'image' | 'video' | 'audio' | 'document' | 'other'

/** One way to open a file. */
export interface LocalOpenMethod {
  id: string
  label: string
  mode: 'default' | 'browser' | 'code' | 'text' | 'office'
  isDefault?: true
  /** Path of the application. */
  preferredApp?: string
  iconDataUrl?: string
}

export interface WorkspacePresentationBundle {
  path: string
  editable: false
  native_editable: true
  conversation_editable: boolean
  slidespec_path: string
  slidespec: unknown
  quality: unknown
  preview: object
  templates: readonly []
  slides: {
    index: number
    page_id: string
    title: string
    image_path: string
    image_url: string
    left_out: SlideLeftOut[]
  }[]
}

export type LocalAttachmentType = 'computer_use_frame' | 'image' | 'other'

export interface LocalAttachment {
  /** The SHA-256 of the content. */
  id: string
  fileName: string
  mimeType: string
  size: number
  sha256: string
  localUri: string
  localPath: string
  createdAt: string
  updatedAt: string
  /** Absent on a record that was just stored. */
  type?: LocalAttachmentType
}

export interface LocalAttachmentSummary {
  totalCount: number
  totalBytes: number
  imageCount: number
  imageBytes: number
  computerUseFrameCount: number
  computerUseFrameBytes: number
  otherCount: number
  otherBytes: number
}

export interface LocalAttachmentListing {
  items: LocalAttachment[]
  summary: LocalAttachmentSummary
  rootPath: string
}

/** What was cleared, and what is left. */
export interface ClearedAttachments {
  deletedCount: number
  deletedBytes: number
  category: string
  remainingSummary: LocalAttachmentSummary
}

/** A file that was picked but not stored yet. */
export interface LocalAttachmentSelection {
  selectionId: string
  fileName: string
  mimeType: string
  size: number
}
