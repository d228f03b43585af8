/*
 * Turns an event, its place in the log and the surrounding context into one JSON line. Members are
 * copied from fixed lists and checked by kind, so an unlisted member is dropped whatever it holds.
 */
import type { DiagnosticContext, DiagnosticEvent } from './diagnostic-event.ts'

export interface LinePlace {
  occurredAt: string
  bootId: string
  sequence: number
  droppedSinceLastLine: number
}

/** The event as one line of JSON. Members that are absent, or that hold more than a machine word, are left out. */
export function diagnosticLine(place: LinePlace, event: DiagnosticEvent, context: DiagnosticContext): string {
  const { droppedSinceLastLine, ...line } = place
  const fields: Record<string, string | number | boolean> = { ...line }
  if (droppedSinceLastLine > 0) fields.dropped = droppedSinceLastLine
  // The event wins over the context, but a null `accountId` in it leaves the context's in force.
  const source = { ...context, ...withoutAbsent(event) }
  for (const key of WORD_MEMBERS) {
    const value = source[key]
    if (typeof value === 'string' && MACHINE_WORD.test(value)) fields[key] = value
  }
  for (const key of NUMBER_MEMBERS) {
    const value = source[key]
    // JSON would write NaN or Infinity as null, so they are left out. 1.6 becomes 2.
    if (typeof value === 'number' && Number.isFinite(value)) fields[key] = Math.round(value)
  }
  if (source.retryable === true) fields.retryable = true
  return `${JSON.stringify(fields)}\n`
}

/**
 * Excludes spaces, slashes and line breaks: "app_lifecycle" passes, "not found" doesn't.
 */
export const MACHINE_WORD = /^[\w.:@-]{1,160}$/

const WORD_MEMBERS = [
  'scope',
  'source',
  'event',
  'stage',
  'phase',
  'accountId',
  'traceId',
  'invocationId',
  'commandId',
  'requestId',
  'reason',
  'errorName',
  'code',
  'runtimeCode',
  'correlationId',
  'origin',
] as const satisfies readonly (keyof DiagnosticEvent)[]

const NUMBER_MEMBERS = ['elapsedMs', 'httpStatus'] as const satisfies readonly (keyof DiagnosticEvent)[]

/** So that an event's empty member doesn't hide the context's. */
function withoutAbsent(event: DiagnosticEvent): Partial<DiagnosticEvent> {
  // An empty string stays, hides the context's value and then fails `MACHINE_WORD`, so that member
  // is missing.
  return Object.fromEntries(Object.entries(event).filter(([, value]) => value !== undefined && value !== null))
}
