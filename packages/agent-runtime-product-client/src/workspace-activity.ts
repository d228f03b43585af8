import { CatalogExecutionOutcomeKind, type WorkspaceCatalogActivity } from '@quillstead/agent-protocol/runtime'
import { isJsonObject } from '@quillstead/types/json-object'
import type { WorkspaceActivity, WorkspaceActivityPage } from '@quillstead/types/workspace-activity'
import { DECIMAL_U64_PATTERN, MAX_U64 } from './scalars.ts'

const OUTCOMES = new Map<number, WorkspaceActivity['latest_unread_outcome']>([
  [CatalogExecutionOutcomeKind.SUCCEEDED, 'succeeded'],
  [CatalogExecutionOutcomeKind.FAILED, 'failed'],
  [CatalogExecutionOutcomeKind.CANCELLED, 'cancelled'],
  [CatalogExecutionOutcomeKind.INTERRUPTED, 'interrupted'],
])
const OUTCOME_WORDS = new Set<unknown>(OUTCOMES.values())

/** Takes a reply only when it tells of the very workspaces that were asked for, in their order. */
export function validateWorkspaceActivity(reply: unknown, workspaceIds: readonly string[]): WorkspaceActivityPage {
  const { snapshot_position, workspaces } = membersOrNone<WorkspaceActivityPage>(reply)
  if (!Array.isArray(workspaces) || workspaces.length !== workspaceIds.length) throw invalidResponse()
  const entries = workspaces.map((entry) => membersOrNone<WorkspaceActivity>(entry))
  const counters = entries.flatMap((entry) => [
    entry.active_executions,
    entry.action_required,
    entry.unread,
    entry.pending_projections,
  ])
  if (!entries.every((entry, index) => entry.workspace_id === workspaceIds[index])) throw invalidResponse()
  if (![snapshot_position, ...counters].every(isCounter)) throw invalidResponse()
  const outcomes = entries.map((entry) => entry.latest_unread_outcome)
  if (!outcomes.every((outcome) => outcome == null || OUTCOME_WORDS.has(outcome))) throw invalidOutcome()
  return reply as WorkspaceActivityPage
}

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

/** Whatever comes from outside has members, or none. */
function membersOrNone<Type>(value: unknown): { [Member in keyof Type]?: unknown } {
  return isJsonObject(value) ? value : {}
}

function isCounter(value: unknown): boolean {
  return typeof value === 'string' && DECIMAL_U64_PATTERN.test(value) && BigInt(value) <= MAX_U64
}

function invalidResponse(): Error {
  return new Error('Invalid workspace activity response')
}

function invalidOutcome(): Error {
  return new Error('Invalid workspace outcome')
}
