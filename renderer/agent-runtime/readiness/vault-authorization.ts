import type { DesktopAgentRuntimeSession } from '@quillstead/types/agent-runtime-device'
import { abortableRead } from '../../shell/support/abortable-read.ts'
import type { DeviceCommands } from '../port/device-commands.ts'
import { failureCodeOf } from '../port/errors.ts'
import type { PublishedState } from './published-state.ts'
import type { ReadinessRecord } from './readiness-record.ts'
import type { ReadinessResult } from './readiness-transaction.ts'
import { isSameSession, sessionNotReady, type VerifiedSession } from './verified-session.ts'

/** Has the system ask the user for the keys of the device's vault. All callers share one request. */
export interface VaultAuthorization {
  /** Resolves once the device is ready with them. */
  authorize(): Promise<ReadinessResult>
  /** Withdraws the request, if there is one. `markFatal` says that the device needs it all the same. */
  retire(options: { markFatal: boolean }): Promise<void>
}

export interface VaultAuthorizationDependencies {
  record: ReadinessRecord
  verifiedSession: VerifiedSession
  device: Pick<DeviceCommands, 'authorizeVaultAccess' | 'cancelVaultAccess' | 'status'>
  published: Pick<PublishedState, 'showVaultAuthorization'>
  ensureProcessReady(trigger: string): Promise<ReadinessResult>
}

const PROGRESS_POLL_MS = 500

interface Attempt {
  readonly cancellation: AbortController
  /** Null until the sign-in has been verified. */
  session: DesktopAgentRuntimeSession | null
}

export function createVaultAuthorization(dependencies: VaultAuthorizationDependencies): VaultAuthorization {
  const { record, verifiedSession, device, published, ensureProcessReady } = dependencies
  let attempt: Attempt | null = null
  let authorization: Promise<ReadinessResult> | null = null
  let retirement: Promise<void> | null = null

  const isLive = (candidate: Attempt) => candidate === attempt && !candidate.cancellation.signal.aborted
  const isCurrentSession = ({ session }: Attempt) => isSameSession(session, verifiedSession.currentVerifiedSession())

  async function run(own: Attempt): Promise<ReadinessResult> {
    const { signal } = own.cancellation
    let stopShowingProgress = () => {}
    try {
      own.session = await abortableRead(verifiedSession.ensureVerifiedQuillsteadSession(), signal)
      stopShowingProgress = showProgress(own)
      await device.authorizeVaultAccess(own.session)
      signal.throwIfAborted()
      if (!isCurrentSession(own)) throw sessionNotReady('AUTH_SESSION_EXPIRED')
      record.fatal = null
      return await abortableRead(ensureProcessReady('vault_authorized'), signal)
    } catch (error) {
      if (isLive(own) && own.session && isCurrentSession(own)) {
        record.fatal = { session: own.session, error }
        record.setState('fatal', `vault_authorization:${failureCodeOf(error)}`)
      }
      throw error
    } finally {
      stopShowingProgress()
      // Whoever has cancelled the attempt tidies up after it.
      if (isLive(own)) {
        published.showVaultAuthorization(null)
        attempt = null
      }
      authorization = null
    }
  }

  function showProgress(own: Attempt): () => void {
    let isOver = false
    let isAsking = false
    async function show(): Promise<void> {
      if (isAsking || !isLive(own)) return
      isAsking = true
      const status = await device.status().catch(() => null)
      isAsking = false
      if (!isOver && isLive(own) && status?.vaultAuthorization) {
        published.showVaultAuthorization(status.vaultAuthorization)
      }
    }
    const poll = setInterval(() => void show(), PROGRESS_POLL_MS)
    return () => {
      isOver = true
      clearInterval(poll)
    }
  }

  async function cancel(own: Attempt, running: Promise<unknown>, markFatal: boolean): Promise<void> {
    own.cancellation.abort(sessionNotReady('DEVICE_IDENTITY_HELPER_CANCELLED'))
    published.showVaultAuthorization(progressOf('cancelling'))
    const [cancelled] = await Promise.allSettled([device.cancelVaultAccess(), running])
    attempt = null
    published.showVaultAuthorization(null)
    const isForCurrentUser = own.session ? isCurrentSession(own) : verifiedSession.currentVerifiedSession() !== null
    if (markFatal && isForCurrentUser) {
      record.setState('fatal', 'vault_authorization:DEVICE_IDENTITY_VAULT_AUTHORIZATION_REQUIRED')
    }
    if (cancelled.status === 'rejected') throw cancelled.reason
  }

  return {
    async authorize() {
      if (retirement) throw sessionNotReady('DEVICE_IDENTITY_HELPER_CANCELLED')
      if (authorization) return authorization
      attempt = { cancellation: new AbortController(), session: null }
      published.showVaultAuthorization(progressOf('checking'))
      authorization = run(attempt)
      return authorization
    },
    async retire({ markFatal }) {
      if (retirement) return retirement
      if (!attempt || !authorization) return
      retirement = cancel(attempt, authorization, markFatal).finally(() => (retirement = null))
      return retirement
    },
  }
}

const progressOf = (phase: string) => ({ phase, completed: 0, total: 0, entry: null })
