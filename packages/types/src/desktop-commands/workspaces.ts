import type {
  ClearedAttachments,
  DocumentImageStored,
  LocalAttachment,
  LocalAttachmentListing,
  LocalAttachmentSelection,
  LocalOpenMethod,
  WorkspaceDirectoryListing,
  WorkspaceFileChunk,
  WorkspaceFileContent,
  WorkspaceFileNode,
  WorkspaceFileRemoved,
  WorkspaceFileRenamed,
  WorkspaceFileStatus,
  WorkspaceFileTree,
  WorkspaceOutputListing,
  WorkspacePresentationBundle,
  WorkspaceRecord,
  WorkspaceSearchResults,
  WorkspaceTextSaved,
} from '../workspace-files.ts'

/** The user's folders, the files in them, and files that are kept for messages. */
export interface WorkspaceCommands {
  /** The default one first. */
  quillstead_workspace_list(): WorkspaceRecord[]
  quillstead_workspace_default(): WorkspaceRecord
  quillstead_workspace_resolve(payload: { workspaceId?: string; workspacePath?: string }): WorkspaceRecord
  quillstead_workspace_register(payload: { path: string }): WorkspaceRecord
  quillstead_workspace_relocate(payload: { workspaceId: string; path: string }): WorkspaceRecord

  /** These two let the user choose a folder. Null when nothing was chosen. */
  workspace_dir_pick_directory(): string | null
  select_export_folder(): string | null

  workspace_open_external_url(payload: { url: string }): void
  workspace_open_local_path(payload: FileInWorkspace): void
  workspace_open_local_file(payload: FileInWorkspace & { openMode?: string; preferredApp?: string }): void
  open_in_explorer(payload: FileInWorkspace): void
  workspace_reveal_local_file(payload: FileInWorkspace): void
  workspace_list_local_open_apps(payload: FileInWorkspace): LocalOpenMethod[]

  workspace_list_file_tree(
    payload: Workspace & { maxDepth?: number; includeHidden?: boolean; limit?: number },
  ): WorkspaceFileTree
  workspace_list_directory(
    payload: Workspace & { directoryPath?: string; includeHidden?: boolean },
  ): WorkspaceDirectoryListing
  workspace_search_files(payload: Workspace & { query?: string; includeHidden?: boolean }): WorkspaceSearchResults
  workspace_get_file_node(payload: Workspace & { path: string }): { workspacePath: string; node: WorkspaceFileNode }
  /** Answers the watcher's id. */
  watch_workspace_directory(payload: Workspace): string
  /** Answers whether there was such a watcher. */
  stop_watching(payload: { watcherId: string }): boolean

  /** `asSite`: with everything that lies beside it, on an origin of its own. */
  /** As a site, the page may also load from these hosts, which blanks part. */
  workspace_create_local_preview_url(payload: FileInWorkspace & { asSite?: boolean; hosts?: string }): {
    previewUrl: string
  }
  workspace_read_presentation(payload: FileInWorkspace): WorkspacePresentationBundle
  workspace_read_local_file(payload: FileInWorkspace & { maxBytes?: number }): WorkspaceFileContent
  workspace_read_local_file_chunk(payload: FileInWorkspace & { offset?: number; maxBytes?: number }): WorkspaceFileChunk
  workspace_stat_local_file(payload: FileInWorkspace): WorkspaceFileStatus
  /** Saves only over the version that is expected. */
  workspace_write_local_text_file(
    payload: FileInWorkspace & {
      text: string
      expectedFileIdentity: string
      expectedContentSha256: string
      /** The user hasn't asked for this save: what it writes need not be kept for long. */
      autosave?: boolean
    },
  ): WorkspaceTextSaved
  workspace_store_document_image(
    payload: FileInWorkspace & { bytes: Uint8Array; fileName: string; mimeType: string },
  ): DocumentImageStored
  workspace_rename_local_file(payload: FileInWorkspace & { newName: string }): WorkspaceFileRenamed
  /** Moves the file to where it can be recovered, provided that it still is the version of that digest. */
  workspace_delete_local_file(payload: FileInWorkspace & { expected_revision?: string }): WorkspaceFileRemoved

  list_workspace_outputs(payload: Workspace): WorkspaceOutputListing
  export_outputs(payload: Workspace & { targetPath: string }): true
  clear_workspace_outputs(payload: Workspace): true
  delete_workspace_output(payload: Workspace & { filename: string }): true

  /** Keeps the same bytes only once. */
  local_attachment_store_file(payload: { bytes: Uint8Array; fileName: string; mimeType: string }): LocalAttachment
  local_attachment_pick_files(): { canceled: boolean; items: LocalAttachment[] }
  local_attachment_select_files(): { canceled: boolean; items: LocalAttachmentSelection[] }
  local_attachment_store_selection(payload: { selectionId: string }): LocalAttachment
  local_attachment_release_selection(payload: { selectionId: string }): { released: boolean }
  local_attachment_list(): LocalAttachmentListing
  local_attachment_clear(payload: { category?: string }): ClearedAttachments
  local_attachment_open_root(): { path: string }
}

/** By its folder. */
interface Workspace {
  workspacePath: string
}

interface FileInWorkspace {
  filePath: string
  workspaceRoot?: string
}
