/*
 * Keeps automations as rows of the ledger, with the definition as protobuf bytes and the next run
 * in a column of its own. Definitions pass usableDefinition before they are written. Edits and
 * changes of status raise the revision, by which a request based on an older state is noticed.
 * Each writing method works in one transaction, so the row, its next run and its occurrences
 * change together or not at all.
 */
import { randomUUID } from 'node:crypto'
import { create, equals, toBinary } from '@bufbuild/protobuf'
import {
  type AutomationGoalDefinition,
  AutomationGoalDefinitionSchema,
  AutomationGoalStatus as Status,
  AutomationOccurrenceStatus,
  AutomationScheduleSchema,
} from '@quillstead/agent-protocol/local_runtime'
import type { Ledger } from '../ledger/ledger.ts'
import { takeBackOccurrences } from '../ledger/occurrence-rows.ts'
import type { AutomationRow, OccurrenceRow } from '../ledger/tables/automations.ts'
import { refuse, usableDefinition } from './automation-definition.ts'
import { dueAfter } from './due-times.ts'
import { definitionOf, type Occurrences } from './occurrences.ts'

/**
 * What the user has the agent do again and again. Refusals carry a reason. Whoever names a revision must have seen the
 * user's latest change.
 */
export interface AutomationStore {
  /** Newest first. */
  all(): AutomationRow[]
  require(id: string): AutomationRow
  create(definition: AutomationGoalDefinition | undefined, isActive: boolean): AutomationRow
  replace(id: string, definition: AutomationGoalDefinition | undefined, revision?: bigint): AutomationRow
  /** Pausing takes back what hasn't begun. A run under way goes on. */
  setActive(id: string, isActive: boolean, revision?: bigint): AutomationRow
  /** Takes back what hasn't begun, too. */
  remove(id: string): void
  runNow(id: string): OccurrenceRow
}

export function createAutomationStore({ store, now }: Ledger, occurrences: Occurrences): AutomationStore {
  // Has to be called in the transaction that writes, so that no other change comes between check
  // and write. Without a revision only the existence is checked.
  function requireSeen(id: string, revision: bigint | undefined): AutomationRow {
    const automation = automations.require(id)
    if (revision !== undefined && revision !== BigInt(automation.revision)) {
      refuse('changed', 'This automation has changed in the meantime')
    }
    return automation
  }

  /** A single time that has just passed still counts, as it would if the computer had slept, but only once. */
  function firstRun(definition: AutomationGoalDefinition, id = ''): number {
    const next = dueAfter(definition, now())
    if (next !== null) return next
    const { schedule, latenessWindowMillis } = definition
    if (schedule?.schedule.case !== 'onceAtUnixMs') return refuse('never', 'This day never comes')
    const time = Number(schedule.schedule.value)
    // An occurrence without a run, such as a skipped one, doesn't use up the time.
    const begun = 'SELECT 1 FROM occurrence WHERE automation = ? AND scheduled_at = ? AND run IS NOT NULL'
    // With a window of 86400000 ms, a time of ten hours ago is still due and is returned as it is,
    // in the past. One of 24 hours and 1 ms ago is refused.
    const isStillDue = now() - time <= Number(latenessWindowMillis) && !store.first(begun, id, time)
    return isStillDue ? time : refuse('past', 'This time has passed')
  }

  // Writes the row with the given part laid over it. The revision is counted up from the row
  // passed in, so that row has to be read in the same transaction.
  function change(automation: AutomationRow, part: Partial<AutomationRow>): AutomationRow {
    const { id, revision, status, definition, next_run_at } = { ...automation, ...part }
    store.run(
      `UPDATE automation SET revision = ?, status = ?, definition = ?, next_run_at = ?, updated_at = ? WHERE id = ?`,
      revision + 1,
      status,
      definition,
      next_run_at,
      now(),
      id,
    )
    return automations.require(id)
  }

  const automations: AutomationStore = {
    all: () => store.all<AutomationRow>('SELECT * FROM automation ORDER BY created_at DESC, id'),

    require(id) {
      const automation = store.first<AutomationRow>('SELECT * FROM automation WHERE id = ?', id)
      // Throws for an unknown id, so callers go on with a row and needn't look for null.
      return automation ?? refuse('gone', 'This automation does not exist on this device')
    },

    create: (definition, isActive) =>
      store.transaction(() => {
        const usable = usableDefinition(definition, now())
        const id = randomUUID()
        store.run(
          `INSERT INTO automation (id, revision, status, definition, next_run_at, created_at, updated_at)
            VALUES (?1, 1, ?2, ?3, ?4, ?5, ?5)`,
          id,
          isActive ? Status.ACTIVE : Status.PAUSED,
          toBinary(AutomationGoalDefinitionSchema, usable),
          isActive ? firstRun(usable) : null,
          now(),
        )
        return automations.require(id)
      }),

    replace: (id, definition, revision) =>
      store.transaction(() => {
        const automation = requireSeen(id, revision)
        const usable = usableDefinition(definition, now())
        const bytes = toBinary(AutomationGoalDefinitionSchema, usable)
        // An edit doesn't set a resting automation going. One that was completed becomes paused,
        // and its timing is worked out when it is activated.
        if (automation.status !== Status.ACTIVE) return change(automation, { status: Status.PAUSED, definition: bytes })
        // What is due just now isn't lost with a new name.
        const isSameTime = hasSameTiming(definitionOf(automation), usable)
        // If a daily run of 08:00 is still unclaimed at 08:01, working it out anew would give
        // 08:00 of the next day and drop today's.
        const next_run_at = isSameTime ? automation.next_run_at : firstRun(usable)
        return change(automation, { definition: bytes, next_run_at })
      }),

    setActive: (id, isActive, revision) =>
      store.transaction(() => {
        const automation = requireSeen(id, revision)
        // Asking for the state that it has already leaves the revision alone. A completed
        // automation counts as not active, so pausing it changes nothing and it stays completed.
        if (isActive === (automation.status === Status.ACTIVE)) return automation
        if (isActive) {
          // The id lets firstRun see whether a single time has had its run, so that activating
          // doesn't repeat it.
          return change(automation, { status: Status.ACTIVE, next_run_at: firstRun(definitionOf(automation), id) })
        }
        // In one transaction with the pause, so that no occurrence is left to be claimed for an
        // automation that rests.
        takeBackOccurrences(store, id, now())
        return change(automation, { status: Status.PAUSED, next_run_at: null })
      }),

    remove: (id) =>
      store.transaction(() => {
        automations.require(id)
        takeBackOccurrences(store, id, now())
        store.run('DELETE FROM automation WHERE id = ?', id)
        // Such as what the user has allowed it.
        store.run('DELETE FROM note WHERE owner = ?', id)
      }),

    runNow: (id) =>
      store.transaction(() => {
        automations.require(id)
        const open = occurrences.open(id)
        const waiting = open.find(({ status }) => status === AutomationOccurrenceStatus.QUEUED)
        // Any open occurrence besides one that is queued stands in the way. The queued one is
        // hurried instead of getting a second beside it.
        if (open.some((one) => one !== waiting)) refuse('running', 'This automation is running already')
        return waiting ? occurrences.hurry(waiting) : occurrences.add(id, now(), true)
      }),
  }
  return automations
}

function hasSameTiming(one: AutomationGoalDefinition, other: AutomationGoalDefinition): boolean {
  // Building both as full messages lets equals compare them field by field, a missing schedule
  // included. The zone is compared apart, since the same rule means another moment in another
  // zone.
  const [before, after] = [one, other].map(({ schedule }) => create(AutomationScheduleSchema, schedule))
  return one.timezone === other.timezone && equals(AutomationScheduleSchema, before!, after!)
}
