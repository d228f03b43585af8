import type { WorkspaceTreeEntry } from '@quillstead/agent-protocol/hosted_workspace'

/** A file on the screen. Without a text, the message says why. */
export interface ShownFile {
  readonly path: string
  readonly entry?: WorkspaceTreeEntry
  readonly isDraft: boolean
  readonly isFile: boolean
  readonly text?: string
  readonly message?: string
  readonly isExecutable?: boolean
  readonly linkTarget?: string
}

/** What a screen had there when it gave way to the next one. */
export interface HandedOverFile {
  readonly shown: ShownFile
  readonly edited: string
}
