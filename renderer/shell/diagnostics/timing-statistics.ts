/** How often something was measured, and what came out. */
export interface TimingStatistic {
  count: number
  totalMs: number
  /** Infinite until there is a value. */
  minMs: number
  maxMs: number
  /** The latest values, in no order. */
  samples: number[]
}

const MAX_SAMPLES = 256

export function observeDuration(statistics: Map<string, TimingStatistic>, name: string, durationMs: number): void {
  let statistic = statistics.get(name)
  if (!statistic) statistics.set(name, (statistic = { count: 0, totalMs: 0, minMs: Infinity, maxMs: 0, samples: [] }))
  statistic.samples[statistic.count % MAX_SAMPLES] = durationMs
  statistic.count++
  statistic.totalMs += durationMs
  statistic.minMs = Math.min(statistic.minMs, durationMs)
  statistic.maxMs = Math.max(statistic.maxMs, durationMs)
}

export interface TimingSummary {
  count: number
  totalMs: number
  minMs: number
  maxMs: number
  p50Ms: number
  p95Ms: number
  p99Ms: number
}

export function summarizeTiming({ count, totalMs, minMs, maxMs, samples }: TimingStatistic): TimingSummary {
  const sorted = samples.toSorted((one, other) => one - other)
  /** The smallest value that at least this share of all doesn't exceed. */
  const percentile = (share: number) => roundMilliseconds(sorted[Math.ceil(sorted.length * share) - 1] ?? 0)
  return {
    count,
    totalMs: roundMilliseconds(totalMs),
    minMs: count === 0 ? 0 : roundMilliseconds(minMs),
    maxMs: roundMilliseconds(maxMs),
    p50Ms: percentile(0.5),
    p95Ms: percentile(0.95),
    p99Ms: percentile(0.99),
  }
}

/** To the microsecond. */
export function roundMilliseconds(value: number): number {
  return Math.round(value * 1000) / 1000
}
