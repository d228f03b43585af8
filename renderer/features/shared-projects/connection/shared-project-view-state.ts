import { ref } from 'vue'
import type { PublicationRecord } from '../drafts/shared-command-records.ts'
import type { HandedOverFile } from '../drafts/shown-file.ts'
import type { FileDraft } from '../hosted/drafts/file-draft.ts'
import type { EditSelection } from '../hosted/copies/local-workspace-edits.ts'
import type { SeenConversations } from '../workspace/seen-conversations.ts'
import type { KeptCaret } from './kept-caret.ts'

export type WorkspaceTab = 'conversation' | 'files'

/** Where the contents of a draft are read that the published files don't have. */
export type DraftSource =
  | { kind: 'local'; selection: EditSelection }
  /** With a copy of the record that belongs to the draft. */
  | { kind: 'publication'; record: PublicationRecord }

/** What a member was editing. */
export interface RetainedFiles {
  draft: FileDraft
  source?: DraftSource
  /** A text that isn't in the draft yet. */
  edit?: FileEdit
}

export interface FileEdit {
  readonly path: string
  readonly before: string
  readonly text: string
}

/** A publication of which the member doesn't know yet what has become of it. */
export interface UntoldPublication {
  commandId: string
  /** Once the home has said it. */
  outcome?: string
}

/**
 * What a member does in a project. It outlives the screens, which are made anew with each connection, and waits for the
 * member when they go elsewhere.
 */
export class SharedProjectViewState {
  publication: UntoldPublication | undefined
  /** The file of the draft that is on the screen. */
  filePath = ''
  /** When the files of the draft got their texts, in milliseconds since the epoch. */
  changedAt: ReadonlyMap<string, number> = new Map()
  /** When this computer has kept the files last. */
  readonly keptAt = ref<number>()
  /** What the next connection's screen shows until it has read it anew. */
  seen: SeenConversations | undefined
  /** The file of the draft that the last screen showed, with what was written in it. */
  shownFile: HandedOverFile | undefined
  /** Where the member was writing when the last screen went. */
  caret: KeptCaret | undefined
  /** Hears of whatever the member writes in the files. */
  onFilesChanged: (() => void) | undefined
  #conversationId = ''
  #tab: WorkspaceTab = 'conversation'
  #isEditing = false
  #files: RetainedFiles | undefined
  #isClosed = false
  #hasOpenChanges: (() => boolean) | undefined
  #openFiles: (() => RetainedFiles | undefined) | undefined

  get conversationId(): string {
    return this.#conversationId
  }

  get tab(): WorkspaceTab {
    return this.#tab
  }

  /** Whether the files are shown as the member's draft. */
  get isEditing(): boolean {
    return this.#isEditing
  }

  /** Whether the member would lose something with this state. */
  get hasUnpublishedFiles(): boolean {
    if (this.#hasOpenChanges) return this.#hasOpenChanges()
    return this.#files !== undefined && (this.#files.edit !== undefined || this.#files.draft.changes().length > 0)
  }

  /** What was being edited, for whoever only looks at it. */
  get unpublishedFiles(): RetainedFiles | undefined {
    return this.hasUnpublishedFiles ? (this.#openFiles?.() ?? this.#files) : undefined
  }

  selectConversation(id: string): void {
    if (!this.#isClosed) this.#conversationId = id
  }

  selectTab(tab: WorkspaceTab, isEditing = false): void {
    if (this.#isClosed) return
    this.#tab = tab
    this.#isEditing = isEditing
  }

  /** Whoever takes the files tells from now on whether there are changes, and which, until they come back. */
  takeFiles(hasChanges?: () => boolean, openFiles?: () => RetainedFiles | undefined): RetainedFiles | undefined {
    const files = this.#files
    this.#files = undefined
    this.#hasOpenChanges = hasChanges
    this.#openFiles = openFiles
    return files
  }

  retainFiles(files: RetainedFiles | undefined): void {
    this.#hasOpenChanges = undefined
    this.#openFiles = undefined
    if (this.#isClosed) {
      discard(files)
      return
    }
    if (this.#files?.draft !== files?.draft) this.#files?.draft.close()
    this.#files = files
    this.onFilesChanged?.()
  }

  /** The member goes elsewhere. What only a screen needs isn't kept for their return. */
  forgetScreen(): void {
    this.seen = undefined
    this.shownFile = undefined
    this.caret = undefined
    if (this.#files && !this.hasUnpublishedFiles) this.retainFiles(undefined)
  }

  close(): void {
    this.#isClosed = true
    this.forgetScreen()
    discard(this.#files)
    this.#files = undefined
  }
}

function discard(files: RetainedFiles | undefined): void {
  files?.draft.close()
  if (files?.source?.kind === 'publication') files.source.record.requestDigest.fill(0)
}
