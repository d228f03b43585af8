import type { CatalogExecutionOutcome } from './conversation-catalog.ts'

/** What goes on in a workspace. The counters are unsigned 64-bit numbers in decimal digits. */
export interface WorkspaceActivity {
  workspace_id: string
  active_executions: string
  /** What waits for the user. */
  action_required: string
  unread: string
  /** Above 0 while the other counters are being brought up to date. */
  pending_projections: string
  /** Of the latest execution that the user hasn't seen. */
  latest_unread_outcome: CatalogExecutionOutcome['kind'] | null
}

/** The workspaces in the order in which they were asked for. */
export interface WorkspaceActivityPage {
  snapshot_position: string
  workspaces: WorkspaceActivity[]
}
