import type { MarkdownNode } from './markdown-parser.ts'

/** How an application opens what a text leads to. The scope comes with paths that begin in a workspace. */
export interface MarkdownPlatformActions {
  openLocalPathInSystem(path: string, scope?: LocalPathScope): Promise<void> | void
  revealLocalFileInManager(path: string, scope?: LocalPathScope): Promise<void> | void
  openExternalUrl(url: string): Promise<void> | void
}

export interface LocalPathScope {
  workspaceRoot: string
}

export interface MarkdownRendererProps {
  content?: string
  /** An already parsed text, in place of `content`. */
  nodes?: MarkdownNode[]
  /** The content still grows. */
  streaming?: boolean
  /** Show at the end of a growing text that more is coming. */
  showStreamingTail?: boolean
  /** Anything but "renderer" says that a list around the surface decides what is drawn. */
  viewportOwner?: string
  /** Where paths like "docs/plan.md" begin. The first one that a surface gets stays. */
  workspaceRoot?: string
  /** Whether paths open something. */
  interactive?: boolean
  /** "custom" leaves links to the caller. */
  externalUrlOpenMode?: 'system' | 'custom'
  localPathOpenMode?: 'system' | 'reveal' | 'custom'
  /** "chat" or "docs" */
  mode?: string
  platformActions?: MarkdownPlatformActions
}

export const MARKDOWN_RENDERER_DEFAULTS = {
  content: '',
  viewportOwner: 'renderer',
  workspaceRoot: '',
  interactive: true,
  externalUrlOpenMode: 'system',
  localPathOpenMode: 'system',
  mode: 'chat',
} as const

export interface OpenLocalPathRequest {
  path: string
  /** Only for a path that begins in a workspace. */
  workspaceRoot?: string
}

export interface MarkdownImageEntry {
  src: string
  alt?: string
  title?: string
}

/** How one change of a text came to the screen. Times are in milliseconds on the page's clock. */
export interface MarkdownCommitRecord {
  /** Counts the changes of the content, from 1. */
  sourceSequence: number
  streaming: boolean
  contentLength: number
  stableBlockCount: number
  renderPath: string
  sourceObservedAt: number
  scheduleMs: number
  queueDelayMs: number
  renderMs: number
  committedAt: number
  totalLatencyMs: number
}

/** Sent to the root element of a surface with a diagnostic id, with the record as detail. */
export const RENDERER_COMMIT_EVENT = 'quillstead:renderer-commit'
