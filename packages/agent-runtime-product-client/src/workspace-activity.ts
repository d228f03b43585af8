/*
 * Checks an untyped reply about workspace activity before the rest of the client uses it as a
 * typed page. The checks run in order: the number of entries, the ids, the counters, then the
 * outcomes. The first failure throws, and a bad outcome gets an error of its own. The reply itself
 * is handed back, not a copy.
 */
import { membersOrNone } from '@quillstead/types/json-object'
import type { WorkspaceActivity, WorkspaceActivityPage } from '@quillstead/types/workspace-activity'
import { DECIMAL_U64_PATTERN, MAX_U64 } from './scalars.ts'

/**
 * Typed as a set of `unknown` so that `has` can be asked about a value that is not yet checked.
 */
const OUTCOMES: ReadonlySet<unknown> = new Set<WorkspaceActivity['latest_unread_outcome']>([
  'succeeded',
  'failed',
  'cancelled',
  'interrupted',
])

/** Takes a reply only when it tells of the very workspaces that were asked for, in their order. */
export function validateWorkspaceActivity(reply: unknown, workspaceIds: readonly string[]): WorkspaceActivityPage {
  const { snapshot_position, workspaces } = membersOrNone<WorkspaceActivityPage>(reply)
  // Has to come before the ids are compared by index: `every` looks only at the entries that
  // exist, so a reply that is too short would otherwise pass.
  if (!Array.isArray(workspaces) || workspaces.length !== workspaceIds.length) throw invalidResponse()
  const entries = workspaces.map((entry) => membersOrNone<WorkspaceActivity>(entry))
  const counters = entries.flatMap((entry) => [
    entry.active_executions,
    entry.action_required,
    entry.unread,
    entry.pending_projections,
  ])
  if (!entries.every((entry, index) => entry.workspace_id === workspaceIds[index])) throw invalidResponse()
  // The position is checked even when no workspaces were asked for. A counter that is absent is
  // `undefined`, which is no string, and so refuses the reply.
  if (![snapshot_position, ...counters].every(isCounter)) throw invalidResponse()
  const outcomes = entries.map((entry) => entry.latest_unread_outcome)
  // No outcome at all, null or undefined, is accepted.
  if (!outcomes.every((outcome) => outcome == null || OUTCOMES.has(outcome))) throw invalidOutcome()
  return reply as WorkspaceActivityPage
}

function isCounter(value: unknown): boolean {
  // The pattern is tested before `BigInt`, which throws a SyntaxError of its own on text that is
  // no number.
  return typeof value === 'string' && DECIMAL_U64_PATTERN.test(value) && BigInt(value) <= MAX_U64
}

export function invalidResponse(): Error {
  return new Error('Invalid workspace activity response')
}

export function invalidOutcome(): Error {
  return new Error('Invalid workspace outcome')
}
