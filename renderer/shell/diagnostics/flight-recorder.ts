/*
 * Collects records, counters and durations in memory and hands out copies of them as a snapshot. A
 * record is counted, has its identifiers hashed, may be dropped by sampling, and is then stripped
 * of labels and metrics that don't look like short words or finite numbers. Durations feed the
 * statistics, and slow ones also leave a warning by the same way as other records. All of this
 * state belongs to one recorder and lasts until `reset`.
 */
import { hashIdentity, type FlightIdentity } from './diagnostic-identity.ts'
import {
  observeDuration,
  roundMilliseconds,
  summarizeTiming,
  type TimingStatistic,
  type TimingSummary,
} from './timing-statistics.ts'

export type { FlightIdentity } from './diagnostic-identity.ts'

export type FlightSeverity = 'info' | 'warning' | 'error'

interface FlightDetails {
  severity?: FlightSeverity
  identity?: FlightIdentity
  /** Short words that classify: an outcome, a code, the type of an event. */
  labels?: Readonly<Record<string, string>>
  metrics?: Readonly<Record<string, number>>
  eventSequence?: number
  sourceSequence?: number
}

export interface FlightRecord extends FlightDetails {
  /** What happened, such as "conversation.load.start". */
  stage: string
  /** Of stages that pass many times a second only some records are kept, unless they are kept "always". */
  retain?: 'always' | 'sampled'
}

export interface TimingOptions extends FlightDetails {
  stage?: string
  /** From here on the stage leaves a warning. */
  slowThresholdMs?: number
}

export type SpanOptions = TimingOptions & { stage: string }
export type SpanEnd = Pick<FlightRecord, 'severity' | 'labels' | 'metrics' | 'retain'>

export interface FlightRecorderEntry {
  recordId: number
  /** Milliseconds since the epoch. */
  occurredAt: number
  /** Milliseconds on the page's clock. */
  monotonicAt: number
  stage: string
  severity: FlightSeverity
  identity: Record<string, string>
  labels: Record<string, string>
  metrics: Record<string, number>
  eventSequence?: number
  sourceSequence?: number
}

export interface FlightRecorderSnapshot {
  schema: 'quillstead.conversation-flight-recorder.v1'
  capturedAt: number
  capacity: number
  /** Those that had to make room for later ones. */
  droppedRecords: number
  /**
   * Stages are counted here even when sampling left out their records, so these numbers can exceed
   * the records kept.
   */
  counters: Record<string, number>
  timings: Record<string, TimingSummary>
  records: FlightRecorderEntry[]
  privacy: 'content_free_hashed_identifiers'
}

/**
 * Remembers what conversations went through, without anything of what was said. It is called for every event, and
 * never throws.
 */
export interface FlightRecorder {
  record(record: FlightRecord): void
  observeTiming(name: string, durationMs: number, options?: TimingOptions): void
  /** Answers how to end the span, which gives its duration. */
  startSpan(name: string, options: SpanOptions): (end?: SpanEnd) => number
  increment(name: string): void
  buildSnapshot(): FlightRecorderSnapshot
  reset(): void
}

const MAX_RECORDS = 500
const SAMPLING_INTERVAL_MS = 1000
/**
 * A size from which old keys are tidied away, not a hard limit: keys younger than the sampling
 * interval stay.
 */
const MAX_SAMPLING_KEYS = 1000
const SAMPLED_STAGES: ReadonlySet<string> = new Set([
  'conversation.event.received',
  'conversation.event.projected',
  'conversation.snapshot.built',
  'conversation.publish.complete',
  'runtime.long_task.heartbeat',
  'renderer.timeline.commit',
])

export function createFlightRecorder(): FlightRecorder {
  const records: FlightRecorderEntry[] = []
  const counters = new Map<string, number>()
  const timings = new Map<string, TimingStatistic>()
  /** When a stage of a run last left a record, the oldest first. */
  const lastKept = new Map<string, number>()
  let droppedRecords = 0
  let nextRecordId = 1

  function increment(name: string) {
    counters.set(name, (counters.get(name) ?? 0) + 1)
  }

  function keep(record: FlightRecord) {
    const { stage, severity = 'info', retain } = record
    // Comes before the sampling, so that the count is of everything that happened.
    increment(`stage.${stage}`)
    const now = performance.now()
    const identity = hashIdentity(record.identity)
    if (SAMPLED_STAGES.has(stage)) {
      // Built from hashes, so each run of a conversation is sampled apart from the others; records
      // without an identity share one key per stage.
      const key = `${stage}:${identity.conversation ?? ''}:${identity.run ?? ''}`
      const isRecent = now - (lastKept.get(key) ?? -Infinity) < SAMPLING_INTERVAL_MS
      // With infos at 0, 400 and 1000 ms, the first and last are kept and the second is only
      // counted. Warnings, errors and "always" get through at any time, and they too restart the
      // interval.
      if (isRecent && severity === 'info' && retain !== 'always') return increment(`sampled.${stage}`)
      rememberKept(key, now)
    }
    records.push({
      recordId: nextRecordId++,
      occurredAt: Date.now(),
      monotonicAt: roundMilliseconds(now),
      stage,
      severity,
      identity,
      labels: selectDetails(record.labels, isShortWord, MAX_LABELS),
      metrics: selectDetails(record.metrics, Number.isFinite),
      ...sequenceOf(record, 'eventSequence'),
      ...sequenceOf(record, 'sourceSequence'),
    })
    // The 501st record pushes out the oldest. Only these count as dropped, not those that sampling
    // left out.
    if (records.length <= MAX_RECORDS) return
    records.shift()
    droppedRecords++
  }

  function rememberKept(key: string, now: number) {
    // Setting a known key would leave it at its old place in the map. Deleting it first moves it
    // to the end, which keeps the oldest in front.
    lastKept.delete(key)
    lastKept.set(key, now)
    for (const [oldest, keptAt] of lastKept) {
      // The keys are in order of time, so at the first recent one the search can end: all behind
      // it are at least as recent.
      if (lastKept.size <= MAX_SAMPLING_KEYS || now - keptAt < SAMPLING_INTERVAL_MS) return
      lastKept.delete(oldest)
    }
  }

  function observe(name: string, durationMs: number, options: TimingOptions) {
    // An unfit name or duration is ignored altogether, with no statistic, counter or warning.
    if (!TIMING_NAME.test(name) || !Number.isFinite(durationMs)) return
    observeDuration(timings, name, durationMs)
    increment(`timing.${name}`)
    // No finite duration reaches Infinity, so without a threshold there is never a warning.
    const { stage, slowThresholdMs = Infinity, labels, metrics } = options
    if (!stage || durationMs < slowThresholdMs) return
    // With a threshold of 200, a duration of 250 leaves a warning and one of 199 none. The
    // caller's labels may replace the reason code, but the measured duration wins over a metric of
    // the same name.
    keep({
      ...options,
      stage,
      severity: 'warning',
      labels: { reasonCode: 'slow_stage', ...labels },
      metrics: { ...metrics, durationMs },
      retain: 'always',
    })
  }

  return {
    increment,
    record: (record) => undisturbed(() => keep(record)),
    observeTiming: (name, durationMs, options = {}) => undisturbed(() => observe(name, durationMs, options)),

    startSpan(name, options) {
      const startedAt = performance.now()
      // The defaults let a span be ended without arguments. Nothing remembers that it has ended,
      // so each call measures from the same start and records again.
      return ({ severity, labels, metrics, retain } = {}) => {
        const durationMs = Math.max(0, performance.now() - startedAt)
        undisturbed(() => {
          const span = {
            ...options,
            labels: { ...options.labels, ...labels },
            metrics: { ...options.metrics, ...metrics },
          }
          // A slow span leaves two records: the warning from here and then its regular end, which
          // sampling may still leave out.
          observe(name, durationMs, span)
          // The severity comes from the end alone; one given at the start is overwritten, and
          // without any it is "info".
          keep({ ...span, severity, retain, metrics: { ...span.metrics, durationMs } })
        })
        return durationMs
      }
    },

    buildSnapshot: () => ({
      schema: 'quillstead.conversation-flight-recorder.v1',
      capturedAt: Date.now(),
      capacity: MAX_RECORDS,
      droppedRecords,
      counters: Object.fromEntries(counters),
      timings: Object.fromEntries([...timings].map(([name, statistic]) => [name, summarizeTiming(statistic)])),
      records: records.map((entry) => ({
        ...entry,
        identity: { ...entry.identity },
        labels: { ...entry.labels },
        metrics: { ...entry.metrics },
      })),
      privacy: 'content_free_hashed_identifiers',
    }),

    reset() {
      records.length = 0
      for (const memory of [counters, timings, lastKept]) memory.clear()
      droppedRecords = 0
      nextRecordId = 1
    },
  }
}

/**
 * The constants below have no value yet at this point. That works because creating a recorder
 * doesn't read them; only recording does.
 */
export const conversationFlightRecorder = createFlightRecorder()

const TIMING_NAME = /^[a-z][\w.]{0,95}$/i
const SHORT_WORD = /^[\w.:-]{1,64}$/
const MAX_LABELS = 12

/** Nothing that is measured may fail for being measured. */
function undisturbed(measure: () => void): void {
  try {
    measure()
  } catch {
    // One record less.
  }
}

const isShortWord = (value: unknown) => typeof value === 'string' && SHORT_WORD.test(value)

/** Leaves out whatever could be somebody's words. */
function selectDetails<Value>(
  details: Readonly<Record<string, Value>> = {},
  isFit: (value: unknown) => boolean,
  limit = Infinity,
): Record<string, Value> {
  // Names are checked as well as values, since a name could also carry text.
  const fit = Object.entries(details).filter(([name, value]) => isShortWord(name) && isFit(value))
  // The limit applies after the filter, so unfit entries don't use up places.
  return Object.fromEntries(fit.slice(0, limit))
}

function sequenceOf(record: FlightRecord, name: 'eventSequence' | 'sourceSequence') {
  const sequence = record[name]
  // Spreading `false` adds nothing, so a sequence that is missing or not finite leaves no field at
  // all; 7.9 becomes 7.
  return Number.isFinite(sequence) && { [name]: Math.floor(sequence!) }
}
