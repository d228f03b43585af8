import { MACHINE_WORD } from './diagnostic-line.ts'

/** Milliseconds since 1970, both included. */
export interface ReportSpan {
  from: number
  to: number
}

export interface ReportLines {
  /** Lines of JSON, oldest first. */
  lines: string[]
  /** How many within the span say something that isn't known to be harmless. */
  leftOut: number
}

/** What a report may hold of a log: what lies in that time, and of that only what is known to be harmless. */
export function reportLines(log: string, { from, to }: ReportSpan): ReportLines {
  const lines: string[] = []
  let leftOut = 0
  let isWithin = false
  for (const line of log.split('\n')) {
    if (line === '') continue
    const record = parseRecord(line)
    const time = Date.parse(String(record?.occurredAt ?? record?.time))
    // What a dying process prints has no time; it belongs to the event before it.
    if (!Number.isNaN(time)) isWithin = from <= time && time <= to
    if (!isWithin) continue
    if (record) lines.push(JSON.stringify(harmlessPart(record)))
    else leftOut++
  }
  return { lines, leftOut }
}

/** By its form alone a key or the name of a file would be a machine word too, so members need their place here. */
const HARMLESS_MEMBERS = [
  'occurredAt',
  'time',
  'bootId',
  'runtimeInstanceId',
  'pid',
  'sequence',
  'dropped',
  'level',
  'scope',
  'source',
  'event',
  'stage',
  'phase',
  'method',
  'traceId',
  'invocationId',
  'commandId',
  'requestId',
  'correlationId',
  'reason',
  'error',
  'errorName',
  'code',
  'runtimeCode',
  'retryable',
  'status',
  'httpStatus',
  'elapsedMs',
  'origin',
] as const

type LogRecord = Partial<Record<string, unknown>>

function harmlessPart(record: LogRecord): LogRecord {
  const kept: LogRecord = {}
  for (const name of HARMLESS_MEMBERS) {
    const value = record[name]
    const isWord = typeof value === 'string' && MACHINE_WORD.test(value)
    if (isWord || typeof value === 'number' || typeof value === 'boolean') kept[name] = value
  }
  if (Array.isArray(record.at)) kept.at = record.at.flatMap(framePosition)
  return kept
}

/** Of a stack frame the file without its folder, and the position. */
function framePosition(frame: unknown): string[] {
  const [, position] = /([\w.-]+:\d+:\d+)\)?$/.exec(String(frame)) ?? []
  return position ? [position] : []
}

function parseRecord(line: string): LogRecord | null {
  try {
    const value: unknown = JSON.parse(line)
    return typeof value === 'object' && !Array.isArray(value) ? value : null
  } catch {
    return null
  }
}
