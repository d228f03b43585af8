import { ConversationDomainError } from './errors.ts'
import type {
  ConversationActivity,
  ConversationApproval,
  ConversationArtifact,
  ConversationRun,
  ConversationSnapshot,
  ConversationTimelineItem,
} from './snapshot.ts'

/** These refuse a record that names something which its snapshot doesn't know. */

export function requireActivityReferences(
  { participants, activities }: Pick<ConversationSnapshot, 'participants' | 'activities'>,
  { ownerParticipantId, parentActivityId }: ConversationActivity,
): void {
  requireKnown(participants, ownerParticipantId, 'Activity participant')
  requireKnown(activities, parentActivityId, 'Parent activity')
}

export function requireRunReferences(
  { id, participants, activities }: ConversationSnapshot,
  { context }: ConversationRun,
): void {
  if (context.conversationId !== id) refuse('Run conversation does not exist')
  requireKnown(participants, context.participantId, 'Run participant')
  requireKnown(activities, context.activityId, 'Run activity')
  if (context.executionScopeKey.trim() === '') refuse('Run execution scope cannot be empty')
}

export function requireApprovalReferences(
  { participants, activities, runs }: ConversationSnapshot,
  { runId, requestedBy, activityId }: ConversationApproval,
): void {
  requireKnown(runs, runId, 'Approval run')
  requireKnown(participants, requestedBy, 'Approval participant')
  requireKnown(activities, activityId, 'Approval activity')
}

export function requireArtifactReferences(
  { activities, runs }: ConversationSnapshot,
  { runId, activityId }: ConversationArtifact,
): void {
  requireKnown(runs, runId, 'Artifact run')
  requireKnown(activities, activityId, 'Artifact activity')
}

export function requireItemReferences(
  { participants, activities, runs, approvals, artifacts }: ConversationSnapshot,
  { participantId, activityId, runId, approvalId, artifactIds }: ConversationTimelineItem,
): void {
  requireKnown(participants, participantId, 'Timeline participant')
  requireKnown(activities, activityId, 'Timeline activity')
  requireKnown(runs, runId, 'Timeline run')
  requireKnown(approvals, approvalId, 'Timeline approval')
  for (const artifactId of artifactIds) requireKnown(artifacts, artifactId, 'Timeline artifact')
}

function requireKnown<Id extends string>(records: ReadonlyMap<Id, unknown>, id: Id | undefined, label: string): void {
  if (id !== undefined && !records.has(id)) refuse(`${label} ${id} does not exist`)
}

function refuse(message: string): never {
  throw new ConversationDomainError('invalid_reference', message)
}
