/** Answers what was measured, or nothing to have the whole call timed. */
export type Measured = () => Promise<number | void> | number | void

export interface Benchmark {
  name: string
  run: Measured
  /** Runs in turn with it, so that both meet the same machine. */
  peer?: { name: string; run: Measured }
  rounds?: number
  /** Of what is measured: milliseconds, as long as nothing else is said. */
  unit?: 'ms' | 'MB'
  limit?: {
    /** Times the peer's median. */
    ratio?: number
    /** Above the peer's median. */
    added?: number
    median?: number
    /** For every single run. */
    longest?: number
  }
}

export interface Outcome {
  report: string
  withinLimits: boolean
}

/** What `*.bench.ts` files get: they call it once for each thing that they measure. */
export type Measure = (benchmark: Benchmark) => Promise<void>

export async function measure(benchmark: Benchmark): Promise<Outcome> {
  const { name, run, peer, rounds = 15, unit = 'ms', limit = {} } = benchmark
  const times: number[] = []
  const peerTimes: number[] = []
  // The first round only warms up.
  for (let round = 0; round <= rounds; round++) {
    const time = await timeOf(run)
    const peerTime = peer && (await timeOf(peer.run))
    if (round === 0) continue
    times.push(time)
    if (peerTime !== undefined) peerTimes.push(peerTime)
  }

  const amount = (value: number): string => `${value < 10 ? value.toFixed(2) : Math.round(value)} ${unit}`
  const own = median(times)
  const longest = Math.max(...times)
  const lines = [`${name}: ${amount(own)}, at worst ${amount(longest)}`]
  const exceeded: string[] = []
  const hold = (value: number, highest: number | undefined, text: (value: number) => string) => {
    if (highest !== undefined && value > highest) exceeded.push(`${text(value)}, allowed are ${text(highest)}`)
  }
  hold(own, limit.median, amount)
  hold(longest, limit.longest, amount)
  if (peer) {
    const other = median(peerTimes)
    lines.push(
      `${peer.name}: ${amount(other)}`,
      `${(own / other).toFixed(2)} times as ${unit === 'ms' ? 'long' : 'much'}`,
    )
    hold(own / other, limit.ratio, (ratio) => `${ratio.toFixed(2)} times`)
    hold(own - other, limit.added, (added) => `${amount(added)} more`)
  }
  const report = [
    lines.join(' | '),
    ...exceeded.map((text) => `  Too ${unit === 'ms' ? 'slow' : 'much'}: ${text}`),
  ].join('\n')
  return { report, withinLimits: exceeded.length === 0 }
}

async function timeOf(run: Measured): Promise<number> {
  const start = performance.now()
  const told = await run()
  return told ?? performance.now() - start
}

function median(values: number[]): number {
  const sorted = values.toSorted((a, b) => a - b)
  const middle = sorted.length / 2
  return (sorted[Math.floor(middle)]! + sorted[Math.ceil(middle) - 1]!) / 2
}
