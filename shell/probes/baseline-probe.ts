/*
 * Times a cold start and reports it once, as a prefixed line of JSON and to a callback. The start
 * is given or fixed when the probe is created, the end when `rendererReady` is first called. With
 * the environment switch off, that call does nothing and returns null.
 */
import { WINDOW_HOST_NAME } from '../host/host-name.ts'

export const QUILLSTEAD_VNEXT_BASELINE_EVENT_SCHEMA = 'quillstead.desktop.vnext-baseline.event.v1'
export const QUILLSTEAD_VNEXT_BASELINE_EVENT_PREFIX = '[quillstead-vnext-baseline]'

export interface BaselineProbeOptions {
  env?: NodeJS.ProcessEnv
  startedAtMs?: number
  now?: () => number
  platform?: string
  arch?: string
  pid?: number
  hostVersion?: string
  write?: (line: string) => void
  onComplete?: (event: BaselineEvent) => void
}

export interface BaselineProbe {
  readonly enabled: boolean
  /** Reports the first readiness, and null from then on or when the probe is off. */
  rendererReady(metadata?: RendererMetadata): BaselineEvent | null
}

export interface RendererMetadata {
  channel?: string
  width?: number
  height?: number
}

export interface BaselineEvent {
  schema: typeof QUILLSTEAD_VNEXT_BASELINE_EVENT_SCHEMA
  metric: 'cold_start_renderer_ready'
  duration_ms: number
  started_at_ms: number
  completed_at_ms: number
  platform: string
  arch: string
  pid: number
  /** The host's version. */
  [WINDOW_HOST_NAME]: string
  channel: string
  window: { width: number; height: number }
}

/** Measures a cold start, from the first line of the shell until the page shows something. */
export function createQuillsteadVNextBaselineProbe({
  env = process.env,
  now = Date.now,
  startedAtMs: givenStart = now(),
  platform = process.platform,
  arch = process.arch,
  pid = process.pid,
  hostVersion = 'unknown',
  write = (line) => process.stdout.write(`${line}\n`),
  onComplete = () => {},
}: BaselineProbeOptions = {}): BaselineProbe {
  const enabled = env.QUILLSTEAD_VNEXT_BASELINE === '1'
  // Without a usable start the moment of creation counts, and whatever ran before that is missing
  // from the duration.
  const startedAtMs = Number.isFinite(givenStart) ? givenStart : now()
  let completed = false

  return Object.freeze({
    enabled,
    rendererReady({ channel, width = 0, height = 0 }: RendererMetadata = {}) {
      if (!enabled || completed) return null
      // Set before anything is written, so a second call gets null even if the writing or the
      // callback throws.
      completed = true
      const observedAtMs = now()
      // A clock that gives no finite number ends the measurement at its start, with a duration of
      // 0.
      const completedAtMs = Number.isFinite(observedAtMs) ? observedAtMs : startedAtMs
      // Start 1000 and end 900, after the clock was set back, give a duration of 0, while both
      // times are reported as read.
      const event: BaselineEvent = {
        schema: QUILLSTEAD_VNEXT_BASELINE_EVENT_SCHEMA,
        metric: 'cold_start_renderer_ready',
        duration_ms: Math.max(0, completedAtMs - startedAtMs),
        started_at_ms: startedAtMs,
        completed_at_ms: completedAtMs,
        platform,
        arch,
        pid,
        [WINDOW_HOST_NAME]: hostVersion,
        channel: channel || 'unknown',
        window: { width, height },
      }
      write(`${QUILLSTEAD_VNEXT_BASELINE_EVENT_PREFIX} ${JSON.stringify(event)}`)
      onComplete(event)
      return event
    },
  })
}
