import type { AgentRuntimeDeviceStatus } from '@quillstead/types/agent-runtime-device'
import type { DeviceCommands } from '../port/device-commands.ts'
import { failureCodeOf } from '../port/errors.ts'
import type { DesktopSessionReadinessState, PublishedState } from './published-state.ts'
import { createReadinessRecord } from './readiness-record.ts'
import {
  reuseOrRunReadinessTransaction,
  type ReadinessResult,
  type ReadinessTransaction,
} from './readiness-transaction.ts'
import { createVaultAuthorization } from './vault-authorization.ts'
import {
  createVerifiedSession,
  isSameSession,
  sessionNotReady,
  type VerifiedSessionDependencies,
} from './verified-session.ts'

export type { ReadinessResult } from './readiness-transaction.ts'

/**
 * Binds the agent's device to the sign-in. Whoever reads or sends waits for it here; all share one start. The arguments
 * say who asks, and turn up in reasons and logs.
 */
export interface DesktopSessionRuntime {
  /** Who finds it ready doesn't have to wait. */
  getSnapshot(): DesktopSessionRuntimeSnapshot
  ensureReadyForColdBoot(trigger?: string): Promise<ReadinessResult>
  ensureReadyForRouteAccess(trigger?: string): Promise<ReadinessResult>
  /** `scope` names the feature and what it does, such as "conversation_catalog:list". */
  ensureControlPlaneReadyForRead(scope?: string): Promise<ReadinessResult>
  /** Also makes sure that the agent takes messages. */
  assertReadyForSend(trigger?: string): Promise<ReadinessResult>
  /** Somebody may need the device soon. Costs nothing shortly after another such call. */
  prewarmForInteraction(trigger?: string, options?: { minIntervalMs?: number }): Promise<ReadinessResult>
  /** Tries even after a failure that stood for good, and for a user who stays after all. */
  retryReadiness(): Promise<ReadinessResult>
  recoverRuntimeCredential(): Promise<ReadinessResult>

  /** Has the system ask the user whether the device may open its vault. */
  authorizeVaultAccess(): Promise<ReadinessResult>
  cancelVaultAccess(): Promise<void>

  /** A command has found no running agent: from now on it has to be started again. */
  markRuntimeLost(): void
  /** The agent says that the sign-in is over. */
  handleRuntimeAuthExpired(source: string, error?: unknown): Promise<void>
  markSignedOut(reason?: string): void
  /** Ends the device before the user signs out, for whom it then doesn't start again. Its failure changes nothing. */
  stopForSignOut(reason?: string): Promise<void>
  /** Lets go of the device, which goes on with what it does. */
  detachForAuthExpiry(reason?: string): Promise<void>
}

export interface DesktopSessionRuntimeSnapshot {
  state: DesktopSessionReadinessState
  reason: string
  status: AgentRuntimeDeviceStatus | null
}

export interface SessionRuntimeDependencies extends VerifiedSessionDependencies {
  isDesktopClient(): boolean
  device: DeviceCommands
  published: PublishedState
  /** Ends the page's sign-in, and tells the user. */
  expireSignIn(reason: string): Promise<void>
}

const PREWARM_INTERVAL_MS = 15_000

export function createDesktopSessionRuntime(dependencies: SessionRuntimeDependencies): DesktopSessionRuntime {
  const { isDesktopClient, device, published, expireSignIn } = dependencies
  const verifiedSession = createVerifiedSession(dependencies)
  const { currentVerifiedSession, signInKey } = verifiedSession
  const record = createReadinessRecord(published)
  const untilLeft = () => leaving
  const transactionDependencies = { record, verifiedSession, device, published, expireSignIn, untilLeft }
  const vault = createVaultAuthorization({ record, verifiedSession, device, published, ensureProcessReady })
  let readinessInFlight: { transaction: ReadinessTransaction; result: Promise<ReadinessResult> } | null = null
  /** The sign-in that the user is ending. Whoever misses the device meanwhile must not start it again. */
  let endingSignIn: string | null = null
  /** The latest time that somebody has left the device. */
  let leaving: Promise<void> = Promise.resolve()
  /** On the monotonic clock. */
  let lastSuccessfulPrewarmAt: number | null = null

  async function ensureProcessReady(trigger: string): Promise<ReadinessResult> {
    if (!isDesktopClient()) {
      record.setState('ready', 'non_desktop_runtime')
      return { state: 'ready', status: null }
    }
    for (;;) {
      if (endingSignIn === signInKey()) throw sessionNotReady('AUTH_SESSION_MISSING')
      const session = currentVerifiedSession()
      if (record.fatal && isSameSession(record.fatal.session, session)) throw record.fatal.error
      record.fatal = null
      if (!readinessInFlight) return startTransaction(trigger)

      const { transaction, result } = readinessInFlight
      try {
        const joined = await result
        if (isSameSession(record.readySession, currentVerifiedSession())) return joined
      } catch (error) {
        const current = currentVerifiedSession()
        if (!current || isSameSession(transaction.session, current)) throw error
      }
      // It was for another sign-in.
    }
  }

  function startTransaction(trigger: string): Promise<ReadinessResult> {
    const key = signInKey()
    const transaction: ReadinessTransaction = {
      trigger,
      session: null,
      isWanted: () => readinessInFlight?.transaction === transaction && [key, ''].includes(signInKey()),
    }
    const result = reuseOrRunReadinessTransaction(transaction, transactionDependencies).finally(() => {
      if (readinessInFlight?.transaction === transaction) readinessInFlight = null
    })
    readinessInFlight = { transaction, result }
    return result
  }

  /** What still runs for that sign-in has nothing to say any more. */
  function forgetSession() {
    readinessInFlight = null
    record.readySession = null
    record.fatal = null
  }

  function markSignedOut(reason = 'signed_out') {
    forgetSession()
    record.status = null
    lastSuccessfulPrewarmAt = null
    record.setState('signed_out', reason)
  }

  function leaveDevice(end: () => Promise<unknown>, reason: string): Promise<void> {
    const key = signInKey()
    async function leave(): Promise<void> {
      if (isDesktopClient()) {
        const outcomes = await Promise.allSettled([vault.retire({ markFatal: false }), end()])
        const failed = outcomes.find((outcome) => outcome.status === 'rejected')
        if (failed) throw failed.reason
      }
      // Somebody else may have signed in meanwhile, for whom the device starts already.
      if ([key, ''].includes(signInKey())) markSignedOut(reason)
    }
    const left = leave()
    leaving = left.catch(() => {})
    return left
  }

  return {
    getSnapshot: () => ({ state: record.state, reason: record.reason, status: record.status }),
    ensureReadyForColdBoot: (trigger = 'cold_boot') => ensureProcessReady(`cold_boot:${trigger}`),
    ensureReadyForRouteAccess: (trigger = 'route') => ensureProcessReady(`route:${trigger}`),
    ensureControlPlaneReadyForRead: (scope = 'control_read') => ensureProcessReady(`read:${scope}`),

    async assertReadyForSend(trigger = 'send') {
      const result = await ensureProcessReady(`send:${trigger}`)
      if (isDesktopClient()) await device.requireProductVertical()
      return result
    },

    async prewarmForInteraction(trigger = 'interaction', { minIntervalMs = PREWARM_INTERVAL_MS } = {}) {
      const { state, status } = record
      const isRecent = lastSuccessfulPrewarmAt !== null && performance.now() - lastSuccessfulPrewarmAt < minIntervalMs
      if (isRecent && state === 'ready' && status?.ready) return { state, status }
      const result = await ensureProcessReady(`prewarm:${trigger}`)
      lastSuccessfulPrewarmAt = performance.now()
      return result
    },

    retryReadiness() {
      endingSignIn = null
      record.fatal = null
      return ensureProcessReady('readiness_status_retry')
    },

    async recoverRuntimeCredential() {
      if (isDesktopClient()) await device.requireProductVertical()
      return ensureProcessReady('credential_recovery')
    },

    authorizeVaultAccess: () => (isDesktopClient() ? vault.authorize() : ensureProcessReady('vault_authorized')),
    cancelVaultAccess: () => vault.retire({ markFatal: true }),

    markRuntimeLost() {
      if (record.state === 'ready' && endingSignIn !== signInKey()) record.setState('degraded', 'runtime_lost')
    },

    async handleRuntimeAuthExpired(source, error) {
      const reason = [source, failureCodeOf(error)].filter(Boolean).join(':')
      forgetSession()
      record.setState('expired', reason)
      await expireSignIn(`desktop_runtime_auth_expired:${reason}`)
    },

    markSignedOut,
    async stopForSignOut(reason = 'signed_out') {
      endingSignIn = signInKey()
      try {
        await leaveDevice(device.stop, reason)
      } catch (error) {
        endingSignIn = null
        throw error
      }
    },
    detachForAuthExpiry: (reason = 'auth_expired') => leaveDevice(device.detach, reason),
  }
}
