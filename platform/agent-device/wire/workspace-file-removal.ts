export interface WorkspaceFileRemovalRequest {
  schema: 'quillstead.native-file-removal.v1'
  workspace_root: string
  /** Relative to the workspace, with "/". */
  path: string
  /** The revision under which the same device lists the file. */
  expected_revision: string
}

export type WorkspaceFileRemovalAnswer =
  | { status: 'removed' | 'recovery_required'; recovery_path: string }
  | { status: 'rejected'; code: 'WORKSPACE_FILE_CHANGED' | 'WORKSPACE_FILE_BUSY' }
