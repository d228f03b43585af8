/*
 * Builds the events that are queued and sent. `createTelemetryEvent` checks the name and the
 * sample rate, draws whether the event is kept, has its properties redacted and fills in an
 * outcome that the caller left open. The outcome and the error code are then derived from the
 * name. `describeTelemetryError` prepares the code and class of a thrown value for the options.
 */
import { memberOf } from '../diagnostics/thrown-values.ts'
import { redactProperties, type TelemetryProperties } from './redaction.ts'

/** "client." + area + "." + event, in lower-case letters, digits and "_". */
export type TelemetryEventName = `client.${string}.${string}`

/** As it is stored and sent. */
export interface TelemetryEvent {
  event_id: string
  event_name: string
  event_version: number
  occurred_at: string
  session_id?: string
  run_id?: string
  turn_id?: string
  agent_profile_id?: string
  workspace_id?: string
  release_id?: string
  duration_ms?: number
  success?: boolean
  error_code?: string
  error_class?: string
  sample_rate: number
  properties: TelemetryProperties
  /**
   * The second value wins over the caller's `privacyLevel` as soon as something was redacted.
   */
  privacy_level: 'safe' | 'sensitive_redacted'
}

export interface TelemetryOptions {
  /** Which part of all such events is recorded, above 0 and at most 1. */
  sampleRate?: number
  /** Left out, the name tells it. */
  success?: boolean
  errorCode?: string
  errorClass?: string
  eventVersion?: number
  sessionId?: string
  runId?: string
  turnId?: string
  agentProfileId?: string
  workspaceId?: string
  releaseId?: string
  durationMs?: number
  /**
   * Is sent among the properties as `correlation_id`, cut to 160 characters, in place of a
   * property of that name.
   */
  correlationId?: string
  privacyLevel?: TelemetryEvent['privacy_level']
}

/** Answers nothing when the event falls out of the sample. */
export function createTelemetryEvent(
  name: string,
  properties: TelemetryProperties,
  options: TelemetryOptions,
): TelemetryEvent | undefined {
  const eventName = name.trim()
  if (!EVENT_NAME.test(eventName)) {
    throw new Error(`Telemetry event name must use the canonical client.* taxonomy: ${name}`)
  }
  // The caller's rate comes before the table's, and a name in neither is always recorded.
  const sampleRate = options.sampleRate ?? SAMPLE_RATES.get(eventName) ?? 1
  // Written as a negation so that NaN is refused as well. It stands before the draw, so a wrong
  // rate fails each time and not by chance.
  if (!(sampleRate > 0 && sampleRate <= 1)) throw new Error('Telemetry sample rate must be in (0, 1]')
  if (sampleRate < 1 && Math.random() > sampleRate) return undefined

  const { properties: kept, redacted } = redactProperties(properties)
  const success = options.success ?? successByName(eventName)
  return {
    event_id: createEventId(eventName, options),
    event_name: eventName,
    event_version: options.eventVersion ?? 1,
    occurred_at: new Date().toISOString(),
    session_id: options.sessionId,
    run_id: options.runId,
    turn_id: options.turnId,
    agent_profile_id: options.agentProfileId,
    workspace_id: options.workspaceId,
    release_id: options.releaseId,
    duration_ms: options.durationMs,
    success,
    error_code: options.errorCode ?? (success === false ? failureCodeOf(eventName) : undefined),
    error_class: options.errorClass,
    sample_rate: sampleRate,
    properties: options.correlationId ? { ...kept, correlation_id: options.correlationId.slice(0, 160) } : kept,
    privacy_level: redacted ? 'sensitive_redacted' : (options.privacyLevel ?? 'safe'),
  }
}

/** Tells what kind of error it was, and nothing of its content. */
export function describeTelemetryError(error: unknown): { errorCode: string; errorClass: string } {
  // Anything can be thrown, a string too; such values all get the same code.
  if (!(error instanceof Error)) return { errorCode: 'unknown_error', errorClass: 'UnknownError' }
  const name = String(memberOf(error, 'name') || 'Error')
  // "TypeError" becomes "Type_Error" and then "type_error". A name without Latin letters or digits
  // leaves nothing, hence the fallback.
  return { errorCode: snakeCase(name.replaceAll(/([a-z])([A-Z])/g, '$1_$2')) || 'error', errorClass: name }
}

/**
 * At least two parts must follow "client", so "client.auth" fails and "client.auth.login" passes.
 * The type can't refuse capitals, this does.
 */
const EVENT_NAME = /^client(\.[a-z0-9_]+){2,}$/
const SAMPLE_RATES: ReadonlyMap<string, number> = new Map([
  ['client.conversation.event_lag', 0.1],
  ['client.gateway.backlog', 0.25],
])
const SUCCESSES = ['succeeded', 'completed', 'ready', 'granted', 'connected', 'downloaded', 'started']
const FAILURES = ['failed', 'denied', 'missing']

function successByName(name: string): boolean | undefined {
  // Only the last word counts: "client.auth.login_failed" gives "failed", while
  // "client.route.load" gives "load", which is in neither list and leaves the outcome open.
  const outcome = name.split(/[._]/).at(-1) ?? ''
  return SUCCESSES.includes(outcome) || (FAILURES.includes(outcome) ? false : undefined)
}

/**
 * The ending is added whatever the name ends in: "client.auth.login_failed" gives
 * "auth_login_failed_failed".
 */
function failureCodeOf(name: string): string {
  return `${snakeCase(name.slice('client.'.length))}_failed`
}

/**
 * Runs of other characters shrink to one "_", so at most one is left to cut at either end.
 */
function snakeCase(text: string): string {
  return text
    .replaceAll(/[^a-z0-9]+/gi, '_')
    .replaceAll(/^_|_$/g, '')
    .toLowerCase()
}

let created = 0

function createEventId(name: string, { sessionId = '', runId = '' }: TelemetryOptions): string {
  const now = Date.now()
  const seed = [name, now, sessionId, runId, ++created, crypto.randomUUID()].join('|')
  let hash = 0
  // `Math.imul` and `| 0` keep the sum within 32 bits, where plain numbers would lose their low
  // digits. The hash may be negative until `>>>` makes it unsigned.
  for (let index = 0; index < seed.length; index++) hash = (Math.imul(hash, 31) + seed.charCodeAt(index)) | 0
  return `evt_${hash >>> 0}_${now}`
}
