import { withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import type { ActivityId, ConversationId, RunId, TimelineItemId } from '../domain/identifiers.ts'
import type {
  ApprovalStatus,
  ConversationApproval,
  ConversationInteraction,
  ConversationSnapshot,
  ConversationTimelineItem,
} from '../domain/snapshot.ts'
import { oncePer } from '../domain/stable-results.ts'
import { compareIds } from '../domain/timeline-merge.ts'
import { type MissionGraphApproval, projectMissionPlanApprovals } from './mission-activities.ts'

/** Everything in a conversation that waits for the user, and what has waited. */
export interface ConversationAttention {
  /** What to ask first. */
  readonly active?: ConversationAttentionItem
  readonly pending: readonly ConversationAttentionItem[]
  /** The newest comes first. */
  readonly history: readonly ConversationAttentionItem[]
  readonly pendingCount: number
}

export interface ConversationAttentionItem {
  readonly id: string
  readonly kind: AttentionKind
  readonly conversationId: ConversationId
  readonly activityId?: ActivityId
  /** The run that waits. */
  readonly runId?: RunId
  /** The row that shows the question. */
  readonly timelineItemId?: TimelineItemId
  readonly ownerStatus: AttentionStatus
  readonly operation: AttentionOperation
  readonly requestedAt: number
  readonly title: string
  readonly description?: string
  /** The answers that the user can give now. */
  readonly allowedActions: readonly AttentionAction[]
  readonly source: AttentionSource
}

export type AttentionKind = 'credential' | 'approval' | 'confirmation' | 'mission_plan' | 'clarification' | 'selection'

export type AttentionStatus = 'pending' | 'expired' | 'cancelled' | 'responded'

/** How far the page is with the user's answer. */
export interface AttentionOperation {
  readonly status: 'idle' | 'submitting' | 'failed'
}

export type AttentionAction =
  | 'authorize'
  | 'deny'
  | 'submit_text'
  | 'submit_selection'
  | 'approve_once'
  | 'approve_session'
  | 'confirm'
  | 'decline'
  | 'cancel'
  | 'skip'
  | 'approve_plan'
  | 'reject_plan'

export type AttentionSource =
  | {
      readonly type: 'approval'
      readonly approvalKind: ConversationApproval['kind']
      readonly responseMode: ConversationApproval['responseMode']
      readonly choices: readonly string[]
    }
  | { readonly type: 'interaction'; readonly interaction: ConversationInteraction }
  | { readonly type: 'mission_plan'; readonly approval: MissionGraphApproval }

export interface AttentionOptions {
  readonly operations?: ReadonlyMap<string, AttentionOperation>
}

export function projectConversationAttention(
  snapshot: ConversationSnapshot,
  { operations }: AttentionOptions = {},
): ConversationAttention {
  return operations ? gatherAttention(snapshot, operations) : idleAttention(snapshot)
}

const idleAttention = oncePer((snapshot: ConversationSnapshot) => gatherAttention(snapshot, new Map()))

function gatherAttention(
  snapshot: ConversationSnapshot,
  operations: ReadonlyMap<string, AttentionOperation>,
): ConversationAttention {
  const items = new Map<string, ConversationAttentionItem>()
  for (const question of [
    ...questionsOfApprovals(snapshot),
    ...questionsOfInteractions(snapshot),
    ...projectMissionPlanApprovals(snapshot).map(questionOfPlan),
  ]) {
    const known = items.get(question.id)
    if (known && known.requestedAt > question.requestedAt) continue
    const operation = operations.get(question.id) ?? IDLE
    items.set(question.id, withoutAbsent({ ...question, conversationId: snapshot.id, operation }))
  }
  const newestFirst = (a: ConversationAttentionItem, b: ConversationAttentionItem) =>
    b.requestedAt - a.requestedAt || compareIds(a.id, b.id)
  const { pending = [], history = [] } = Object.groupBy(items.values(), ({ ownerStatus }) =>
    ownerStatus === 'pending' ? 'pending' : 'history',
  )
  pending.sort((a, b) => PRIORITY[a.kind] - PRIORITY[b.kind] || newestFirst(a, b))
  return withoutAbsent({
    active: pending[0],
    pending,
    history: history.sort(newestFirst),
    pendingCount: pending.length,
  })
}

const IDLE: AttentionOperation = { status: 'idle' }

const PRIORITY: Record<AttentionKind, number> = {
  credential: 0,
  approval: 1,
  confirmation: 2,
  mission_plan: 2,
  clarification: 3,
  selection: 3,
}

type Question = Omit<ConversationAttentionItem, 'conversationId' | 'operation'>

function questionsOfApprovals({ approvals, timeline }: ConversationSnapshot): Question[] {
  if (approvals.size === 0) return []
  const rows = new Map<string, TimelineItemId>()
  for (const { approvalId, id } of timeline.values()) if (approvalId) rows.set(approvalId, id)
  return [...approvals.values()].map((approval): Question => {
    const { id, kind, status, activityId, runId, updatedAt, prompt, responseMode, choices } = approval
    return {
      id,
      kind: KIND_OF_APPROVAL[kind],
      activityId,
      runId,
      timelineItemId: rows.get(id),
      ownerStatus: statusOfApproval(status),
      requestedAt: updatedAt,
      title: prompt,
      allowedActions: status === 'pending' ? actionsForApproval(approval) : [],
      source: { type: 'approval', approvalKind: kind, responseMode, choices },
    }
  })
}

const KIND_OF_APPROVAL: Record<ConversationApproval['kind'], AttentionKind> = {
  secret: 'credential',
  sudo: 'credential',
  clarify: 'clarification',
  approval: 'approval',
}

function statusOfApproval(status: ApprovalStatus): AttentionStatus {
  return status === 'approved' || status === 'rejected' ? 'responded' : status
}

function actionsForApproval({ kind, responseMode, choices }: ConversationApproval): AttentionAction[] {
  if (kind === 'secret' || kind === 'sudo') return ['authorize', 'deny']
  if (responseMode === 'text') return ['submit_text', 'deny']
  if (responseMode === 'choice') return ['submit_selection', 'deny']
  const hasSession = kind === 'approval' && choices.includes('session')
  return hasSession ? ['approve_once', 'approve_session', 'deny'] : ['approve_once', 'deny']
}

function questionsOfInteractions({ timeline, runs }: ConversationSnapshot): Question[] {
  const questions: Question[] = []
  for (const item of timeline.values()) {
    if (item.interaction) questions.push(questionOfInteraction(item, item.interaction, runs))
  }
  return questions
}

function questionOfInteraction(
  { id, activityId, runId, occurredAt }: ConversationTimelineItem,
  interaction: ConversationInteraction,
  runs: ConversationSnapshot['runs'],
): Question {
  const { type, status, title, description } = interaction
  return {
    id: interaction.id,
    kind: KIND_OF_INTERACTION[type],
    activityId: activityId ?? (runId && runs.get(runId)?.context.activityId),
    runId,
    timelineItemId: id,
    ownerStatus: STATUS_OF_INTERACTION[status],
    requestedAt: occurredAt,
    title,
    description,
    allowedActions: status === 'pending' ? actionsForInteraction(interaction) : [],
    source: { type: 'interaction', interaction },
  }
}

const KIND_OF_INTERACTION: Record<ConversationInteraction['type'], AttentionKind> = {
  authorize: 'credential',
  confirm: 'confirmation',
  text_input: 'clarification',
  single_select: 'selection',
  multi_select: 'selection',
}

const STATUS_OF_INTERACTION: Record<ConversationInteraction['status'], AttentionStatus> = {
  pending: 'pending',
  timeout: 'expired',
  cancelled: 'cancelled',
  submitted: 'responded',
  skipped: 'responded',
}

const ANSWERS: Record<ConversationInteraction['type'], readonly AttentionAction[]> = {
  confirm: ['confirm', 'decline'],
  authorize: ['authorize', 'deny'],
  text_input: ['submit_text'],
  single_select: ['submit_selection'],
  multi_select: ['submit_selection'],
}

function actionsForInteraction({ type, allowCancel, allowSkip }: ConversationInteraction): AttentionAction[] {
  const actions = [...ANSWERS[type]]
  if (allowCancel) actions.push('cancel')
  if (allowSkip) actions.push('skip')
  return actions
}

function questionOfPlan(approval: MissionGraphApproval): Question {
  const { id, activityId, prompt, status, updatedAt } = approval
  return {
    id,
    kind: 'mission_plan',
    activityId,
    ownerStatus: statusOfApproval(status),
    requestedAt: updatedAt,
    title: prompt,
    allowedActions: status === 'pending' ? ['approve_plan', 'reject_plan'] : [],
    source: { type: 'mission_plan', approval },
  }
}
