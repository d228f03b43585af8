/*
 * Brings the device to readiness for the verified sign-in, or finds that it is ready already. A
 * run verifies the sign-in, starts the device and writes the outcome into the shared readiness
 * record, while a poll beside it publishes the stage of the start. The sign-in can end during any
 * wait, so the run asks after each one whether it is still wanted before it changes the record. A
 * failure is sorted into expired, degraded or fatal, and then thrown to whoever waits.
 */
import type { AgentRuntimeDeviceStatus, DesktopAgentRuntimeSession } from '@quillstead/types/agent-runtime-device'
import type { DeviceCommands } from '../port/device-commands.ts'
import { failureCodeOf } from '../port/errors.ts'
import { isTransientFailure, type PublishedState } from './published-state.ts'
import { logger, type ReadinessRecord } from './readiness-record.ts'
import { isSameSession, sessionNotReady, type VerifiedSession } from './verified-session.ts'

export interface ReadinessResult {
  state: 'ready'
  /** Null outside the desktop client, where there is no device. */
  status: AgentRuntimeDeviceStatus | null
}

/** One run from verifying the sign-in to the ready device. Whoever needs the device meanwhile waits for it too. */
export interface ReadinessTransaction {
  /**
   * Says what asked for the run, such as "read:catalog:list". It becomes the reason of each state
   * that the run sets.
   */
  readonly trigger: string
  /** Null until the sign-in has been verified. */
  session: DesktopAgentRuntimeSession | null
  /** False once the sign-in that it is for has ended. From then on it changes nothing, and fails. */
  isWanted(): boolean
}

export interface TransactionDependencies {
  record: ReadinessRecord
  verifiedSession: VerifiedSession
  device: Pick<DeviceCommands, 'start' | 'status'>
  published: Pick<PublishedState, 'enterStage'>
  expireSignIn(reason: string): Promise<void>
  /** Waits while somebody is leaving the device, which ends its start. Never rejects. */
  untilLeft(): Promise<void>
}

/** A device that is ready for the same session, and still the same one, doesn't have to start again. */
export async function reuseOrRunReadinessTransaction(
  transaction: ReadinessTransaction,
  dependencies: TransactionDependencies,
): Promise<ReadinessResult> {
  const status = await statusOfReadyDevice(dependencies)
  // An unwanted transaction goes on to the full run as well, whose first check rejects it before
  // the record is touched.
  if (!status || !transaction.isWanted()) return runReadinessTransaction(transaction, dependencies)
  // Only the status is replaced. State, reason and generation stay those of the run that started
  // the device.
  dependencies.record.status = status
  return { state: 'ready', status }
}

const STAGE_POLL_MS = 1000
const NOTEWORTHY_MS = 8000
const VERIFY_SESSION = 'verify-session'
const START_DEVICE = 'start-agent-runtime-device'

async function statusOfReadyDevice(dependencies: TransactionDependencies): Promise<AgentRuntimeDeviceStatus | null> {
  const { record, verifiedSession, device } = dependencies
  // A function, because it is asked twice: the sign-in may change while the device is answering.
  const isCurrent = () => isSameSession(record.readySession, verifiedSession.currentVerifiedSession())
  if (record.state !== 'ready' || !record.status || !isReady(record.status) || !isCurrent()) return null
  const { runtimeInstanceId } = record.status.process
  // A device that can't be asked counts as not ready, which leads to a new start and not to an
  // error.
  const status = await device.status().catch(() => null)
  // The id must be there, since two absent ids would otherwise pass for the same device.
  const isSameDevice = runtimeInstanceId && status?.process.runtimeInstanceId === runtimeInstanceId
  return isSameDevice && isReady(status) && isCurrent() ? status : null
}

async function runReadinessTransaction(
  transaction: ReadinessTransaction,
  dependencies: TransactionDependencies,
): Promise<ReadinessResult> {
  const { record, verifiedSession, device, untilLeft } = dependencies
  const { trigger } = transaction
  const progress = followProgress(transaction, dependencies)

  /** Whoever signs in next must not be taken for the user that this was for. */
  function requireWanted() {
    if (!transaction.isWanted()) throw sessionNotReady('AUTH_SESSION_MISSING')
  }

  try {
    requireWanted()
    record.setState('auth_validating', trigger)
    const session = await verifiedSession.ensureVerifiedQuillsteadSession()
    requireWanted()
    // Kept on the transaction so that a lasting failure of the start can be tied to this session.
    transaction.session = session

    // Set before the start is awaited, because the poll asks for nothing while the stage is still
    // the verifying one.
    progress.stage = START_DEVICE
    record.setState('runtime_starting', trigger)
    const status = await device.start(session)
    requireWanted()
    if (!isReady(status)) throw deviceNotReady(status)

    // Status and session are in place before the state turns ready, as the reuse check relies on
    // all three together. An earlier lasting failure is cleared.
    Object.assign(record, { status, readySession: session, fatal: null })
    record.setState('ready', trigger)
    const { pid, runtimeInstanceId } = status.process
    const elapsedMs = progress.elapsedMs()
    logger().info('Agent Runtime Device readiness finished', { trigger, elapsedMs, pid, runtimeInstanceId })
    return { state: 'ready', status }
  } catch (error) {
    // Leaving the device makes its start fail. Only after the leaving is over does isWanted tell
    // whether this failure was just a result of it.
    await untilLeft()
    const isWanted = transaction.isWanted()
    // An unwanted run hides its real error, as that concerns a user who has gone, and leaves the
    // record alone.
    const failure = isWanted ? error : sessionNotReady('AUTH_SESSION_MISSING')
    if (isWanted) await handleReadinessError(transaction, error, dependencies)
    const code = failureCodeOf(failure)
    const elapsedMs = progress.elapsedMs()
    logger().warn('Agent Runtime Device readiness failed', { trigger, stage: progress.stage, elapsedMs, code })
    throw failure
  } finally {
    progress.stop()
  }
}

async function handleReadinessError(
  { trigger, session }: ReadinessTransaction,
  error: unknown,
  { record, expireSignIn }: TransactionDependencies,
): Promise<void> {
  const code = failureCodeOf(error)
  // The code must stay at the end, because the published state recognizes a closed vault by how
  // the reason ends. Trigger "route:a" gives "route:a:DEVICE_HOST_UNAVAILABLE".
  const reason = `${trigger}:${code || 'AGENT_RUNTIME_DEVICE_START_FAILED'}`
  if (code === 'AUTH_SESSION_MISSING' || code === 'AUTH_SESSION_EXPIRED') {
    record.setState('expired', reason)
    await expireSignIn(`desktop_runtime_ready_auth_failed:${reason}`)
  } else if (isTransientFailure(error)) {
    record.setState('degraded', reason)
  } else {
    record.setState('fatal', reason)
    // Without a verified session there is nothing to tie the failure to, so the state is fatal but
    // no failure is kept.
    if (session) record.fatal = { session, error }
  }
}

/** Shows what the starting device is at, and notes when it takes long. */
function followProgress(transaction: ReadinessTransaction, { record, device, published }: TransactionDependencies) {
  const startedAt = performance.now()
  const progress = {
    stage: VERIFY_SESSION,
    elapsedMs: () => Math.round(performance.now() - startedAt),
    stop() {
      isOver = true
      clearInterval(poll)
      clearTimeout(noteworthy)
    },
  }
  let isOver = false
  let isAsking = false

  async function askForStage(): Promise<void> {
    // An answer slower than the poll's second must not pile up requests.
    if (isAsking || progress.stage === VERIFY_SESSION) return
    isAsking = true
    const status = await device.status().catch(() => null)
    isAsking = false
    const stage = status?.startupProgress?.phase
    // The answer may arrive after the run has ended, when clearing the timers no longer stops it.
    if (isOver || !transaction.isWanted() || !stage || stage === progress.stage) return
    progress.stage = stage
    logger().info('Agent Runtime startup stage changed', { stage, elapsedMs: progress.elapsedMs() })
    published.enterStage(stage)
  }

  const poll = setInterval(() => void askForStage(), STAGE_POLL_MS)
  const noteworthy = setTimeout(() => {
    const { stage } = progress
    // A start that has told of no stage after eight seconds is a warning. One that reports stages
    // is merely slow.
    const level = stage === VERIFY_SESSION || stage === START_DEVICE ? 'warn' : 'info'
    const details = { trigger: transaction.trigger, stage, elapsedMs: progress.elapsedMs(), state: record.state }
    logger()[level]('Agent Runtime Device readiness still running', details)
  }, NOTEWORTHY_MS)
  return progress
}

function isReady(status: AgentRuntimeDeviceStatus): boolean {
  return status.ready && status.process.ready
}

function deviceNotReady({ lastFailure }: AgentRuntimeDeviceStatus): Error {
  // The device's own cause is preferred, since it decides between degraded and fatal.
  const code = lastFailure?.startupCause.code ?? 'AGENT_RUNTIME_DEVICE_NOT_READY'
  return Object.assign(new Error('Agent Runtime Device did not become ready'), { code })
}
