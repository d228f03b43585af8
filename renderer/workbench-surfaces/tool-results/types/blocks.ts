import type { ContentRef } from '@quillstead/types/product-record'
import type { ToolCallView, ToolExecutionStatus, ToolSurfaceTarget } from './calls.ts'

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
  | 'purpose'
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
  /** Of the slides that the step has made or changed. */
  readonly previews: readonly PresentationPreview[]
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

export interface PresentationPreview {
  /** Of the slide, counted from 1. */
  readonly number: number
  readonly title: string
  readonly image: ContentRef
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
