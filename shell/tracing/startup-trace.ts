/** The milestones of one start, tied together by an id that child processes and pages share. */
import { randomUUID } from 'node:crypto'
import { isUuidText } from '@quillstead/types/uuid'

export interface StartupTraceFields {
  startupTraceId: string
  component: string
  /** 1 for the first run of a component, higher after it was started again. */
  generation: number
  state: string
  startedAtMs: number
  /** Whether the milestone lies on the path to a usable window. */
  blocking: boolean
  reasonCode?: string | null
  detail?: string | null
}

export interface StartupTraceEvent {
  readonly schemaVersion: 'quillstead.startup-trace.event.v1'
  readonly startupTraceId: string
  readonly component: string
  readonly generation: number
  readonly state: string
  readonly startedAt: string
  readonly observedAt: string
  readonly durationMs: number
  readonly blocking: boolean
  readonly reasonCode: string | null
  readonly detail: string | null
}

export function resolveStartupTraceId(environment: NodeJS.ProcessEnv = process.env): string {
  const given = environment.QUILLSTEAD_STARTUP_TRACE_ID?.trim() ?? ''
  return isUuidText(given) ? given.toLowerCase() : randomUUID()
}

export function startupTraceEvent(fields: StartupTraceFields, nowMs: number = Date.now()): StartupTraceEvent {
  const { startupTraceId, component, generation, state, startedAtMs, blocking, reasonCode, detail } = fields
  if (!isUuidText(startupTraceId)) throw new TypeError('Startup trace event requires a canonical trace id')
  if (!Number.isSafeInteger(generation) || generation < 1) {
    throw new TypeError('Startup trace event requires a positive generation')
  }
  if (!Number.isFinite(startedAtMs) || startedAtMs > nowMs) {
    throw new TypeError('Startup trace event requires a valid start time')
  }
  return Object.freeze({
    schemaVersion: 'quillstead.startup-trace.event.v1',
    startupTraceId,
    component,
    generation,
    state,
    startedAt: new Date(startedAtMs).toISOString(),
    observedAt: new Date(nowMs).toISOString(),
    durationMs: Math.round(nowMs - startedAtMs),
    blocking,
    reasonCode: reasonCode ?? null,
    detail: detail?.slice(0, 2000) ?? null,
  })
}

export function emitStartupTrace(logger: Pick<Console, 'info'>, event: StartupTraceEvent): StartupTraceEvent {
  logger.info('[startup:trace]', event)
  return event
}

/**
 * Builds and emits the event of a milestone reached now. The system's clock may have been set back since the start
 * time was taken; the milestone then counts as begun now, since a refusal would end the application.
 */
export function traceStartupMilestone(logger: Pick<Console, 'info'>, fields: StartupTraceFields): StartupTraceEvent {
  const nowMs = Date.now()
  const startedAtMs = Math.min(fields.startedAtMs, nowMs)
  return emitStartupTrace(logger, startupTraceEvent({ ...fields, startedAtMs }, nowMs))
}
