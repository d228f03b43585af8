/** The run that answers a command. */
export interface AnswerIdentity {
  conversationId: string
  runId: string
}

export interface FirstTextLatencyPort {
  /** In milliseconds. All times of a sample are of this clock. */
  now(): number | undefined
  record(metric: LatencyMetric, from: number, to: number, identity: AnswerIdentity): void
}

/**
 * Follows an answer from the command to the first text on the screen, and reports each part of the way once, as soon as
 * both of its ends are known. Times that callers pass are those of `now`; without one a call does nothing.
 */
export interface FirstTextLatencySampler {
  /** Without a port nothing is measured. Only the first one counts. */
  configure(port: FirstTextLatencyPort): void
  now(): number | undefined
  /** The command is safe; it was sent at that time. */
  admitted(identity: AnswerIdentity, submittedAt: number | undefined): void
  /** The first text has arrived. */
  received(identity: AnswerIdentity, receivedAt: number | undefined): void
  /** The agent has begun to do something, such as calling a tool. */
  action(identity: AnswerIdentity, receivedAt: number | undefined): void
  /** Whether a text has arrived that hasn't been painted. */
  pending(identity: AnswerIdentity): boolean
  /** That text is in the document now. Answers whether anybody was waiting for it. */
  committed(identity: AnswerIdentity): boolean
  /** The page could paint for the first time since. */
  paintOpportunity(identity: AnswerIdentity): void
}

export type LatencyMetric = (typeof METRICS)[number][0]

type Mark = 'submitted' | 'ack' | 'action' | 'received' | 'dom' | 'paint'

interface Sample {
  identity: AnswerIdentity
  marks: Partial<Record<Mark, number>>
  /** When it was last used. */
  touched: number
  reported: Set<LatencyMetric>
}

const METRICS = [
  ['command_to_durable_ack', 'submitted', 'ack'],
  ['command_to_first_action_received', 'submitted', 'action'],
  ['command_to_first_text_received', 'submitted', 'received'],
  ['first_text_received_to_dom', 'received', 'dom'],
  ['dom_to_paint_opportunity', 'dom', 'paint'],
  ['first_text_received_to_paint_opportunity', 'received', 'paint'],
  ['command_to_paint_opportunity', 'submitted', 'paint'],
] as const satisfies [string, Mark, Mark][]

const MAX_SAMPLES = 64
const STALE_AFTER_MS = 5 * 60 * 1000
const MAX_ID_LENGTH = 256

export function createFirstTextLatencySampler(): FirstTextLatencySampler {
  /** In the order in which they began. */
  const samples = new Map<string, Sample>()
  let port: FirstTextLatencyPort | undefined
  const now = () => port?.now()

  function sampleOf(identity: AnswerIdentity): Sample | undefined {
    const touched = now()
    const ids = [identity.conversationId, identity.runId]
    if (touched === undefined || ids.some((id) => !id || id.length > MAX_ID_LENGTH)) return undefined
    const known = samples.get(keyOf(identity))
    if (known) return Object.assign(known, { touched })
    for (const [key, sample] of samples) if (touched - sample.touched > STALE_AFTER_MS) samples.delete(key)
    for (const key of samples.keys()) if (samples.size >= MAX_SAMPLES) samples.delete(key)
    const sample: Sample = { identity: { ...identity }, marks: {}, touched, reported: new Set() }
    samples.set(keyOf(identity), sample)
    return sample
  }

  /** Marks count once: what comes later is no longer the first. */
  function mark(sample: Sample | undefined, times: Partial<Record<Mark, number>>) {
    if (!sample) return
    const { marks, reported } = sample
    for (const name of Object.keys(times) as Mark[]) marks[name] ??= times[name]
    for (const [metric, from, to] of METRICS) {
      const [start, end] = [marks[from], marks[to]]
      if (start === undefined || end === undefined || end < start || reported.has(metric)) continue
      reported.add(metric)
      try {
        port?.record(metric, start, end, sample.identity)
      } catch {
        // What is measured must not suffer from it.
      }
    }
  }

  function pendingSample(identity: AnswerIdentity): Sample | undefined {
    const sample = samples.get(keyOf(identity))
    const isPending = sample?.marks.received !== undefined && sample.marks.paint === undefined
    return isPending && (now() ?? Infinity) - sample.touched <= STALE_AFTER_MS ? sample : undefined
  }

  return {
    configure: (configured) => void (port ??= configured),
    now,
    admitted(identity, submitted) {
      if (submitted !== undefined) mark(sampleOf(identity), { submitted, ack: now() })
    },
    received(identity, received) {
      if (received !== undefined) mark(sampleOf(identity), { received, action: received })
    },
    action(identity, action) {
      if (action !== undefined) mark(sampleOf(identity), { action })
    },
    pending: (identity) => pendingSample(identity) !== undefined,
    committed(identity) {
      const sample = pendingSample(identity)
      mark(sample, { dom: now() })
      return sample !== undefined
    },
    paintOpportunity(identity) {
      const sample = pendingSample(identity)
      if (sample?.marks.dom !== undefined) mark(sample, { paint: now() })
    },
  }
}

export const firstTextLatencySampler = createFirstTextLatencySampler()

/** The length keeps apart what would read the same when joined. */
function keyOf({ conversationId, runId }: AnswerIdentity): string {
  return `${conversationId.length}:${conversationId}${runId}`
}
