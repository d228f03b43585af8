import type { LocalOpenMethod, WorkspaceRecord } from '@quillstead/types/workspace-files'
import type { PresentationRecord } from './presentation-record.ts'
import type { ArtifactShareState, PreviewArtifact } from './preview-artifact.ts'

/**
 * Reads an artifact for the preview, and does with it what the user asks for. What a repository leaves out, it can't do.
 * The workspace is the one in which the artifact is shown.
 */
export interface ArtifactRepository {
  list?(request: { sessionId: string; limit?: number; workspace: WorkspaceRecord }): Promise<PreviewArtifact[]>
  get?(request: { artifactId: string; sessionId: string; workspace: WorkspaceRecord }): Promise<PreviewArtifact | null>
  getCapabilities?(request: ArtifactRequest): ArtifactCapabilities
  read?(request: ArtifactRequest): Promise<ArtifactReadResult>
  /** The text from its beginning on, for as long as somebody asks for more. */
  readTextParts?(request: ArtifactRequest): AsyncGenerator<string, void>
  /** An autosave leaves fewer former versions behind. */
  saveText?(request: ArtifactRequest & { text: string; autosave?: boolean }): Promise<void>
  getShareState?(request: ArtifactRequest): Promise<ArtifactShareState | null>
  /** What would be shared with it. Missing where files are shared alone. */
  getShareContents?(request: ArtifactRequest): Promise<ArtifactShareContents>
  share?(request: ArtifactShareRequest): Promise<ArtifactShareState>
  revokeShare?(request: ArtifactRequest & { shareId: string }): Promise<void>
  /** Answers the absolute path of a local copy. */
  materialize?(request: ArtifactRequest): Promise<string>
  /** Answers the path of the copy, where there is one. */
  download?(request: ArtifactRequest & { destinationDir?: string }): Promise<string | undefined>
  listOpenMethods?(request: ArtifactRequest): Promise<LocalOpenMethod[]>
  openWithMethod?(request: ArtifactRequest & { method: LocalOpenMethod }): Promise<void>
  openInFileManager?(request: ArtifactRequest): Promise<void>
}

export interface ArtifactRequest {
  artifact: PreviewArtifact
  workspace: WorkspaceRecord
}

export interface ArtifactShareRequest extends ArtifactRequest {
  options: {
    expiresAt: string | null
    /** The files beside it that the user wants to share with it. */
    brought?: readonly string[]
  }
  existingShare?: ArtifactShareState | null
}

/** What a document takes from its folder, by the paths from the workspace on. */
export interface ArtifactShareContents {
  /** Is written into the copy that others see. */
  readonly brought: readonly string[]
  /** Can't be, so that others miss it. */
  readonly left: readonly string[]
}

/** Which actions the preview offers. */
export interface ArtifactCapabilities {
  canLink: boolean
  canShare: boolean
  canOpenInFileManager: boolean
  canDownload: boolean
  canRemove: boolean
  canInlineEdit: boolean
  inlineEditMode?: 'rich' | 'source'
  canOpenWith: boolean
  canCopyPath: boolean
}

export const NO_ARTIFACT_CAPABILITIES: Readonly<ArtifactCapabilities> = Object.freeze({
  canLink: false,
  canShare: false,
  canOpenInFileManager: false,
  canDownload: false,
  canRemove: false,
  canInlineEdit: false,
  canOpenWith: false,
  canCopyPath: false,
})

/** What a file holds: text, bytes as base64, or a presentation. */
export interface ArtifactReadResult {
  path: string
  fileName: string
  /** Of the whole file. */
  size: number
  mimeType: string
  isBinary: boolean
  truncated?: boolean
  textContent?: string
  base64Content?: string
  /** May turn true later, so ask each time and never copy it. */
  readonly editable?: boolean
  openable?: boolean
  /** The file is gone. */
  missing?: boolean
  /** An address under which the page can show the file. */
  previewUrl?: string
  /** The address leads to an origin of its own, so its page needs no sandbox. */
  isolatedHtml?: boolean
  /** Where the site begins to which the page belongs, from its project on. */
  siteFolder?: string
  presentation?: PresentationRecord
  /** Of a local text: the version that was read. The digest is that of the whole file. */
  fileIdentity?: string
  contentSha256?: string
  modifiedMs?: number
  diagnostics?: { filePreviewId: string }
}
