/** One log line for each measured piece of work, safe to hand on: names and short words only, no paths, no texts. */

export const DESKTOP_TIMING_EVENT_PREFIX = '[desktop:timing]'
export const DESKTOP_TIMING_EVENT_SCHEMA = 'quillstead.desktop.timing.v1'

export type TimingLogger = Partial<Pick<Console, 'info' | 'warn'>>
export type TimingExtras = Record<string, unknown>

export interface TimingOptions {
  logger?: TimingLogger
  extras?: TimingExtras
}

export interface DesktopTimingEvent {
  schema: typeof DESKTOP_TIMING_EVENT_SCHEMA
  name: string
  status: 'ok' | 'fail'
  elapsedMs: number
  [extra: string]: string | number | boolean
}

/** Measures an operation; its result or failure passes through unchanged. */
export async function timed<T>(name: string, operation: () => T, options: TimingOptions = {}): Promise<Awaited<T>> {
  const elapsed = stopwatch()
  try {
    const result = await operation()
    writeEvent(name, 'ok', elapsed(), options)
    return result
  } catch (error) {
    writeEvent(name, 'fail', elapsed(), options)
    throw error
  }
}

export function timedSync<T>(name: string, operation: () => T, options: TimingOptions = {}): T {
  const elapsed = stopwatch()
  try {
    const result = operation()
    writeEvent(name, 'ok', elapsed(), options)
    return result
  } catch (error) {
    writeEvent(name, 'fail', elapsed(), options)
    throw error
  }
}

/** For a duration that was measured elsewhere. `extras.failed` makes it a failure. */
export function logTimingEvent(
  name: string,
  elapsedMs: number,
  extras: TimingExtras = {},
  logger: TimingLogger = console,
): DesktopTimingEvent {
  return writeEvent(name, extras.failed === true ? 'fail' : 'ok', elapsedMs, { extras, logger })
}

export function sanitizeTimingExtras(extras: TimingExtras = {}): Record<string, string | number | boolean> {
  const safe: Record<string, string | number | boolean> = {}
  for (const [key, value] of Object.entries(extras)) {
    if (!SAFE_EXTRAS.has(key)) continue
    if (typeof value === 'boolean' || (typeof value === 'number' && Number.isFinite(value))) {
      safe[key] = value
      continue
    }
    const word = String(value ?? '').trim()
    if (SAFE_WORD.test(word)) safe[key] = word
  }
  return safe
}

/** Counts whole milliseconds, whatever happens to the system's clock meanwhile. */
export function stopwatch(): () => number {
  const startedAt = performance.now()
  return () => Math.round(performance.now() - startedAt)
}

const SAFE_EXTRAS = new Set([
  'attempts',
  'contended',
  'failed',
  'lastStaleReason',
  'lockOwner',
  'mode',
  'phase',
  'pid',
  'port',
  'reason',
])
const SAFE_WORD = /^[A-Za-z0-9._:-]{1,80}$/
const SAFE_NAME = /^[a-z0-9][a-z0-9._-]{0,119}$/

function writeEvent(
  name: string,
  status: DesktopTimingEvent['status'],
  elapsedMs: number,
  { extras, logger = console }: TimingOptions,
): DesktopTimingEvent {
  const event: DesktopTimingEvent = {
    schema: DESKTOP_TIMING_EVENT_SCHEMA,
    name: SAFE_NAME.test(name) ? name : 'invalid',
    status,
    elapsedMs: Number.isFinite(elapsedMs) ? Math.max(0, elapsedMs) : 0,
    ...sanitizeTimingExtras(extras),
  }
  if (status === 'ok') logger.info?.(DESKTOP_TIMING_EVENT_PREFIX, event)
  else logger.warn?.(DESKTOP_TIMING_EVENT_PREFIX, event)
  return event
}
