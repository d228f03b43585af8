import { abortableRead, throwIfReadAborted } from '../../shell/support/abortable-read.ts'
import { AgentRuntimeSseLivenessError, AgentRuntimeSseObservationInterruptedError } from '../port/errors.ts'

type ByteReader = ReadableStreamDefaultReader<Uint8Array>

const MAX_TICK_MS = 5000
/** A timer that fires later than this has slept with its computer. */
const MAX_TIMER_LAG_MS = 1000

/** Waits for the next piece of a stream, but not longer than the time-out. */
export async function readChunkWithLiveness(
  reader: ByteReader,
  streamName: string,
  timeoutMs: number,
  signal: AbortSignal,
): Promise<Awaited<ReturnType<ByteReader['read']>>> {
  throwIfReadAborted(signal)
  const watchdog = startWatchdog(streamName, timeoutMs)
  try {
    return await abortableRead(Promise.race([reader.read(), watchdog.alarm]), signal)
  } finally {
    watchdog.stop()
  }
}

function startWatchdog(streamName: string, timeoutMs: number): { alarm: Promise<never>; stop(): void } {
  const { promise: alarm, reject } = Promise.withResolvers<never>()
  const elapsed = startClock()
  let timer = arm(timeoutMs)

  function arm(remaining: number) {
    const tick = Math.min(MAX_TICK_MS, Math.max(1, remaining))
    const sinceArming = startClock()
    return setTimeout(() => {
      const lag = sinceArming() - tick
      if (lag > MAX_TIMER_LAG_MS) reject(new AgentRuntimeSseObservationInterruptedError(streamName, lag))
      else if (elapsed() >= timeoutMs) reject(new AgentRuntimeSseLivenessError(streamName, timeoutMs))
      else timer = arm(timeoutMs - elapsed())
    }, tick)
  }

  return { alarm, stop: () => clearTimeout(timer) }
}

/** Milliseconds since now. One of the two clocks stops while some computers sleep, the other can be set. */
function startClock(): () => number {
  const wallStart = Date.now()
  const start = performance.now()
  return () => Math.max(Date.now() - wallStart, performance.now() - start)
}
