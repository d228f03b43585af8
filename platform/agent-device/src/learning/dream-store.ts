import { randomUUID } from 'node:crypto'
import { toBinary } from '@bufbuild/protobuf'
import { DreamState as State } from '@quillstead/agent-protocol/evolution_services'
import { RunWaitReason } from '@quillstead/agent-protocol/run_records'
import {
  type DeviceDirectModelRoute,
  DeviceDirectModelRouteSchema,
  RunStatus,
} from '@quillstead/agent-protocol/runtime'
import type { DreamScheduleInspection } from '@quillstead/growth/dream-schedule'
import type { Ledger } from '../ledger/ledger.ts'
import { SHARED_NOTE } from '../ledger/run-admission.ts'
import type { RunRow } from '../ledger/tables/conversations.ts'
import type { DreamRow } from '../ledger/tables/learning.ts'
import { timeText } from './growth-profile.ts'

/** Dreams, and the finished runs that wait for one. */
export interface DreamStore {
  /** Pending or running. There is one at most. */
  active(): DreamRow | undefined
  /** Newest first, after the given one. */
  list(limit: number, since: number, after?: { createdAt: number; id: string }): DreamRow[]
  schedule(): DreamScheduleInspection
  /** With the newest of the runs that wait. The others count as looked at too. */
  begin(dream: { route: DeviceDirectModelRoute; effort: string; generation: number }): DreamRow
  goOn(dream: DreamRow): DreamRow
  /** Something that will pass came between, or the end of the process. Not for ever. */
  putOff(dream: DreamRow, pauseMs: number, isFailure: boolean): void
  end(dream: DreamRow, state: State.COMPLETED | State.FAILED): void
}

const MAX_RETRIES = 3
const MAX_SOURCES = 20
const DAY_MS = 24 * 60 * 60 * 1000

/** Nobody lets them wait for longer. */
const MAX_AGE_MS = 30 * DAY_MS

/**
 * Answers to the user that were completed since the last dream. Revisions keep up with the clock. Members of a shared
 * project, and whoever writes from a messenger, could have the agent learn what its user never said.
 */
const WAITING_RUNS = `FROM run WHERE kind = 'answer' AND status = ${RunStatus.COMPLETED} AND retracted_seq IS NULL
  AND ended_revision > ?
  AND NOT EXISTS (SELECT 1 FROM occurrence WHERE occurrence.run = run.id)
  AND NOT EXISTS (SELECT 1 FROM channel_message WHERE channel_message.id = run.message)
  AND NOT EXISTS (SELECT 1 FROM note WHERE owner = run.id AND name = '${SHARED_NOTE}')`

const WORKING_RUN = `SELECT 1 FROM run WHERE ended_revision IS NULL
  AND (status <> ${RunStatus.WAITING} OR wait_reason NOT IN (${RunWaitReason.APPROVAL}, ${RunWaitReason.INPUT},
    ${RunWaitReason.RECOVERY_REQUIRED})) LIMIT 1`

export function createDreamStore({ store, now }: Ledger): DreamStore {
  /** A dream that has failed leaves its runs to the next one. */
  function lookedUntil(): number {
    const latest = `SELECT max(looked_until) AS until FROM dream WHERE state = ${State.COMPLETED}`
    return Math.max(store.first<{ until: number | null }>(latest)!.until ?? 0, now() - MAX_AGE_MS)
  }

  const dreams: DreamStore = {
    active: () => store.first<DreamRow>(`SELECT * FROM dream WHERE state IN (${State.PENDING}, ${State.RUNNING})`),

    list: (limit, since, after = { createdAt: Number.MAX_SAFE_INTEGER, id: '' }) =>
      store.all<DreamRow>(
        `SELECT * FROM dream WHERE created_at >= ? AND (created_at, id) < (?, ?)
          ORDER BY created_at DESC, id DESC LIMIT ?`,
        since,
        after.createdAt,
        after.id,
        limit,
      ),

    schedule() {
      const { count, oldest, newest } = store.first<{ count: number; oldest: number | null; newest: number | null }>(
        `SELECT count(*) AS count, min(ended_revision) AS oldest, max(ended_revision) AS newest ${WAITING_RUNS}`,
        lookedUntil(),
      )!
      const starts = 'SELECT created_at AS at FROM dream WHERE generation = 0 AND created_at > ? ORDER BY created_at'
      const last = store.first<{ at: number | null }>('SELECT max(created_at) AS at FROM dream')!.at
      // Revisions may be ahead of a clock that was set back.
      const endText = (revision: number | null): string | null =>
        revision === null ? null : timeText(Math.min(revision, now()))
      return {
        automaticQuotaConsumedAt: store.all<{ at: number }>(starts, now() - DAY_MS).map(({ at }) => timeText(at)),
        pendingSignalCount: BigInt(count),
        pendingSourceRunCount: BigInt(count),
        activeOrdinaryRun: store.first(WORKING_RUN) !== undefined,
        activeDreamJob: dreams.active()?.id ?? null,
        oldestPendingSignalAt: endText(oldest),
        newestPendingSignalAt: endText(newest),
        lastDreamJobCreatedAt: last === null ? null : timeText(last),
      }
    },

    begin: ({ route, effort, generation }) =>
      store.transaction(() => {
        const newest = store.all<RunRow>(
          `SELECT * ${WAITING_RUNS} ORDER BY ended_revision DESC LIMIT ?`,
          lookedUntil(),
          MAX_SOURCES,
        )
        const id = randomUUID()
        store.run(
          `INSERT INTO dream (id, state, retries, generation, route, effort, sources, looked_until, created_at)
            VALUES (?, ?, 0, ?, ?, ?, ?, ?, ?)`,
          id,
          State.RUNNING,
          generation,
          toBinary(DeviceDirectModelRouteSchema, route),
          effort,
          JSON.stringify(newest.map((run) => run.id).reverse()),
          newest[0]?.ended_revision ?? lookedUntil(),
          now(),
        )
        return dreams.active()!
      }),

    goOn({ id }) {
      store.run('UPDATE dream SET state = ?, next_action_at = NULL WHERE id = ?', State.RUNNING, id)
      return dreams.active()!
    },

    putOff(dream, pauseMs, isFailure) {
      const retries = dream.retries + Number(isFailure)
      if (retries > MAX_RETRIES) return dreams.end(dream, State.FAILED)
      store.run(
        'UPDATE dream SET state = ?, retries = ?, next_action_at = ? WHERE id = ?',
        State.PENDING,
        retries,
        now() + pauseMs,
        dream.id,
      )
    },

    end({ id, created_at }, state) {
      const completedAt = state === State.COMPLETED ? Math.max(now(), created_at) : null
      store.run(
        'UPDATE dream SET state = ?, completed_at = ?, next_action_at = NULL WHERE id = ?',
        state,
        completedAt,
        id,
      )
    },
  }
  return dreams
}

export function sourcesOf({ sources }: DreamRow): string[] {
  return JSON.parse(sources) as string[]
}
