import { CatalogExecutionOutcomeKind, type WorkspaceCatalogActivity } from '@quillstead/agent-protocol/runtime'
import type { WorkspaceActivity } from '@quillstead/types/workspace-activity'
import { invalidOutcome, invalidResponse, validateWorkspaceActivity } from './workspace-activity.ts'

const OUTCOMES = new Map<number, WorkspaceActivity['latest_unread_outcome']>([
  [CatalogExecutionOutcomeKind.SUCCEEDED, 'succeeded'],
  [CatalogExecutionOutcomeKind.FAILED, 'failed'],
  [CatalogExecutionOutcomeKind.CANCELLED, 'cancelled'],
  [CatalogExecutionOutcomeKind.INTERRUPTED, 'interrupted'],
])

/** The activity of one workspace, as the home of a shared project tells of it. */
export function productWorkspaceActivity(summary: WorkspaceCatalogActivity, workspaceId: string): WorkspaceActivity {
  // A summary that names no workspace would pass for the activity of one without an identifier.
  if (!workspaceId) throw invalidResponse()
  const outcome = summary.latestUnreadOutcome
  if (outcome !== undefined && (!OUTCOMES.has(outcome) || summary.unread === 0n)) throw invalidOutcome()
  const activity = {
    workspace_id: summary.workspaceId?.value ?? '',
    active_executions: String(summary.activeExecutions),
    action_required: String(summary.actionRequired),
    unread: String(summary.unread),
    pending_projections: String(summary.pendingProjections),
    latest_unread_outcome: OUTCOMES.get(outcome ?? CatalogExecutionOutcomeKind.UNSPECIFIED) ?? null,
  }
  validateWorkspaceActivity({ snapshot_position: '0', workspaces: [activity] }, [workspaceId])
  return activity
}
