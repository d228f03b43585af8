import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import { defineAsyncComponent, type Component } from 'vue'
import type { SaveStatus } from '../../controls/save-status.ts'
import type { ArtifactReadResult } from '../../model/artifact-repository.ts'
import type { PreviewArtifact } from '../../model/preview-artifact.ts'
import type { FileKind } from './file-kind.ts'

/** What the view of a file gets. */
export interface FileViewProps {
  artifact: PreviewArtifact
  workspace: WorkspaceRecord
  /** Null for a local file that the engine reads by itself. */
  read: ArtifactReadResult | null
  /** Changes with the file. */
  revision: string
  /** As it looks or as it is written. Only Markdown has one view for both. */
  mode: 'rendered' | 'source'
  /** As it stands now, with what isn't saved yet. */
  text: string
  editable: boolean
  saveStatus: SaveStatus | null
  /** Scripts of the file may run, apart from the application. */
  allowActiveContent: boolean
  /** Whether a line below a text says how large it is and how it stands. */
  showStatus: boolean
}

export interface FileViewEvents {
  /** The user has changed the text. Comes with all of it. */
  change: [text: string]
  /** The engine can't load the file by itself. */
  unreadable: []
  /** What the engine loads by itself can be seen. */
  shown: []
}

/** What a host gets that draws Markdown in its own way, where that is only read. */
export interface MarkdownPreview {
  content: string
  workspaceRoot: string
  artifact: PreviewArtifact
}

/** Each loads when a file needs it. */
export const FILE_VIEWS: Record<FileKind, Component> = {
  text: defineAsyncComponent(() => import('./TextView.vue')),
  markdown: defineAsyncComponent(() => import('./MarkdownView.vue')),
  table: defineAsyncComponent(() => import('./TableView.vue')),
  html: defineAsyncComponent(() => import('./HtmlView.vue')),
  workbook: defineAsyncComponent(() => import('./WorkbookView.vue')),
  document: defineAsyncComponent(() => import('./WordView.vue')),
  slides: defineAsyncComponent(() => import('./SlidesView.vue')),
  picture: defineAsyncComponent(() => import('./ImageView.vue')),
  sound: defineAsyncComponent(() => import('./MediaView.vue')),
  film: defineAsyncComponent(() => import('./MediaView.vue')),
  pdf: defineAsyncComponent(() => import('./PdfView.vue')),
  other: defineAsyncComponent(() => import('./UnsupportedView.vue')),
}
