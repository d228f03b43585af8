import type { FileEntry } from '@quillstead/types/file-reference'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { inject, type Component, type InjectionKey, type Ref } from 'vue'
import { localPathOfQueryFile } from '../artifacts/model/artifact-paths.ts'
import type { ArtifactRepository } from '../artifacts/model/artifact-repository.ts'
import type { PreviewArtifact } from '../artifacts/model/preview-artifact.ts'
import { openLocalPathInSystem } from '../shell/bridge/local-files.ts'
import type { FileQueryContext } from './file-query-context.ts'
import { FileQueryFailure } from './file-query-failure.ts'
import type { OpenFile } from './open-files.ts'

/** What the file panel takes from the page's preview of artifacts. */
export interface FilePreview {
  /**
   * Shows one file. It gets `artifact`, `repository`, `workspace`, `revisionKey`, `startAt` and how its header looks. It has the
   * slots "header-actions" and "preview-tabs", and emits "close", "close-preview" and "updated".
   */
  view: Component
  /** Follows the selected file for as long as the calling component lives. */
  follow(options: FollowedFile): {
    /** Null until there is something to show. */
    artifact: Readonly<Ref<PreviewArtifact | null>>
    repository: Readonly<Ref<ArtifactRepository>>
    loading: Readonly<Ref<boolean>>
    /** For the user; empty when all is well. */
    error: Readonly<Ref<string>>
    retry(): unknown
  }
  /** Opens a listed file for the actions that are done with it. */
  openArtifact(entry: FileEntry, workspace: WorkspaceRecord, context: FileQueryContext): Promise<OpenArtifact>
  /** What is being written in a file of this computer goes along to its new path. */
  moveText(from: string, to: string): Promise<void>
  canShow(file: { path: string; title: string; mimeType: string; kind: string }): boolean
}

export interface FollowedFile {
  node: Readonly<Ref<OpenFile | null>>
  workspace: Readonly<Ref<WorkspaceRecord | null | undefined>>
  /** Resolves an artifact of the agent runtime by its id. */
  resolver: Readonly<Ref<ArtifactResolver | undefined>>
  onFileUpdated(entry: FileEntry): void
  onFileRemoved(file: OpenFile): void
}

export interface ResolvedArtifact {
  artifact: PreviewArtifact
  workspace: WorkspaceRecord
  repository: ArtifactRepository
}

export type ArtifactResolver = (artifactId: string) => Promise<ResolvedArtifact>

export interface OpenArtifact {
  entry: PreviewArtifact
  repository: Required<Pick<ArtifactRepository, 'materialize' | 'openInFileManager' | 'download'>>
  dispose(): void
}

/** Whoever puts the page together provides the preview under this key. */
export const filePreviewKey: InjectionKey<FilePreview> = Symbol('file-preview')

export function useFilePreview(): FilePreview | undefined {
  return inject(filePreviewKey, undefined)
}

/** What opening a file means while the page has no preview. */
export async function openFileInSystem({ path, queryFile }: OpenFile, workspace: WorkspaceRecord): Promise<void> {
  const localPath = queryFile ? localPathOfQueryFile(queryFile, workspace) : path
  if (!localPath) throw new FileQueryFailure('failure.notLocal')
  await openLocalPathInSystem(localPath, { workspaceRoot: workspace.path })
}
