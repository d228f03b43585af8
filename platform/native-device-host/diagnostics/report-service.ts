/*
 * Answers a page's calls about diagnostic reports by looking up the operation by name and running
 * it on one report held in memory. Collecting fixes a time span, flushes the recorder, packs the
 * logs into a ZIP and holds the result; reading, saving and status then work on that copy.
 * Collect, export and request pass through `alone`, which admits one at a time and gives it an
 * abort signal, while the others answer at once. Cancelling or closing aborts the running work and
 * drops the held report, so a page has to collect again afterwards.
 */
import { randomUUID } from 'node:crypto'
import os from 'node:os'
import { replaceFile } from '@quillstead/desktop-host-storage/durable-files'
import type { AnswerOf, Given } from '@quillstead/types/desktop-commands'
import type { DiagnosticOperations, DiagnosticReport, DiagnosticRequest } from '@quillstead/types/diagnostic-reports'
import { ownMember } from '@quillstead/types/json-object'
import { DeviceHostError } from '../errors.ts'
import type { DeviceRuntimeStatus } from '../runtime/device-status.ts'
import type { RecorderHealth } from './recorder.ts'
import type { ReportSpan } from './report-lines.ts'

export interface DiagnosticServiceOptions {
  bootId: string
  /** When this process began. */
  startedAt: number
  recorderHealth: () => RecorderHealth
  product: string
  version: string
  build: string
  /**
   * Asked anew at each send, since another account may have signed in after the report was
   * collected.
   */
  account: () => string | null
  /**
   * Awaited before the logs are read, so that events still waiting in memory get into the report.
   */
  flush: () => Promise<void>
  request: (command: object, signal: AbortSignal) => Promise<{ status: number; data: unknown }>
  deviceStatus: () => DeviceRuntimeStatus | null
  /** Answers the chosen path, or null when the user cancels. */
  saveDialog: (defaultName: string) => Promise<string | null>
  /** The newest file of each log first. */
  sources: () => readonly DiagnosticSource[]
  now?: () => number
}

export interface DiagnosticSource {
  /**
   * Chooses the file of the archive that the lines go to, so several paths with the same value end
   * up in one file.
   */
  source: 'desktop' | 'runtime'
  path: string
}

export interface DiagnosticService {
  call(request: Received): Promise<AnswerOf<'desktop_diagnostic_report'>>
  /** Ends what runs and drops a collected report, also when the user signs out; the next call begins afresh. */
  close(): Promise<void>
}

/** The page's, of which any field may be missing or hold anything. */
type Received = { readonly [Field in KeyOfAny<DiagnosticRequest>]?: unknown }
/**
 * A plain `keyof` of a union gives just the keys that its members share. The conditional type
 * spreads over the members and so gathers the keys of each.
 */
type KeyOfAny<Union> = Union extends unknown ? keyof Union : never

/** The shell itself answers "bind". */
type Operations = {
  /**
   * Mapping over the operations makes the compiler demand a handler for each one except `bind`, so
   * a new operation can't be forgotten here.
   */
  readonly [Op in Exclude<keyof DiagnosticOperations, 'bind'>]: (
    request: Received,
  ) => Given<ReturnType<DiagnosticOperations[Op]>>
}

const HOUR = 60 * 60 * 1000
const DAY = 24 * HOUR
/**
 * The limit applies before encoding: a full piece of 262,144 bytes becomes 349,528 characters of
 * base64.
 */
const MAX_READ_BYTES = 256 * 1024

/** Collects, sends and saves diagnostic reports, one operation at a time. */
export function createDiagnosticService(options: DiagnosticServiceOptions): DiagnosticService {
  const { now = Date.now } = options
  // Replaced when a collect succeeds, so a failed one leaves the earlier report readable. Nothing
  // here is written to disk until the user saves it.
  let held: { report: DiagnosticReport; archive: Uint8Array } | null = null
  // Doubles as the lock and as the handle for cancelling: null means that the next operation may
  // begin.
  let running: AbortController | null = null

  // Refuses a second operation instead of queueing it. The check and the assignment have no await
  // between them, so two calls can't both get in.
  async function alone<Result>(work: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
    if (running) throw refusal('DIAGNOSTIC_BUSY', 'Another diagnostic operation is in progress')
    const own = new AbortController()
    running = own
    try {
      const result = await work(own.signal)
      // Work that finished without looking at its signal still ends as cancelled, and its result
      // doesn't reach the page.
      own.signal.throwIfAborted()
      return result
    } finally {
      // After a cancellation a newer operation may already own the place. Clearing it without this
      // comparison would let a third one run beside that.
      if (running === own) running = null
    }
  }

  function stop(): void {
    // The refusal becomes the abort reason, which is what `throwIfAborted` throws, so the
    // cancelled call rejects with this code.
    running?.abort(refusal('DIAGNOSTIC_CANCELLED', 'The diagnostic operation was cancelled'))
    // Cleared here rather than when the work ends, because a save dialog may stay open long after
    // the cancellation.
    running = null
    held = null
  }

  function heldReport(id: unknown) {
    // A new collect gives a new id, so a page that still reads the previous report is refused
    // rather than handed pieces of two archives.
    if (held?.report.id !== id) throw refusal('DIAGNOSTIC_REPORT_MISSING', 'This report is not there any more')
    return held!
  }

  async function collect(payload: Received, signal: AbortSignal): Promise<{ report: DiagnosticReport }> {
    // Comes first, so that a time out of range is refused before anything is flushed or read.
    const span = spanOf(payload, options.startedAt, now())
    await options.flush()
    const { product, version, build } = options
    // Most people never make one.
    const { packReport } = await import('./report-archive.ts')
    const packed = await packReport({ facts: factsOf(options, span), sources: options.sources(), span, signal })
    const { bytes, eventCount, omissions } = packed
    const report = { id: randomUUID(), size_bytes: bytes.length, product, version, build, eventCount, omissions }
    held = { report, archive: bytes }
    return { report }
  }

  async function save(id: unknown, signal: AbortSignal): Promise<{ saved: boolean }> {
    // Taken before the dialog opens, so a discard in the meantime doesn't pull the archive away
    // from a save under way.
    const { archive } = heldReport(id)
    // The date is that of UTC and can differ from the user's own day around midnight.
    const day = new Date(now()).toISOString().slice(0, 10)
    const path = await options.saveDialog(`quillstead-diagnostics-${day}.zip`)
    // The dialog itself isn't given the signal, so a cancellation shows only here, before the file
    // is touched.
    signal.throwIfAborted()
    if (path === null) return { saved: false }
    await replaceFile(path, archive)
    return { saved: true }
  }

  async function send({ kind, id, body, accountId }: Received, signal: AbortSignal) {
    // Checked at the start of each request, so that a page left over from another sign-in can't
    // send under the present account.
    if (accountId !== options.account()) throw refusal('DIAGNOSTIC_ACCOUNT_CHANGED', 'Another account is signed in')
    return options.request({ kind, id, body }, signal)
  }

  function read({ id, offset }: Received): { data: string; bytes: number } {
    const start = Number(offset)
    // `subarray` stops at the end by itself. Of 600,000 bytes, offsets 0 and 262,144 give full
    // pieces, 524,288 gives the last 75,712, and 600,000 gives none.
    const piece = heldReport(id).archive.subarray(start, start + MAX_READ_BYTES)
    return { data: Buffer.from(piece).toString('base64'), bytes: piece.length }
  }

  const operations: Operations = {
    status: () => ({ report: held?.report ?? null }),
    collect: (request) => alone((signal) => collect(request, signal)),
    export: ({ id }) => alone((signal) => save(id, signal)),
    request: (request) => alone((signal) => send(request, signal)),
    read,
    // The assignment also yields the null that is the answer. Work in progress isn't aborted,
    // unlike with `cancel`.
    discard: () => (held = null),
    cancel() {
      stop()
      return null
    },
  }

  return {
    // Being async, it turns what `read` or the lookup throws into a rejection, so callers have one
    // way of failure to handle.
    async call(request) {
      const operation = ownMember<Operations[keyof Operations]>(operations, String(request.op))
      if (!operation) throw refusal('DIAGNOSTIC_OPERATION_UNKNOWN', 'There is no such diagnostic operation')
      return operation(request)
    },
    async close() {
      stop()
    },
  }
}

/** This start, or the last day; with a time given, the hour or the day around it. */
function spanOf({ windowHours, occurredAt }: Received, startedAt: number, now: number): ReportSpan {
  // Just the number 24 chooses the day; any other value, also the text "24", means the hour.
  const width = windowHours === 24 ? DAY : HOUR
  if (occurredAt === undefined) return { from: width === DAY ? now - DAY : startedAt, to: now }
  const time = Date.parse(String(occurredAt))
  // An unreadable time is NaN, fails both comparisons and is refused like one that is too old.
  const isRecent = now - 7 * DAY <= time && time <= now
  if (!isRecent) throw refusal('DIAGNOSTIC_TIME_INVALID', 'The time lies outside the last seven days')
  // The end may lie ahead of now: for an event ten minutes ago, the hour runs from 40 minutes ago
  // to 20 minutes ahead.
  return { from: time - width / 2, to: time + width / 2 }
}

/** Nothing here can tell what the user works on. */
function factsOf(options: DiagnosticServiceOptions, { from, to }: ReportSpan): object {
  const { product, version, build, bootId } = options
  // Null when there is no status, and then null in the report too. Otherwise fields are picked one
  // by one below, so a field added to the status doesn't get into reports by itself.
  const device = options.deviceStatus()
  return {
    product,
    version,
    build,
    bootId,
    from: new Date(from).toISOString(),
    to: new Date(to).toISOString(),
    system: {
      platform: process.platform,
      release: os.release(),
      architecture: os.machine(),
      logicalCpuCount: os.availableParallelism(),
      memoryBytes: os.totalmem(),
    },
    recorder: options.recorderHealth(),
    device: device && {
      ready: device.ready,
      phase: device.phase,
      startupPhase: device.startupProgress?.phase ?? null,
      startupTimingsMs: device.startupTimingsMs,
      failure: device.lastFailure?.startupCause.code ?? null,
      processReady: device.process.ready,
      restartCount: device.process.restartCount,
    },
  }
}

/**
 * No options are passed on, so `retryable` stays false and pages take each of these refusals as
 * final, also that of a busy service.
 */
function refusal(code: string, message: string): DeviceHostError {
  return new DeviceHostError(code, message)
}
