/*
 * Looks for references that lead nowhere and for an order that doesn't match the rows of a
 * snapshot. Participants, activities, runs, approvals and artifacts are gone through in full each
 * time, while timeline rows are compared with an earlier snapshot, if one is given. That shortcut
 * holds only if the earlier snapshot had no faults and everything its rows could name is still
 * there; otherwise each row counts as new. The asserting variant takes no earlier snapshot and
 * throws on what the full check finds.
 */
import { PersistentOverlayMap } from './overlay-map.ts'
import type { ConversationSnapshot, ConversationTimelineItem } from './snapshot.ts'

export interface SnapshotInvariantIssue {
  code: string
  /**
   * The name of the map and the id, as in "runs.a", with ".failure" added for a fault in a run's
   * failure. Faults of the order as a whole have just "timelineOrder".
   */
  path: string
  message: string
}

/**
 * Tells everything in which a snapshot contradicts itself. Given an earlier one without a fault, it looks only at rows
 * that differ from it: one word more in a long conversation must cost nothing.
 */
export function validateConversationSnapshot(
  snapshot: ConversationSnapshot,
  faultless?: ConversationSnapshot,
): SnapshotInvariantIssue[] {
  const { participants, activities, runs, approvals, artifacts, timeline, timelineOrder } = snapshot
  const issues: SnapshotInvariantIssue[] = []
  const report = (code: string, path: string, message: string) => void issues.push({ code, path, message })
  // Only undefined counts as naming nothing; an empty string is looked up like another id.
  const refers = (id: string | undefined, map: ReadonlyMap<string, unknown>) => id === undefined || map.has(id)

  // An unchanged row can become faulty when the run it names is removed. With an empty map in
  // place of the earlier timeline, no row passes as already checked.
  const known: ConversationSnapshot['timeline'] =
    faultless && keepsWhatRowsName(snapshot, faultless) ? faultless.timeline : new Map()
  const changed = PersistentOverlayMap.changedKeys(timeline, known)
  // The same order array isn't enough, since rows may have changed beneath it. If one of 200 rows
  // is swapped for "x", the size is still 200, but "x" isn't known, so the order is checked again.
  const isKnownOrder =
    timelineOrder === faultless?.timelineOrder && timeline.size === known.size && changed.every((id) => known.has(id))
  // Left undefined when the earlier verdict on the order still holds, which skips the checks for
  // duplicate, missing and unordered ids below.
  const ordered = isKnownOrder ? undefined : new Set(timelineOrder)
  // Reported once, however many ids are repeated.
  if (ordered && ordered.size !== timelineOrder.length) {
    report('duplicate_timeline_order', 'timelineOrder', 'Timeline order contains duplicate ids')
  }
  // Walks the set rather than the array, so a missing id that is listed twice is reported once.
  for (const id of ordered ?? []) {
    if (!timeline.has(id)) {
      report('missing_timeline_item', `timeline.${id}`, 'Timeline order references a missing item')
    }
  }
  for (const { id, ownerParticipantId, parentActivityId } of activities.values()) {
    const path = `activities.${id}`
    if (!refers(ownerParticipantId, participants)) {
      report('missing_activity_participant', path, 'Activity participant is missing')
    }
    if (!refers(parentActivityId, activities)) {
      report('missing_parent_activity', path, 'Parent activity is missing')
    }
  }
  for (const { id, status, failure, errorCode, context } of runs.values()) {
    const path = `runs.${id}`
    // A failed run may lack a failure, and a failure may stand without an errorCode. If both codes
    // are there they must be equal: "timeout" in one and "denied" in the other is a fault.
    if (failure && (status !== 'failed' || (errorCode !== undefined && errorCode !== failure.code))) {
      report('invalid_run_failure', `${path}.failure`, 'Run failure must match its terminal state and error code')
    }
    if (context.conversationId !== snapshot.id) report('foreign_run', path, 'Run belongs to another conversation')
    if (!refers(context.participantId, participants)) {
      report('missing_run_participant', path, 'Run participant is missing')
    }
    if (!refers(context.activityId, activities)) report('missing_run_activity', path, 'Run activity is missing')
  }
  for (const { id, runId, requestedBy, activityId } of approvals.values()) {
    const path = `approvals.${id}`
    if (!refers(runId, runs)) report('missing_approval_run', path, 'Approval run is missing')
    if (!refers(requestedBy, participants)) {
      report('missing_approval_participant', path, 'Approval participant is missing')
    }
    if (!refers(activityId, activities)) report('missing_approval_activity', path, 'Approval activity is missing')
  }
  for (const { id, runId, activityId } of artifacts.values()) {
    const path = `artifacts.${id}`
    if (!refers(runId, runs)) report('missing_artifact_run', path, 'Artifact run is missing')
    if (!refers(activityId, activities)) report('missing_artifact_activity', path, 'Artifact activity is missing')
  }
  // When the order is in question, an untouched row may have dropped out of it, so all rows are
  // visited. Otherwise the changed ones will do: one replaced row among 200 means one pass.
  for (const id of ordered ? timeline.keys() : changed) {
    const item = timeline.get(id)!
    const path = `timeline.${id}`
    if (ordered && !ordered.has(id)) report('unordered_timeline_item', path, 'Timeline item is not ordered')
    // The same object was checked with the earlier snapshot, and what it names is still there.
    // This must come after the test of the order, which can fail for an untouched row too.
    if (item === known.get(id)) continue
    for (const [code, message] of faultsOf(item, snapshot)) report(code, path, message)
  }
  return issues
}

/**
 * Puts all faults into one error, joined by "; ", with their paths and messages but without their
 * codes.
 */
export function assertValidConversationSnapshot(snapshot: ConversationSnapshot): void {
  const issues = validateConversationSnapshot(snapshot)
  if (issues.length > 0) throw new Error(issues.map(({ path, message }) => `${path}: ${message}`).join('; '))
}

/** Whether everything is still there that rows of an earlier snapshot may name. */
function keepsWhatRowsName(snapshot: ConversationSnapshot, earlier: ConversationSnapshot): boolean {
  const maps = ['participants', 'activities', 'runs', 'approvals', 'artifacts'] as const
  return maps.every((name) => {
    const now: ReadonlyMap<string, unknown> = snapshot[name]
    // An identical map settles it without a walk. In another map only the ids count, because rows
    // are checked for whether a name exists and not for what stands behind it; replaced or added
    // entries do no harm.
    return now === earlier[name] || earlier[name].keys().every((id) => now.has(id))
  })
}

/** What an item says that the rest of its snapshot doesn't know, or that its kind can't say. */
function* faultsOf(
  { kind, participantId, activityId, runId, approvalId, interaction, artifactIds }: ConversationTimelineItem,
  { participants, activities, runs, approvals, artifacts }: ConversationSnapshot,
): Generator<[code: string, message: string]> {
  if (participantId !== undefined && !participants.has(participantId)) {
    yield ['missing_item_participant', 'Timeline participant is missing']
  }
  if (activityId !== undefined && !activities.has(activityId)) {
    yield ['missing_item_activity', 'Timeline activity is missing']
  }
  if (runId !== undefined && !runs.has(runId)) yield ['missing_item_run', 'Timeline run is missing']
  if (approvalId !== undefined && !approvals.has(approvalId)) {
    yield ['missing_item_approval', 'Timeline approval is missing']
  }
  // This and the next test work as a pair: the kind "interaction" and the field must come together
  // or not at all.
  if (kind === 'interaction' && !interaction) {
    yield ['missing_item_interaction', 'Interaction timeline item is missing its structured Interaction']
  }
  if (kind !== 'interaction' && interaction) {
    yield ['unexpected_item_interaction', 'Only Interaction timeline items may carry a structured Interaction']
  }
  // One fault for each missing artifact, so a single row can yield several under the same path.
  for (const id of artifactIds) {
    if (!artifacts.has(id)) yield ['missing_item_artifact', `Artifact ${id} is missing`]
  }
}
