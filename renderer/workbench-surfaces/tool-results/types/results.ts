import type { ToolIconKind } from '../../../features/device-tools/index.ts'
import type { ToolResultBlock, ToolTaskItem } from './blocks.ts'
import type { ToolTemplateId, ToolExecutionStatus } from './calls.ts'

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
