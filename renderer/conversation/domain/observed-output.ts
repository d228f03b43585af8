import type { ObservedOutput } from './events.ts'
import { PersistentOverlayMap } from './overlay-map.ts'
import {
  requireActivityReferences,
  requireArtifactReferences,
  requireItemReferences,
  requireRunReferences,
} from './references.ts'
import type { ConversationActivity, ConversationRun, ConversationSnapshot } from './snapshot.ts'
import { isTerminalRunStatus } from './status-tests.ts'
import { findLastRunMessage, mergeStreamText, mergeTimelineItem, placeItem, removeItem } from './timeline-merge.ts'
import { canTransitionActivityStatus, canTransitionRunStatus, requireTransition } from './transitions.ts'

const { set } = PersistentOverlayMap

/** Takes in what a run has said, with the records that its item names. */
export function observeOutput(
  snapshot: ConversationSnapshot,
  output: ObservedOutput,
  isTransient: boolean,
): ConversationSnapshot {
  let next = snapshot
  const { item, run, activity, activities = activity ? [activity] : [], artifacts = [] } = output
  for (const each of activities) next = { ...next, activities: storeActivity(next, each) }
  if (run) next = { ...next, runs: storeObservedRun(next, run, output.runMode === 'ensure', isTransient) }
  for (const artifact of artifacts) {
    requireArtifactReferences(next, artifact)
    next = { ...next, artifacts: set(next.artifacts, artifact.id, artifact) }
  }
  requireItemReferences(next, item)
  return { ...next, ...placeOutput(next, output, isTransient) }
}

/** Lays an activity over what is known of it. */
export function storeActivity(
  snapshot: ConversationSnapshot,
  activity: ConversationActivity,
): ConversationSnapshot['activities'] {
  requireActivityReferences(snapshot, activity)
  const { activities } = snapshot
  const stored = activities.get(activity.id)
  if (!stored) return set(activities, activity.id, activity)
  requireTransition(canTransitionActivityStatus, `Activity ${activity.id}`, stored.status, activity.status)
  const metadata = { ...stored.metadata, ...activity.metadata }
  return set(activities, activity.id, { ...stored, ...activity, metadata })
}

function storeObservedRun(
  snapshot: ConversationSnapshot,
  run: ConversationRun,
  isOnlyEnsured: boolean,
  isTransient: boolean,
): ConversationSnapshot['runs'] {
  requireRunReferences(snapshot, run)
  const { runs } = snapshot
  const stored = runs.get(run.id)
  if (!stored) return set(runs, run.id, run)
  if (isOnlyEnsured || (isTransient && isTerminalRunStatus(stored.status))) return runs
  requireTransition(canTransitionRunStatus, `Run ${run.id}`, stored.status, run.status)
  const { startedAt = run.startedAt } = stored
  return set(runs, run.id, { ...stored, ...run, ...(startedAt !== undefined && { startedAt }) })
}

/** Shows the output in the timeline, hides it, or leaves it out when it comes too late. */
function placeOutput(
  snapshot: ConversationSnapshot,
  { item, alreadyStreamed, messagePhase, responsePreviewed, transcriptVisibility, stream, textMode }: ObservedOutput,
  isTransient: boolean,
): Pick<ConversationSnapshot, 'timeline' | 'timelineOrder'> {
  const stored = snapshot.timeline.get(item.id)

  if (transcriptVisibility === 'internal') {
    const shown = alreadyStreamed
      ? findLastRunMessage(snapshot, item.runId, ({ status }) => status === 'streaming')
      : stored
    return shown ? removeItem(snapshot, shown.id) : snapshot
  }

  if (messagePhase === 'interim') {
    const streamed = alreadyStreamed && findLastRunMessage(snapshot, item.runId, ({ provisional }) => !provisional)
    const base = streamed || stored
    const text = (alreadyStreamed && base?.text) || item.text || base?.text || ''
    const merged = mergeTimelineItem(base, { ...item, id: base?.id ?? item.id }, isTransient)
    return placeItem(snapshot, { ...merged, text, status: 'completed', provisional: true })
  }

  if (messagePhase === 'complete' && responsePreviewed && item.text) {
    const preview = findLastRunMessage(
      snapshot,
      item.runId,
      ({ provisional, text }) => provisional === true && text !== '' && item.text.startsWith(text),
    )
    if (preview) {
      const { provisional: _, ...merged } = mergeTimelineItem(preview, { ...item, id: preview.id }, false)
      const placed = placeItem(snapshot, merged)
      return item.id === preview.id ? placed : removeItem(placed, item.id)
    }
  }

  if (stored && stream && messagePhase === 'delta' && stream.recovery && stored.provisional) {
    // The interim answer holds it already.
    const isStale = item.order < stored.order && mergeStreamText(stored.text, item.text, stream) === stored.text
    if (isStale) return snapshot
  }

  const merged = mergeTimelineItem(stored, item, isTransient)
  if (stored && stream) return placeItem(snapshot, { ...merged, text: mergeStreamText(stored.text, item.text, stream) })
  if (stored && textMode === 'append') return placeItem(snapshot, { ...merged, text: stored.text + item.text })
  return placeItem(snapshot, merged)
}
