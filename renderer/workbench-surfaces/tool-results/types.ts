import type { ToolIconKind } from '../../features/device-tools/index.ts'

export type { ToolIconKind }

// The records of this room. Optional members are absent, never empty.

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

/** Code that ran in a sandbox, with what it took and gave. */
export interface ExecutionRecord {
  /** Of the row in the timeline. */
  readonly recordId: string
  readonly executionId: string
  readonly sourceToolCallId?: string
  readonly runId?: string
  readonly occurredAt?: number
  readonly engine: 'python-pyodide' | ApplicationBuildEngine
  readonly status: ExecutionStatus
  readonly source: ExecutionSource
  readonly inputs: readonly ExecutionInput[]
  readonly requestedOutput?: ExecutionRequestedOutput
  readonly stdout: string
  readonly stderr: string
  readonly diagnostics: readonly ExecutionDiagnostic[]
  readonly metrics: ExecutionMetrics
  readonly output?: ExecutionOutputFile
  readonly resultHash: string
}

export type ApplicationBuildEngine = 'static-validate' | 'esbuild-wasm'

export type ExecutionStatus = 'completed' | 'failed' | 'cancelled' | 'resource_exceeded'

export interface ExecutionSource {
  readonly kind: 'file' | 'application'
  readonly artifactId?: string
  readonly resourceNodeId?: string
  readonly version?: number
  readonly entrypoint: string
}

export interface ExecutionInput {
  readonly artifactId?: string
  readonly resourceNodeId?: string
  readonly version?: number
  readonly path: string
}

export interface ExecutionRequestedOutput {
  readonly path: string
  readonly mediaType: string
  readonly maximumByteLength?: number
}

export interface ExecutionDiagnostic {
  readonly id: string
  readonly code: string
  readonly severity: 'info' | 'warning' | 'error'
  readonly message: string
  readonly path?: string
  readonly line?: number
  readonly column?: number
}

export interface ExecutionMetrics {
  readonly wallTimeMillis: number
  readonly inputBytes: number
  readonly outputBytes: number
  readonly outputFiles: number
}

export interface ExecutionOutputFile {
  readonly artifactId: string
  readonly artifactVersionId?: string
  readonly resourceNodeId: string
  readonly version?: number
  readonly filename: string
  readonly mediaType: string
  readonly byteLength: number
  readonly sha256: string
}

/** The blocks by which one family of tools shows what came of a call. Null: the call isn't one of this family. */
export type Family = (call: ToolCallView, value: unknown) => ToolResultBlock[] | null

/** A part of a result as it is drawn. */
export type ToolResultBlock =
  | TextBlock
  | CodeBlock
  | DocumentBlock
  | KeyValuesBlock
  | EntryListBlock
  | TaskListBlock
  | ImageBlock
  | VideoBlock
  | AudioBlock
  | DiffBlock
  | SearchResultsBlock
  | FileContentBlock
  | ProgressBlock
  | DecisionBlock
  | PresentationBlock
  | OrvandelBlock
  | StructuredBlock

export type ToolResultTone = 'success' | 'error' | 'muted'

/** Names of texts below "desktop.chat.timeline.toolResult." */
export type ToolResultTextKey =
  | 'action'
  | 'analysis'
  | 'app'
  | 'bytesWritten'
  | 'category'
  | 'choices'
  | 'consoleLogs'
  | 'diff'
  | 'dirsCreated'
  | 'document'
  | 'entries'
  | 'exitCode'
  | 'fileContent'
  | 'images'
  | 'lint'
  | 'message'
  | 'noSearchResults'
  | 'path'
  | 'query'
  | 'searchResults'
  | 'skills'
  | 'snapshot'
  | 'status'
  | 'tabs'
  | 'target'
  | 'total'
  | 'url'
  | 'usage'

/** A block has one of both, or shows the usual title of its kind. */
export interface BlockTitle {
  readonly title?: string
  readonly titleKey?: ToolResultTextKey
}

export interface TextBlock {
  readonly kind: 'text'
  readonly text: string
  readonly tone?: ToolResultTone
  /** Lines and blanks stay as they are. */
  readonly preformatted?: boolean
}

export interface CodeBlock {
  readonly kind: 'code'
  readonly text: string
  /** As a highlighter calls it. */
  readonly language?: string
  /** So much of the text, from its beginning, is the command that has printed the rest. */
  readonly commandLength?: number
}

export interface DocumentBlock extends BlockTitle {
  readonly kind: 'document'
  readonly content: string
  readonly url?: string
  readonly rows?: readonly KeyValueRow[]
}

export interface KeyValuesBlock {
  readonly kind: 'keyValues'
  readonly rows: readonly KeyValueRow[]
}

export interface KeyValueRow {
  readonly key: string
  readonly label: string
  /** Wins over the label. */
  readonly labelKey?: ToolResultTextKey
  readonly value: string
  readonly tone?: ToolResultTone
  /** What the value names is going on. */
  readonly isRunning?: boolean
}

export interface EntryListBlock extends BlockTitle {
  readonly kind: 'entryList'
  readonly items: readonly ToolResultEntryItem[]
  /** Of all that there are, not only of those shown. */
  readonly count?: number
}

/** Keys repeat when items are equal. */
export interface ToolResultEntryItem {
  readonly key: string
  readonly title: string
  readonly subtitle?: string
  readonly body?: string
  readonly url?: string
  readonly meta?: readonly string[]
  readonly fileTarget?: ToolSurfaceTarget
}

export interface TaskListBlock {
  readonly kind: 'taskList'
  readonly items: readonly ToolTaskItem[]
  readonly title?: string
  readonly phase?: string
}

export interface ToolTaskItem {
  readonly id: string
  readonly content: string
  readonly status: ToolTaskStatus
}

export type ToolTaskStatus = 'completed' | 'in_progress' | 'cancelled' | 'failed' | 'blocked' | 'pending' | 'unknown'

export interface ImageBlock {
  readonly kind: 'image'
  /** An address, or the path of a file. */
  readonly source: string
  readonly alt?: string
  readonly title?: string
  readonly rows?: readonly KeyValueRow[]
}

export interface VideoBlock {
  readonly kind: 'video'
  readonly source: string
  readonly title?: string
  readonly poster?: string
  readonly rows?: readonly KeyValueRow[]
}

export interface AudioBlock {
  readonly kind: 'audio'
  readonly title: string
  readonly source?: string
  /** Of a file on this machine. */
  readonly path?: string
  readonly rows?: readonly KeyValueRow[]
}

export interface DiffBlock extends BlockTitle {
  readonly kind: 'diff'
  readonly files: readonly DiffFile[]
}

export interface DiffFile {
  readonly key: string
  readonly path?: string
  readonly lines: readonly DiffLine[]
}

export interface DiffLine {
  readonly key: string
  readonly type: 'file' | 'hunk' | 'add' | 'remove' | 'context'
  /** The whole line with its marker. */
  readonly text: string
  readonly oldNumber?: number
  readonly newNumber?: number
}

export interface SearchResultsBlock {
  readonly kind: 'searchResults'
  readonly items: readonly SearchResultItem[]
  readonly query?: string
  readonly total?: number
  readonly emptyTextKey?: ToolResultTextKey
}

export interface SearchResultItem {
  readonly key: string
  readonly title: string
  readonly url?: string
  readonly snippet?: string
  readonly date?: string
  readonly source?: string
  readonly position?: number
  readonly sitelinks?: ReadonlyArray<{ readonly title: string; readonly url: string }>
}

export interface FileContentBlock extends BlockTitle {
  readonly kind: 'fileContent'
  readonly lines: readonly NumberedLine[]
  readonly path?: string
}

export interface NumberedLine {
  readonly key: string
  readonly number: number
  readonly text: string
}

export interface ProgressBlock {
  readonly kind: 'progress'
  readonly state: 'complete' | 'failed' | 'paused' | 'cancelled' | 'pending'
  readonly title: string
  /** What is measured, for those who hear it. */
  readonly measureLabel: string
  /** From 0 to 1; absent when nobody knows. */
  readonly fraction?: number
  readonly detail?: string
  readonly amount?: string
}

export interface DecisionBlock {
  readonly kind: 'decision'
  readonly questions: readonly DecisionQuestion[]
  /** Why there are no questions; else empty. */
  readonly notice: string
  readonly input: string
}

export interface DecisionQuestion {
  readonly id: string
  readonly title: string
  readonly type: 'choice' | 'score' | 'noul'
  readonly result: string
  readonly confidence?: string
  readonly probabilities: readonly DecisionProbability[]
  readonly criteria: string
}

export interface DecisionProbability {
  readonly label: string
  /** From 0 to 1. */
  readonly value: number
  readonly text: string
  readonly selected: boolean
}

/** A step of making a presentation. */
export interface PresentationBlock {
  readonly kind: 'presentation'
  readonly operation: string
  readonly title: string
  readonly summary: string
  readonly state: ToolExecutionStatus | 'needs-revision'
  readonly badge: string
  readonly outcome: 'published' | 'review-pending' | 'review-passed' | 'read-partial' | null
  readonly metrics: readonly PresentationMetric[]
  readonly pages: readonly PresentationPage[]
  /** Of all pages, not only of those listed. */
  readonly pageCount: number
  readonly notices: readonly string[]
  readonly hasDetails: boolean
  readonly readScope?: PresentationReadScope
}

export interface PresentationMetric {
  readonly key: 'pageCount' | 'version' | 'changes' | 'readScope' | 'page'
  readonly label: string
  readonly value: string
}

export interface PresentationPage {
  readonly key: string
  readonly title: string
  readonly detail?: string
}

/** Counted from 0. */
export interface PresentationReadScope {
  readonly kind: 'page' | 'layout'
  readonly index: number
  /** Of a page inside a layout. */
  readonly layout?: number
}

/** Coins that were searched or recognized. */
export interface OrvandelBlock {
  readonly kind: 'orvandel'
  readonly resultKind: OrvandelResultKind
  readonly toolEntryId: string
  readonly title: string
  readonly query: string
  readonly queriedAt: string
  readonly items: readonly OrvandelItem[]
  readonly filters: readonly OrvandelFact[]
  readonly mayHaveMore: boolean
  readonly priceSummary?: OrvandelPriceSummary
}

export type OrvandelResultKind = 'category' | 'market' | 'shop' | 'recognize'

export interface OrvandelItem {
  readonly key: string
  readonly title: string
  readonly subtitle: string
  readonly thumbnail?: string
  readonly images: readonly string[]
  /** In yuan. */
  readonly price?: number
  readonly priceLabel?: string
  /** From 0 to 1. */
  readonly confidence?: number
  readonly description?: string
  readonly facts: readonly OrvandelFact[]
}

export interface OrvandelFact {
  readonly label: string
  readonly value: string
}

export interface OrvandelPriceSummary {
  readonly min: number
  readonly max: number
  readonly count: number
  readonly median: number
}

export interface StructuredBlock {
  readonly kind: 'structured'
  readonly value: StructuredValue
}

/** Any value as a tree that can be drawn. */
export type StructuredValue =
  | { readonly kind: 'array'; readonly items: readonly StructuredValue[]; readonly omittedCount?: number }
  | { readonly kind: 'record'; readonly rows: readonly StructuredRow[]; readonly omittedCount?: number }
  | {
      readonly kind: 'scalar'
      readonly value: string
      readonly valueType: 'empty' | 'number' | 'boolean' | 'string'
    }

export interface StructuredRow {
  readonly key: string
  readonly label: string
  readonly value: StructuredValue
}

/** All that is shown of a result, once. */
export interface ToolResultBlocks {
  readonly blocks: readonly ToolResultBlock[]
}

/** A result as text, for copying. */
export interface ToolResultText {
  readonly text: string
  readonly label: 'content' | 'checkResult' | 'result'
}

/** A finished result and whose it is. Frozen, and compared by value. */
export interface ToolResultSurfaceItem extends ToolResultText {
  readonly kind: 'toolResult'
  readonly entryId: string
  readonly toolName: string
  readonly invocationId: string | null
  readonly toolCallId: string | null
  readonly runId: string | null
  readonly status: ToolExecutionStatus
}

export interface ToolTemplate {
  readonly id: ToolTemplateId
  readonly label: string
  readonly resultLabel: string
}

/** What stands around the result of a call. */
export interface ToolExecutionPanelModel {
  readonly template: ToolTemplate
  readonly toolLabel: string
  readonly iconKind: ToolIconKind
  readonly status: ToolExecutionStatus
  readonly statusLabel: string
  /** Where a tool comes from that isn't ours; else empty. */
  readonly sourceLabel: string
  readonly primaryUrl: string
  readonly copyText: string
  readonly external: boolean
}

/** What the conversation's task hub has answered. */
export interface TaskHubToolResult {
  readonly kind: TaskHubToolKind
  readonly items: readonly TaskHubResultItem[]
  readonly resultSetId?: string
  readonly proposalId?: string
  readonly requiresConfirmation: boolean
  readonly errorCode?: string
}

export type TaskHubToolKind = 'search' | 'details' | 'my_tasks' | 'proposal'

/** With all that the hub says of it besides. */
export interface TaskHubResultItem extends Readonly<Record<string, unknown>> {
  readonly id: string
  readonly source: { readonly id: string; readonly name: string } & Readonly<Record<string, unknown>>
  readonly access: { readonly outcome: 'full' | 'blocked'; readonly reason_code: string } & Readonly<
    Record<string, unknown>
  >
}

/** The plan or task list that the agent keeps. */
export interface ToolTaskProgress {
  readonly kind: 'run_plan' | 'task_list'
  readonly taskListId: string
  readonly phase: string
  readonly tasks: readonly ToolTaskItem[]
  /** Adds to the tasks already known. */
  readonly merge: boolean
}

/** The draft of a skill. */
export interface SkillPackagePreview {
  readonly previewId: string
  /** Shared by all drafts of one skill. */
  readonly identityKey: string
  readonly revision: number
  readonly status: 'invalid' | 'ready' | 'archived'
  readonly validationPassed: boolean
  readonly resources: readonly SkillPackageResource[]
}

export interface SkillPackageResource {
  readonly path: string
  readonly mediaType: string
  readonly byteLength: number
  /** May be empty. */
  readonly sha256: string
  readonly role: string
}

export interface LatestSkillPackagePreview {
  /** Of the row in the timeline, and of the call in it. */
  readonly responseId: string
  readonly toolId: string
  readonly result: SkillPackagePreview
}
