import type { ExecutionRecord } from './executions.ts'

// How the room reads tools and their calls. Optional members are absent, never empty.

/** How calls of a tool are presented. */
export interface ToolPresentation {
  /** With its version, such as "device.workspace.file.read@3". */
  readonly canonicalKey: string
  /** By this name the model calls it. Versions of one tool may share it. */
  readonly wireName?: string
  readonly templateId: ToolTemplateId
  readonly timelineMode: ToolTimelineMode
  /** Where a call opens. */
  readonly surfaceKind?: ToolSurfaceKind
  readonly previewKind?: ToolPreviewKind
}

/** A family of tools. T13 are those that come from elsewhere. */
export type ToolTemplateId =
  | 'T01'
  | 'T02'
  | 'T03'
  | 'T04'
  | 'T05'
  | 'T06'
  | 'T07'
  | 'T08'
  | 'T09'
  | 'T10'
  | 'T11'
  | 'T12'
  | 'T13'

/** Where a result shows: below its call, in a panel, in both, or nowhere. */
export type ToolTimelineMode = 'inline' | 'inline-surface' | 'surface' | 'status' | 'attention'

export type ToolSurfaceKind =
  | 'activity'
  | 'browser'
  | 'computer'
  | 'diff'
  | 'execution'
  | 'files'
  | 'image'
  | 'mission-graph'
  | 'presentation'
  | 'skill-package'
  | 'terminal'
  | 'video'

export type ToolPreviewKind = 'artifact' | 'change-or-file' | 'execution' | 'file' | 'skill-package'

/** A call of a tool, as everything in this room reads it. */
export interface ToolCallView {
  /** Of the row in the timeline. */
  readonly id: string
  readonly kind: 'tool'
  readonly occurredAt: number
  /** The key of the tool with its version when that is known, else the name by which the model called it. */
  readonly name: string
  /** The name by which the model called it, when that is another one. */
  readonly presentationAlias?: string
  readonly phase: 'running' | 'complete'
  readonly executionStatus: ToolExecutionStatus
  readonly invocationId?: string
  readonly toolCallId?: string
  readonly dispatchActivityId?: string
  readonly subagentId?: string
  readonly delegateCallId?: string
  readonly subagentTaskIndex?: number
  readonly subagentTaskCount?: number
  /** Of a failed call its error. */
  readonly detail?: string
  readonly errorCode?: string
  readonly summary?: string
  readonly resultText?: string
  /** Present whenever there is one, also when it is null. */
  readonly result?: unknown
  /** What the call has changed, in the unified form. */
  readonly inlineDiff?: string
  /** How many lines have changed where that would be too long to show, as far as it is known. */
  readonly longDiff?: { readonly added?: number; readonly removed?: number }
  readonly arguments?: Readonly<Record<string, unknown>>
  /** In seconds. */
  readonly duration?: number
  readonly runId?: string
  readonly outputArtifacts?: readonly ToolOutputArtifact[]
  /** False for every call whose outcome isn't settled: ask the status too. */
  readonly error: boolean
}

export type ToolExecutionStatus = 'running' | 'complete' | 'failed' | 'canceled' | 'awaiting' | 'unknown' | 'paused'

export interface ToolOutputArtifact {
  readonly id: string
  readonly name: string
  readonly mediaType: string
  readonly semanticKind?: string
  readonly availability: 'available' | 'missing' | 'unknown'
}

/** What a click on a call or on one of its results opens. */
export interface ToolSurfaceTarget {
  readonly kind: ToolSurfaceKind | 'tool-result'
  readonly sourceToolCallId?: string
  /** What the panel shows, by the identity that its kind goes by. */
  readonly resourceId?: string
  readonly artifactId?: string
  /** All that the call has produced and that is there, the first one first. */
  readonly artifactIds?: readonly string[]
  readonly resourceNodeId?: string
  readonly fileId?: string
  /** Of something attached to the conversation. */
  readonly runtimeContentId?: string
  readonly path?: string
  readonly title?: string
  readonly line?: number
  readonly execution?: ExecutionRecord
  /** One item of a "tool-result". */
  readonly resultItemKey?: string
}
