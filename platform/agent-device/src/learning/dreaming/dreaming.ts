/*
 * Decides when to dream, and carries a dream through to its end in the ledger. A timer or a ledger
 * event leads to a look, which either yields a dream to work on or the time of the next look. Work
 * reads the runs, asks the model and stores the findings; failures put the dream off or end it. At
 * most one dream is worked on at a time in this process, and its row in the ledger lets a later
 * process take it up again.
 */
import { fromBinary } from '@bufbuild/protobuf'
import { DreamState as State } from '@quillstead/agent-protocol/evolution_services'
import { DeviceDirectModelRouteSchema } from '@quillstead/agent-protocol/runtime'
import { deriveDreamSchedule, MIN_DREAM_SPACING_MINUTES } from '@quillstead/growth/dream-schedule'
import { isChannelMediaType } from '@quillstead/types/channel-messages'
import { yieldToEventLoop } from '@quillstead/desktop-host-storage/yield-to-event-loop'
import type { ContentStore } from '../../content/content-store.ts'
import { DeviceFailure } from '../../failure.ts'
import { createRunTeller } from '../../goals/work-done.ts'
import type { Ledger } from '../../ledger/ledger.ts'
import type { RunReader } from '../../ledger/run-reader.ts'
import type { RunRow } from '../../ledger/tables/conversations.ts'
import type { DreamRow } from '../../ledger/tables/learning.ts'
import { readingCalls } from '../../loop/calls-in-text/reading-calls.ts'
import type { ModelWindows } from '../../loop/context/model-windows.ts'
import type { ModelCalls } from '../../loop/model-calls.ts'
import { foreseen } from '../../loop/run-errors.ts'
import type { DeviceLog } from '../../surroundings.ts'
import { type DreamStore, sourcesOf } from '../dream-store.ts'
import { type GrowthProfiles, timeText } from '../growth-profile.ts'
import type { LearningStore } from '../learning-store.ts'
import { createDream, type DreamSource } from './dream-calls.ts'

/** Looks back on finished runs while nothing else is to be done. Keeps no device alive. */
export interface Dreaming {
  /** Looks whether it is time for a dream. It does so by itself whenever something has happened. */
  look(): void
  /**
   * Resolves once the dream at work has been put off or ended. That still writes to the ledger,
   * which must stay open until then.
   */
  close(): Promise<void>
}

export interface DreamingDependencies {
  ledger: Ledger
  reader: RunReader
  contents: ContentStore
  learning: LearningStore
  dreams: DreamStore
  growth: GrowthProfiles
  models: ModelCalls
  windows: ModelWindows
  log: DeviceLog
}

const MINUTE_MS = 60 * 1000
const SPACING_MS = MIN_DREAM_SPACING_MINUTES * MINUTE_MS
/**
 * Also the longest time for which a change that raises no ledger event can go unnoticed.
 */
const MAX_SLEEP_MS = 10 * MINUTE_MS
/** Several things often happen at once. */
const AFTER_EVENT_MS = 250
const MIN_BYTES = 4000
/** So many of the claims that are known already are told. */
const MAX_KNOWN = 100

export function createDreaming(dependencies: DreamingDependencies): Dreaming {
  const { ledger, reader, contents, learning, dreams, growth, models, windows, log } = dependencies
  const { store, now } = ledger
  const tellRun = createRunTeller(reader, contents)
  const dream = createDream(readingCalls(models, windows))
  const closing = new AbortController()
  let working: Promise<void> | null = null
  let timer: NodeJS.Timeout | undefined
  let hasNews = false

  /** What is to be dreamt now, or when to look again. */
  function next(): DreamRow | number {
    // look calls this only while nothing is being worked on here, so a dream that is still marked
    // as running has been left behind. It counts as a failure, so that a dream which brings the
    // process down each time runs out of retries.
    const active = dreams.active()
    // The process was killed in the middle of it, or couldn't write down how it ended.
    if (active?.state === State.RUNNING) {
      dreams.putOff(active, MINUTE_MS, true)
      return now() + MINUTE_MS
    }
    if (active) return active.next_action_at! <= now() ? dreams.goOn(active) : active.next_action_at!
    const request = growth.openRequest()
    // Infinity means that no time is known. sleep cuts it down to MAX_SLEEP_MS, so another look
    // follows anyway.
    if (!request && !growth.isAutomatic()) return Infinity
    const schedule = dreams.schedule()
    if (schedule.activeOrdinaryRun || schedule.pendingSourceRunCount === 0n) return Infinity
    const route = growth.route()
    if (!route) return Infinity

    const profile = growth.profile()
    const { reasoning_effort: effort } = profile.settings
    const { state, nextExpectedAt } = deriveDreamSchedule(timeText(now()), schedule, [], profile)
    // The spacing holds for requested dreams as well, since it is checked before the request is.
    // Without an earlier dream it is 0 and holds nothing up.
    const earliest = schedule.lastDreamJobCreatedAt ? Date.parse(schedule.lastDreamJobCreatedAt) + SPACING_MS : 0
    if (earliest > now()) return earliest
    // A request needn't wait for the schedule to be ready. Its generation marks the row as
    // requested; 0 marks an automatic one, and the dream store counts just those against the daily
    // quota.
    if (request) return dreams.begin({ route, effort, generation: request.generation })
    const expected = nextExpectedAt === null ? Infinity : Date.parse(nextExpectedAt)
    const isTime = state === 'ready' || (state === 'waiting-sources' && expected <= now())
    return isTime ? dreams.begin({ route, effort, generation: 0 }) : expected
  }

  /** Messages outlast what is known of the messenger that they came from. */
  function isFromChat(run: RunRow): boolean {
    return isChannelMediaType(reader.userMessage(run).message.contentRef!.mediaType)
  }

  async function sourcesFor(row: DreamRow): Promise<DreamSource[]> {
    const sources: DreamSource[] = []
    for (const runId of sourcesOf(row)) {
      // Reading a run is synchronous, so other work gets its turn between two runs.
      await yieldToEventLoop()
      const run = ledger.run(runId)!
      // Checked again here, because a run may have been retracted after the dream began, or
      // between two tries.
      if (run.retracted_seq !== null || isFromChat(run)) continue
      const items = tellRun(run)
      sources.push({ runId, text: items.map(({ text }) => text).join('\n') })
    }
    return sources
  }

  async function work(row: DreamRow): Promise<void> {
    // Route and effort come from the row, so a retry uses what was chosen at the start even if the
    // settings have changed since.
    const route = fromBinary(DeviceDirectModelRouteSchema, row.route)
    const sources = await sourcesFor(row)
    const knownClaims = [...learning.waiting(MAX_KNOWN), ...learning.known(MAX_KNOWN)].map(({ words }) => words.claim)
    // This counts the runs alone. Instructions, known claims and the claims to be tested need room
    // as well.
    let maxBytes = windows.roomOf(route).maxBytes / 2
    for (;;) {
      try {
        const question = { sources, knownClaims, route, effort: row.effort, maxBytes }
        const found = sources.length === 0 ? [] : await dream(question, closing.signal)
        // After closing nothing more is proposed, even if the answer has just arrived.
        closing.signal.throwIfAborted()
        // Findings and end are written together. Otherwise a crash in between would have the same
        // runs dreamt of again, with their findings proposed twice.
        return store.transaction(() => {
          learning.propose(row.id, found)
          dreams.end(row, State.COMPLETED)
        })
      } catch (error) {
        const isTooLong = error instanceof DeviceFailure && error.code === 'MODEL_CONTEXT_EXCEEDED'
        // Starting from 32000 the tries are 32000, 16000, 8000, 4000 and 2000 bytes. 4000 isn't
        // below MIN_BYTES and is halved once more; at 2000 the error is passed on.
        if (!isTooLong || maxBytes < MIN_BYTES) throw error
        maxBytes /= 2
      }
    }
  }

  async function workUntilEnd(row: DreamRow): Promise<void> {
    try {
      await work(row)
    } catch (error) {
      // Closing isn't the dream's fault: the retries stay as they are, and the dream is due at
      // once for the next process.
      if (closing.signal.aborted) return dreams.putOff(row, 0, false)
      const failure = foreseen(error, log)
      log.info('dream_failed', { code: failure.code })
      if (!failure.retryable) return dreams.end(row, State.FAILED)
      // Unless the failure names a pause, it is 1, 4 and then 16 minutes. With 3 retries behind
      // it, putOff ends the dream as failed instead.
      dreams.putOff(row, failure.retryAfterMs ?? MINUTE_MS * 4 ** row.retries, true)
    }
  }

  function sleep(ms: number): void {
    clearTimeout(timer)
    // The upper bound also keeps Infinity away from setTimeout, which would fire almost at once.
    timer = setTimeout(look, Math.min(Math.max(ms, AFTER_EVENT_MS), MAX_SLEEP_MS))
    timer.unref()
  }

  function look(): void {
    hasNews = false
    if (working || closing.signal.aborted) return
    try {
      const found = next()
      if (typeof found === 'number') return sleep(found - now())
      working = workUntilEnd(found)
        // The ledger can't be written. The dream looks like one of a killed process.
        .catch((error: unknown) => void foreseen(error, log))
        .finally(() => {
          working = null
          if (!closing.signal.aborted) sleep(0)
        })
    } catch (error) {
      foreseen(error, log)
      sleep(MINUTE_MS)
    }
  }

  ledger.onEvent(() => {
    // Later events don't push the timer back, or a steady flow of them would put off the look for
    // ever. Events during work can be ignored, because another look follows when it ends.
    if (hasNews || working || closing.signal.aborted) return
    hasNews = true
    sleep(0)
  })

  return {
    look,
    async close() {
      closing.abort()
      clearTimeout(timer)
      await working
    },
  }
}
