/*
 * Keeps the state of one integration connection and hands each change of it to the subscribers.
 * Reading, connecting and disabling all go through one runner that cancels whatever was asked
 * before, so an older answer can't overwrite a newer one. An accepted answer that is still
 * unfinished schedules another read, and this goes on until a different status comes, a request
 * fails or the object is disposed. While a connect or disable is busy, further calls return
 * without asking.
 */
import { isAbortError } from '../../../shell/diagnostics/thrown-values.ts'
import type { PluginIntegrationSnapshot } from '../../plugins/index.ts'
import type { MarketScheduler } from '../base/market-scheduler.ts'
import type { IntegrationConnectionsPort, IntegrationTarget } from './market-ports.ts'

export interface IntegrationTargetState {
  readonly snapshot?: PluginIntegrationSnapshot
  /** Nothing is known yet, and somebody is asking. */
  readonly loading: boolean
  /** The connection is being made or switched off. */
  readonly busy: boolean
  /** The latest request failed. */
  readonly error: boolean
}

const MIN_RETRY_MS = 1000
const MAX_RETRY_MS = 60_000
const DEFAULT_RETRY_MS = 3000

/** A plug-in's connection to an account of the user. It asks again while something is still under way there. */
export class IntegrationTargetScheduler {
  readonly #target: IntegrationTarget
  readonly #port: IntegrationConnectionsPort
  readonly #scheduler: MarketScheduler
  readonly #listeners = new Set<(state: IntegrationTargetState) => void>()
  #state: IntegrationTargetState = { loading: false, busy: false, error: false }
  /** Only the latest request counts. */
  #operation = new AbortController()
  #cancelFollowUp: (() => void) | undefined
  /** Kept while it may have failed, so that trying again does nothing twice. */
  #command: { kind: 'connect' | 'disable'; id: string; accountId: string | undefined } | undefined
  #isDisposed = false

  constructor(target: IntegrationTarget, port: IntegrationConnectionsPort, scheduler: MarketScheduler) {
    this.#target = target
    this.#port = port
    this.#scheduler = scheduler
  }

  get state(): IntegrationTargetState {
    return this.#state
  }

  /** Tells how things are at once, and answers how to leave. */
  subscribe(listener: (state: IntegrationTargetState) => void): () => void {
    this.#listeners.add(listener)
    listener(this.#state)
    return () => void this.#listeners.delete(listener)
  }

  async refresh(): Promise<void> {
    // A read in the middle of a change would abort that change in #run, so it is left out until
    // busy is off again.
    if (this.#isDisposed || this.#state.busy) return
    this.#publish({ loading: !this.#state.snapshot, error: false })
    await this.#run((signal) => this.#port.read(this.#target, signal))
  }

  async connect(existingAccountId?: string): Promise<void> {
    const clientCommandId = this.#begin('connect', existingAccountId)
    if (!clientCommandId) return
    const command = { clientCommandId, ...(existingAccountId && { existingAccountId }) }
    const isDone = await this.#run((signal) => this.#port.connect(this.#target, command, signal))
    if (isDone) this.#command = undefined
  }

  async disable(): Promise<void> {
    const commandId = this.#begin('disable')
    if (!commandId) return
    const isDone = await this.#run((signal) => this.#port.disable(this.#target, commandId, signal))
    if (isDone) this.#command = undefined
  }

  dispose(): void {
    // From here on #publish does nothing and no new request starts; the abort makes the one under
    // way count as outdated.
    this.#isDisposed = true
    this.#operation.abort()
    this.#cancelFollowUp?.()
    this.#listeners.clear()
  }

  #begin(kind: 'connect' | 'disable', accountId?: string): string | undefined {
    if (this.#isDisposed || this.#state.busy) return undefined
    // The same kind for the same account keeps its id after a failure. A failed connect() sends
    // its id again on the next try, but a disable() in between replaces the command, and
    // connecting then gets a new id.
    if (this.#command?.kind !== kind || this.#command.accountId !== accountId) {
      this.#command = { kind, id: this.#port.newCommandId(), accountId }
    }
    this.#publish({ busy: true, error: false })
    return this.#command.id
  }

  /** Answers whether it went well and still counts. */
  async #run(ask: (signal: AbortSignal) => Promise<PluginIntegrationSnapshot>): Promise<boolean> {
    this.#cancelFollowUp?.()
    this.#operation.abort()
    const operation = new AbortController()
    this.#operation = operation
    // Becomes false as soon as a later run or dispose() aborts this controller, even if the port
    // ignores the signal.
    const isCurrent = () => !operation.signal.aborted
    try {
      const snapshot = await ask(operation.signal)
      // An answer for another target throws in #accept and ends in the catch below, like a failed
      // request.
      if (isCurrent()) this.#accept(snapshot)
      return isCurrent()
    } catch (error) {
      if (isCurrent() && !isAbortError(error)) this.#publish({ error: true })
      return false
    } finally {
      // An outdated run must leave the flags alone, since they already belong to the request that
      // replaced it.
      if (isCurrent()) this.#publish({ loading: false, busy: false })
    }
  }

  #accept(snapshot: PluginIntegrationSnapshot): void {
    const { pluginId, connectionId, status, retryAfterMs = DEFAULT_RETRY_MS } = snapshot
    if (pluginId !== this.#target.pluginId || connectionId !== this.#target.connectionId) {
      throw new Error('Integration target changed')
    }
    this.#publish({ snapshot, error: false })
    if (status !== 'finalizing' && status !== 'authorization_required') return
    // 200 becomes 1000 and 600000 becomes 60000, while a missing value has already become 3000.
    const pause = Math.min(Math.max(retryAfterMs, MIN_RETRY_MS), MAX_RETRY_MS)
    this.#cancelFollowUp = this.#scheduler.schedule(pause, () => void this.refresh())
  }

  #publish(change: Partial<IntegrationTargetState>): void {
    if (this.#isDisposed) return
    this.#state = { ...this.#state, ...change }
    for (const listener of this.#listeners) listener(this.#state)
  }
}
