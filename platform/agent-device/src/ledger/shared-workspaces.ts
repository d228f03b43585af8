import { HostedSharingPhase } from '@quillstead/agent-protocol/local_hosted_sharing'
import { RUN_REASONS } from '@quillstead/types/run-reasons'
import { DeviceFailure } from '../failure.ts'
import type { Store } from '../storage/store.ts'
import type { SharedProjectRow } from './tables/shared-projects.ts'
import type { ConversationRow } from './tables/conversations.ts'

/** The sharing that a workspace belongs to: nothing may begin there but work for the members. */
export function sharingOf(store: Store, workspaceId: string): SharedProjectRow | undefined {
  const latest = 'SELECT * FROM shared_project WHERE workspace = ? ORDER BY number DESC LIMIT 1'
  const project = store.first<SharedProjectRow>(latest, workspaceId)
  return project && HOLDING.has(project.phase) ? project : undefined
}

/** The project in which a conversation goes on now. */
export function activeProjectOf(store: Store, conversationId: string): SharedProjectRow | undefined {
  return latestProjectOf(store, conversationId, HostedSharingPhase.ACTIVE)
}

/** The project in which the conversation went on until its sharing ended. What was published there lies apart. */
export function endedSharingOf(store: Store, conversationId: string): SharedProjectRow | undefined {
  return latestProjectOf(store, conversationId, HostedSharingPhase.CLOSED)
}

/** Why nothing else can begin in the workspace of a conversation, if that is so. The user reads it. */
export function whyWorkspaceRests(store: Store, { workspace }: Pick<ConversationRow, 'workspace'>): string | undefined {
  const sharing = workspace === null ? undefined : sharingOf(store, workspace)
  if (!sharing) return undefined
  const isShared = sharing.phase === HostedSharingPhase.ACTIVE || sharing.phase === HostedSharingPhase.STOPPING
  const reason = isShared ? RUN_REASONS.workspaceShared : RUN_REASONS.workspaceBeingShared
  return reason.replace('{name}', () => sharing.name)
}

export function requireUnsharedWorkspace(store: Store, conversation: Pick<ConversationRow, 'workspace'>): void {
  const reason = whyWorkspaceRests(store, conversation)
  if (reason !== undefined) throw new DeviceFailure('WORKSPACE_SHARED', reason)
}

function latestProjectOf(
  store: Store,
  conversationId: string,
  phase: HostedSharingPhase,
): SharedProjectRow | undefined {
  const latest = `SELECT shared_project.* FROM shared_project JOIN shared_conversation ON project = id
    WHERE conversation = ? AND phase = ? ORDER BY number DESC LIMIT 1`
  return store.first<SharedProjectRow>(latest, conversationId, phase)
}

const HOLDING: ReadonlySet<HostedSharingPhase> = new Set([
  HostedSharingPhase.FENCED,
  HostedSharingPhase.REVIEWED,
  HostedSharingPhase.READY,
  HostedSharingPhase.ACTIVE,
  HostedSharingPhase.STOPPING,
])
