import type { FileReference } from '@quillstead/types/file-reference'

/** The panels beside a conversation, called surfaces. Each shows one at a time, and has at most one of each kind. */
export type SurfaceKind =
  | 'tool-result'
  | 'activity'
  | 'artifact'
  | 'async-result'
  | 'browser'
  | 'computer'
  | 'diff'
  | 'files'
  | 'image'
  | 'mission-graph'
  | 'skill-package'
  | 'subagent'
  | 'terminal'

/** What has a width of its own. */
export type SurfaceWidthKind = SurfaceKind | 'files-preview'

export type SurfaceMode = 'docked' | 'overlay' | 'fullscreen'

/** One that is collapsed is "suspended". */
export type SurfaceLifecycle = 'opening' | 'active' | 'suspended' | 'error' | 'closing' | 'closed'

/** What to show. */
export interface SurfaceInput {
  readonly kind: SurfaceKind
  /** "new" for a conversation that isn't there yet. */
  readonly conversationId: string
  /** By the identity that the kind goes by: an entry, an activity, an artifact, an image or a draft. */
  readonly resourceId?: string
  readonly activityId?: string
  readonly requestedPath?: string
  /** Of a text, counted from 1. */
  readonly requestedLine?: number
  readonly requestedFileRef?: FileReference
  /** These two ask once, and are never stored. */
  readonly requestedUrl?: string
  readonly browserNavigationRequestId?: string
  /** All three name the conversation's workspace, or none does. */
  readonly workspaceId?: string
  readonly runtimeWorkspaceId?: string
  readonly workspacePath?: string
  readonly runtimeScopeKey?: string
  readonly sessionIds?: readonly string[]
  readonly imageIds?: readonly string[]
  /** Never stored. */
  readonly payload?: SurfacePayload
}

/** What only panels of one kind know. */
export interface SurfacePayload {
  /** Of a "diff", in the unified form. */
  readonly diff?: string
  readonly title?: string
  readonly images?: readonly ConversationPreviewImage[]
  /** One item of a "tool-result". */
  readonly resultItemKey?: string
  readonly terminalActivation?: unknown
}

export interface ConversationPreviewImage {
  readonly id: string
  /** An address, or the path of a file. */
  readonly src: string
  readonly title: string
  readonly alt: string
  readonly source: 'message' | 'attachment' | 'artifact'
  /** The message to which it belongs, or the conversation. */
  readonly messageId: string
  readonly messageRole: 'user' | 'assistant'
  readonly order: number
  readonly mimeType?: string
  readonly localPath?: string
}

/** What the user has chosen and arranged in a panel. */
export interface SurfaceViewState {
  /** Where the user has been; the last one is shown. */
  readonly navigation: readonly string[]
  readonly selectedId?: string
  readonly zoom: number
  /** Whatever a panel remembers besides. It is stored, other than what it was opened with. */
  readonly payload?: Readonly<Record<string, unknown>>
  readonly [more: string]: unknown
}

/** An open panel. */
export interface SurfaceInstance {
  /** The conversation and the kind. */
  readonly id: string
  readonly kind: SurfaceKind
  readonly conversationId: string
  readonly input: SurfaceInput
  readonly mode: SurfaceMode
  readonly lifecycle: SurfaceLifecycle
  readonly viewState: SurfaceViewState
  /** It holds what isn't saved. */
  readonly dirty: boolean
  readonly restorable: boolean
  readonly openedAt: number
  readonly updatedAt: number
  /** Only in the lifecycle "error". */
  readonly error?: string
}

/** The panels of one conversation. */
export interface SurfaceSession {
  readonly conversationId: string
  /** Absent while none is shown. */
  readonly activeId?: string
  /** The panel that is shown has opened by itself, and gives way to others that do. */
  readonly givesWay?: boolean
  /** The newest last. */
  readonly instances: readonly SurfaceInstance[]
  readonly autoReveal?: SurfaceAutoReveal
}

/** Which panels have opened by themselves, and what the user has put away: neither happens again. */
export interface SurfaceAutoReveal {
  readonly consumedIntentIds: readonly string[]
  readonly dismissedScopeIds: readonly string[]
  /** The last one of each panel. */
  readonly activations: readonly SurfaceActivation[]
}

export interface SurfaceActivation {
  readonly surfaceId: string
  /** The one wish to open it. */
  readonly intentId: string
  /** What the wish was about. */
  readonly scopeId: string
}

/** What panels of a kind have in common. */
export interface SurfaceDefinition {
  readonly kind: SurfaceKind
  readonly titleKey: SurfaceTitleKey
  readonly renderer: SurfaceKind
  /** The first one is the usual one. */
  readonly supportedModes: readonly SurfaceMode[]
  readonly requiredCapabilities: readonly string[]
  readonly restorable: boolean
  readonly defaultWidth: number
  canOpen(input: SurfaceInput): boolean
  createState(input: SurfaceInput): SurfaceViewState
}

export type SurfaceTitleKey = `desktop.vnext.surface.kind.${
  | 'toolResult'
  | 'activity'
  | 'artifact'
  | 'asyncResult'
  | 'browser'
  | 'computer'
  | 'diff'
  | 'files'
  | 'image'
  | 'missionGraph'
  | 'skillPackage'
  | 'subagent'
  | 'terminal'}`

export type SurfaceWidths = Readonly<Partial<Record<SurfaceWidthKind, number>>>

/** As the page's storage keeps it. */
export interface PersistedSurfaceState {
  readonly schemaVersion: 1
  readonly sessions: ReadonlyArray<Omit<SurfaceSession, 'activeId' | 'givesWay'>>
  readonly widths: SurfaceWidths
}

export interface WorkbenchSurfaceSnapshot {
  readonly conversationId: string
  readonly active?: SurfaceInstance
  readonly suspended: readonly SurfaceInstance[]
  readonly widths: SurfaceWidths
  /** Grows with each change. */
  readonly revision: number
}

/** A panel has been put away. The instance is as it was before. */
export interface SurfaceLifecycleEvent {
  readonly type: 'collapsed' | 'closed'
  readonly reason: SurfaceReason
  readonly instance: SurfaceInstance
}

/** Whoever doesn't say is the user. */
export type SurfaceReason = 'user' | 'system'

export type SurfaceCloseResult =
  | { readonly status: 'not-open' }
  | { readonly status: 'requires-confirmation' | 'closed'; readonly instance: SurfaceInstance }

export interface SurfaceOpenOptions {
  /** What the agent of the conversation can do. */
  readonly capabilities?: ReadonlySet<string>
  readonly mode?: SurfaceMode
}

export interface SurfaceRevealOptions extends SurfaceOpenOptions {
  readonly intentId: string
  readonly scopeId: string
}

/** What a panel can do with itself and its neighbours. What isn't said of another is said of the panel shown. */
export interface SurfaceRuntime {
  readonly snapshot: WorkbenchSurfaceSnapshot
  /** Calls the listener at once, too. Answers how to end that. */
  subscribe(listener: (snapshot: WorkbenchSurfaceSnapshot) => void): () => void
  subscribeEvents(listener: (event: SurfaceLifecycleEvent) => void): () => void
  activateConversation(conversationId: string): void
  /** Throws when the input isn't enough for the kind. */
  open(input: SurfaceInput, options?: SurfaceOpenOptions): SurfaceInstance
  /** Opens by itself: once for each intent, never what the user has put away, nor in place of what they have opened. */
  reveal(input: SurfaceInput, options: SurfaceRevealOptions): SurfaceInstance | undefined
  /** The user does something in it. From now on it stays as if they had opened it. */
  keep(): void
  collapse(options?: { readonly reason?: SurfaceReason }): void
  restore(kind?: SurfaceKind): SurfaceInstance | undefined
  close(options?: { readonly discardDirty?: boolean; readonly reason?: SurfaceReason }): SurfaceCloseResult
  fail(error: unknown): void
  retry(): void
  setMode(mode: SurfaceMode): void
  setWidth(kind: SurfaceWidthKind, pixels: number): void
  width(kind: SurfaceWidthKind): number
  updateViewState(patch: Partial<SurfaceViewState>): void
  markDirty(isDirty: boolean): void
  navigate(resourceId: string): void
  /** Answers what is shown now; nothing at the beginning. */
  back(): string | undefined
}

/** What a panel asks of the conversation. */
export type SurfaceAction =
  | { readonly type: 'diff.revert.request'; readonly changeSetId: string; readonly files: readonly string[] }
  | { readonly type: 'computer.stop'; readonly reason: 'emergency_stop' }
  | { readonly type: 'activity.cancel'; readonly activityId: string }
  | { readonly type: 'run.stop'; readonly runId: string }
  | { readonly type: 'subagent.interrupt'; readonly subagentId: string; readonly runtimeScopeKey: string }
  | { readonly type: 'mission.cancel'; readonly missionId: string }

/** Where the panel beside the conversation stands, for what is drawn over it. */
export interface SurfaceLayout {
  /** The user drags its edge. */
  readonly resizing: boolean
  /** On the screen; null when it isn't known. */
  readonly panelRect: { readonly x: number; readonly y: number; readonly width: number; readonly height: number } | null
  /** How often this has changed. */
  readonly changes: number
}
