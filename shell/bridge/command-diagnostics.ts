/*
 * Wraps the command handler so that each command is timed and recorded while its result or error
 * passes through unchanged. A timer warns of a command that runs long; when it finishes, its
 * streak of slow runs helps decide whether a line is logged; when it fails, the error's codes are
 * logged and the error is thrown on. Readable lines go to logger and structured events to
 * diagnostic. The streaks and the running number are shared by all calls through one wrapper.
 */
import { randomUUID } from 'node:crypto'
import { diagnosticStep, withDiagnosticContext } from '@quillstead/native-device-host/diagnostics/diagnostic-context'
import { diagnosticError } from '@quillstead/native-device-host/diagnostics/diagnostic-error'
import type { DiagnosticEvent } from '@quillstead/native-device-host/diagnostics/diagnostic-event'
import { readMember } from '@quillstead/types/untested-values'
import { AGENT_RUNTIME_WAITING_COMMANDS } from '../registry/agent-runtime-commands.ts'
import { isTracingOn } from '../tracing/traces.ts'
import { describePayload, describeResult } from './command-views.ts'
import { plainIdentifier } from './ipc-failure.ts'

export interface IpcCommandDiagnosticsOptions {
  handleCommand(command: string, payload: unknown): unknown
  logger?: Pick<Console, 'info' | 'warn'>
  /** A command that still runs after this is warned about, once. */
  warnAfterMs?: number
  /** A command that took at least this long counts as slow. */
  logCompletedAfterMs?: number
  now?: () => number
  setTimer?: (callback: () => void, delayMs: number) => unknown
  clearTimer?: (timer: unknown) => void
  shouldLogCommandLifecycle?: (command: string) => boolean
  traceLifecycle?: boolean
  diagnostic?: (event: DiagnosticEvent) => unknown
  diagnosticAccount?: () => string | null
}

export type HandleQuillsteadIpcCommand = (command: unknown, payload: unknown) => Promise<unknown>

const DEFAULT_WARN_AFTER_MS = 8000
const DEFAULT_LOG_COMPLETED_AFTER_MS = 2000
const LOG = '[ipc:quillstead:invoke]'

/** Times every command of the pages and tells of slow and failed ones, by keys and identifiers only. */
export function createQuillsteadIpcCommandDiagnostics(
  options: IpcCommandDiagnosticsOptions,
): HandleQuillsteadIpcCommand {
  const {
    handleCommand,
    logger = console,
    warnAfterMs = DEFAULT_WARN_AFTER_MS,
    logCompletedAfterMs = DEFAULT_LOG_COMPLETED_AFTER_MS,
    now = Date.now,
    setTimer = setTimeout,
    clearTimer = (timer) => clearTimeout(timer as NodeJS.Timeout),
    shouldLogCommandLifecycle = isUsuallyTraced,
    traceLifecycle = isTracingOn(process.env),
    diagnostic = () => {},
    diagnosticAccount = () => null,
  } = options
  if (typeof handleCommand !== 'function') {
    throw new Error('createQuillsteadIpcCommandDiagnostics requires handleCommand')
  }
  const countSlow = createSlowStreaks()
  let commandCount = 0

  return async function handleQuillsteadIpcCommand(sentCommand, payload) {
    const command = ipcCommandName(sentCommand)
    const startedAt = now()
    // The system clock may be set back while a command runs, hence the floor at 0.
    const elapsed = () => Math.max(0, now() - startedAt)
    // Read once, before the command runs, so its records agree on the account even if the command
    // changes it.
    const accountId = readAccount(diagnosticAccount)
    const correlationId = randomUUID()
    // The name comes from a page and could be any text. Only lower-case names of up to 96
    // characters become a stage; the log lines still show the name as sent, trimmed.
    const stage = /^[a-z][a-z0-9_]{0,95}$/.test(command) ? command : 'unknown_command'
    const invocationId = ++commandCount
    // Taken before the handler runs, so later lines describe the payload as sent, even if the
    // handler alters it.
    const payloadView = describePayload(payload)
    const logsLifecycle = traceLifecycle && shouldLogCommandLifecycle(command)
    let warned = false

    function record(phase: DiagnosticEvent['phase'], errorFields = {}): void {
      // A report about trouble must not add to what it reports.
      if (command === 'desktop_diagnostic_report') return
      // errorFields come last and win over a field of the same name. The record is not awaited, so
      // a slow diagnostic does not hold up the command.
      const fields = { accountId, invocationId: correlationId, elapsedMs: elapsed(), ...errorFields }
      // What becomes of the record must not change what becomes of the command.
      Promise.try(diagnostic, { event: 'ipc_command', stage, phase, ...fields }).catch(() => {})
    }

    // Setting warned also forces the finishing line, so a command reported as still running gets
    // its end in the log, unless it fails and gets the failure line.
    const timer = setTimer(() => {
      warned = true
      record('slow')
      logger.warn(`${LOG} command still running`, { invocationId, command, elapsedMs: elapsed(), ...payloadView })
    }, warnAfterMs)
    if (logsLifecycle) logger.info(`${LOG} command started`, { invocationId, command, ...payloadView })

    try {
      // A null or missing commandId falls through to command_id, and anything but a string ends as
      // null.
      const commandId = readMember(payload, 'commandId') ?? readMember(payload, 'command_id')
      const context = {
        accountId,
        invocationId: correlationId,
        commandId: typeof commandId === 'string' ? commandId : null,
      }
      // Awaited inside the try, so a rejection is caught like a throw, and the timer is cleared
      // only after the command has settled.
      const result = await withDiagnosticContext(context, () =>
        diagnosticStep('ipc_command', stage, () => handleCommand(command, payload)),
      )
      const elapsedMs = elapsed()
      // Waiting commands take long by nature and never count as slow here, though the timer can
      // still warn about them after warnAfterMs.
      const isSlow = elapsedMs >= logCompletedAfterMs && !AGENT_RUNTIME_WAITING_COMMANDS.has(command)
      if (isSlow || warned) record('ready')
      // Called for quick commands too, because a quick one ends the streak. A failure skips this
      // line and leaves the streak as it was.
      const streak = countSlow(command, isSlow)
      if (logsLifecycle || warned || streak.isWorthALine) {
        const line = { invocationId, command, elapsedMs, warned, ...streak.fields, ...describeResult(result) }
        logger.info(`${LOG} command finished`, line)
      }
      return result
    } catch (error) {
      record('failed', diagnosticError(error))
      logger.warn(`${LOG} command failed`, {
        invocationId,
        command,
        elapsedMs: elapsed(),
        warned,
        ...describeError(error),
        ...payloadView,
      })
      // The same error object goes on, so the caller can still read its code and details.
      throw error
    } finally {
      clearTimer(timer)
    }
  }
}

/** The command's name as the shell goes by it. Anything may come from a page. */
export function ipcCommandName(sent: unknown): string {
  // Objects are refused before String() could run their own toString, which may throw. Text made
  // of blanks trims to '' and falls through to '<empty>'.
  const isPlain = ['string', 'number', 'bigint', 'boolean'].includes(typeof sent)
  return (isPlain && String(sent).trim()) || '<empty>'
}

/** A command that is always slow is told of at its 1st, 2nd, 4th, 8th ... time, and once when it has recovered. */
function createSlowStreaks(): (command: string, isSlow: boolean) => { isWorthALine: boolean; fields: object } {
  const streaks = new Map<string, number>()
  return (command, isSlow) => {
    const before = streaks.get(command) ?? 0
    if (!isSlow) {
      // Only commands in a slow streak are in the map, so delete also tells whether there was one
      // to recover from.
      const hasRecovered = streaks.delete(command)
      return { isWorthALine: hasRecovered, fields: hasRecovered ? { recoveredAfter: before } : {} }
    }
    const slowOccurrence = before + 1
    streaks.set(command, slowOccurrence)
    // The logarithm is whole for powers of two alone: the 4th time gives 2 and is told, the 3rd
    // gives about 1.58 and is not.
    return { isWorthALine: Number.isInteger(Math.log2(slowOccurrence)), fields: { slowOccurrence } }
  }
}

function readAccount(diagnosticAccount: () => string | null): string | null {
  try {
    return diagnosticAccount()
  } catch {
    return null
  }
}

function describeError(error: unknown): object {
  const message = readMember(error, 'message')
  const fields: Record<string, unknown> = { error: typeof message === 'string' ? message : asText(error) }
  for (const key of ['code', 'runtimeCode', 'runtimeCategory', 'correlationId']) {
    // Values that are no plain identifiers are left out, since an error's members may hold free
    // text.
    const value = plainIdentifier(readMember(error, key))
    if (value) fields[key] = value
  }
  return { ...fields, retryable: readMember(error, 'retryable') === true }
}

function asText(value: unknown): string {
  try {
    // String() throws for a value such as Object.create(null), which would replace the command's
    // own error; typeof gives 'object' instead.
    return String(value)
  } catch {
    return typeof value
  }
}

/**
 * Matters only while lifecycle tracing is on. Other commands still get their lines when slow,
 * warned about or failed.
 */
function isUsuallyTraced(command: string): boolean {
  return ['agent_runtime_', 'quillstead_workspace_', 'task_hub_'].some((prefix) => command.startsWith(prefix))
}
