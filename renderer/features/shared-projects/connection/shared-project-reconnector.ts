/*
 * Keeps one project's connection going. A connection handed to adopt is published through the
 * ready callback and watched until its stopped promise resolves, which starts a round of tries
 * through prepare, resolve and acquire. A success is published and watched in the same way, while
 * running out of tries or meeting a final status ends in the paused phase, from which retry starts
 * over. Everything works on one state object per adoption, and code that has waited checks that
 * this object is still current, because close or another adopt may have replaced it meanwhile.
 */
import { abortableDelay } from '../../../shell/support/abortable-delay.ts'
import type { ProjectDirectoryEntry } from '../hosted/cloud/collaboration-service-client.ts'
import { CollaborationServiceError } from '../hosted/cloud/collaboration-service-error.ts'
import type { HostedProjectReference } from '../hosted/cloud/project-reference.ts'
import { connectionError } from '../hosted/connection-error.ts'
import type { ConnectionLease } from '../hosted/session/project-connection-pool.ts'

export type ConnectionPhase = 'closed' | 'ready' | 'reconnecting' | 'paused'

export interface ReconnectorOptions<Connection extends EndingConnection> {
  prepare?(signal: AbortSignal): Promise<void>
  /** The project as the collaboration service has it now. */
  resolve(projectId: string, signal: AbortSignal): Promise<ProjectDirectoryEntry>
  acquire(reference: HostedProjectReference, signal: AbortSignal): Promise<ConnectionLease<Connection>>
  /** There is another connection from now on. */
  ready(project: ProjectDirectoryEntry, lease: ConnectionLease<Connection>): void
  phase(phase: ConnectionPhase, error?: unknown): void
}

export interface EndingConnection {
  /** Resolves when the connection has ended. */
  readonly stopped: Promise<void>
}

interface Adopted<Connection extends EndingConnection> {
  readonly projectId: string
  readonly life: AbortController
  /**
   * Undefined while reconnecting or paused. Otherwise this state owns the lease and has to release
   * it.
   */
  lease: ConnectionLease<Connection> | undefined
  /**
   * Tries left, shared by successive connections until one has lasted 30 seconds. A connection
   * that keeps dropping sooner uses up the five instead of being mended forever.
   */
  attempts: number
  isWorking: boolean
  isPaused: boolean
  stability?: ReturnType<typeof setTimeout>
}

const MAX_ATTEMPTS = 5
const STABLE_AFTER_MS = 30_000
/** The service says that there is nothing to reach for this login. */
const FINAL_STATUSES = [401, 403, 404]

/** Keeps the connection to one project alive, and gives up when that is hopeless or has failed too often. */
export class SharedProjectReconnector<Connection extends EndingConnection> {
  readonly #options: ReconnectorOptions<Connection>
  #current: Adopted<Connection> | undefined

  constructor(options: ReconnectorOptions<Connection>) {
    this.#options = options
  }

  /** Takes over an open connection, in place of any that it had. */
  adopt(project: ProjectDirectoryEntry, lease: ConnectionLease<Connection>): void {
    // Reports 'closed' even if nothing was held, so that phase comes before 'ready'.
    this.close()
    const state: Adopted<Connection> = {
      projectId: project.id,
      life: new AbortController(),
      lease,
      attempts: MAX_ATTEMPTS,
      isWorking: false,
      isPaused: false,
    }
    this.#current = state
    this.#publish(state, project, lease)
  }

  /** Begins anew after it has given up. */
  retry(): void {
    const state = this.#current
    if (!state?.isPaused || state.isWorking) return
    state.attempts = MAX_ATTEMPTS
    void this.#reconnect(state)
  }

  close(): void {
    const state = this.#current
    this.#current = undefined
    if (state) {
      clearTimeout(state.stability)
      state.life.abort(connectionError('closed'))
      state.lease?.release()
    }
    this.#options.phase('closed')
  }

  #publish(state: Adopted<Connection>, project: ProjectDirectoryEntry, lease: ConnectionLease<Connection>): void {
    try {
      this.#options.ready(project, lease)
      // The callback just called may have closed or replaced this state, and 'ready' would then be
      // told of a connection already let go.
      if (this.#isCurrent(state)) this.#options.phase('ready')
    } catch (error) {
      this.close()
      throw error
    }
    if (this.#isCurrent(state)) this.#observe(state, lease)
  }

  #observe(state: Adopted<Connection>, lease: ConnectionLease<Connection>): void {
    // The lease is compared too, since one state goes through several: an old timer or an ended
    // connection must not affect its successor.
    const isHeld = () => this.#isCurrent(state) && state.lease === lease
    clearTimeout(state.stability)
    state.stability = setTimeout(() => {
      if (isHeld()) state.attempts = MAX_ATTEMPTS
    }, STABLE_AFTER_MS)
    void lease.port.stopped.then(() => {
      if (isHeld()) void this.#reconnect(state)
    })
  }

  async #reconnect(state: Adopted<Connection>): Promise<void> {
    if (state.isWorking || !this.#isCurrent(state)) return
    state.isWorking = true
    state.isPaused = false
    clearTimeout(state.stability)
    state.lease?.release()
    state.lease = undefined
    this.#options.phase('reconnecting')

    let failure: unknown = connectionError('unavailable')
    for (let tries = 0; state.attempts > 0; tries++) {
      state.attempts--
      // With all five tries left, the first goes out at once and the others wait 1, 2, 4 and 8
      // seconds, 15 in total.
      if (tries > 0) await abortableDelay(1000 * 2 ** (tries - 1), state.life.signal)
      if (!this.#isCurrent(state)) return
      const result = await this.#connect(state).catch((error: unknown) => ({ error }))
      if (!this.#isCurrent(state)) {
        // Nobody else holds a lease that arrives after the state was closed or replaced, so it is
        // released here.
        if ('lease' in result) result.lease.release()
        return
      }
      if ('lease' in result) {
        state.lease = result.lease
        // Cleared before publishing, because #reconnect refuses to start while it is set.
        state.isWorking = false
        this.#publish(state, result.project, result.lease)
        return
      }
      failure = result.error
      if (failure instanceof CollaborationServiceError && FINAL_STATUSES.includes(failure.status)) break
    }
    state.isWorking = false
    state.isPaused = true
    this.#options.phase('paused', failure)
  }

  async #connect({ projectId, life: { signal } }: Adopted<Connection>) {
    await this.#options.prepare?.(signal)
    signal.throwIfAborted()
    const project = await this.#options.resolve(projectId, signal)
    signal.throwIfAborted()
    // This error and the next carry a status from FINAL_STATUSES, so #reconnect pauses without
    // trying again.
    if (project.status === 'revoked') throw new CollaborationServiceError('ended', { status: 404 })
    if (project.id !== projectId || project.status !== 'active' || !project.ref) {
      throw new CollaborationServiceError('noAccess', { status: 403 })
    }
    return { project, lease: await this.#options.acquire(project.ref, signal) }
  }

  #isCurrent(state: Adopted<Connection>): boolean {
    return this.#current === state && !state.life.signal.aborted
  }
}
