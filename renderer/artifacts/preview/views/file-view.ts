import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { defineAsyncComponent, type Component } from 'vue'
import type { SaveStatus } from '../../controls/save-status.ts'
import { extensionOfArtifact } from '../../model/artifact-paths.ts'
import type { ArtifactReadResult } from '../../model/artifact-repository.ts'
import { chooseEditor } from '../../model/editor-choice.ts'
import type { PreviewArtifact } from '../../model/preview-artifact.ts'

/** What the view of a file gets. When the user changes the text, it says "change" with all of it. */
export interface FileViewProps {
  artifact: PreviewArtifact
  workspace: WorkspaceRecord
  /** Null for a local file that the engine reads by itself. */
  read: ArtifactReadResult | null
  /** As it stands now, with what isn't saved yet. */
  text: string
  editable: boolean
  saveStatus: SaveStatus | null
  /** Scripts of the file may run, apart from the application. */
  allowActiveContent: boolean
}

export interface FileViewEvents {
  change: [text: string]
}

export type FileKind = 'text' | 'unsupported'

/** Each loads when a file needs it. */
export const FILE_VIEWS: Record<FileKind, Component> = {
  text: defineAsyncComponent(() => import('./TextView.vue')),
  unsupported: defineAsyncComponent(() => import('./UnsupportedView.vue')),
}

/** By what its name and its type say. */
export function kindOfFile(artifact: PreviewArtifact, _mode: 'rendered' | 'source'): FileKind {
  const { mimeType, kind } = artifact
  const choice = chooseEditor({ extension: extensionOfArtifact(artifact), mimeType })
  return choice || kind === 'text' ? 'text' : 'unsupported'
}
