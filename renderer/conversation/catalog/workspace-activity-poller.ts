import { validateWorkspaceActivity } from '@quillstead/agent-runtime-product-client/workspace-activity'
import type { WorkspaceActivity, WorkspaceActivityPage } from '@quillstead/types/workspace-activity'

export interface WorkspaceActivityPort {
  /** Takes 100 workspaces at most. */
  workspaceActivity(workspaceIds: readonly string[]): Promise<WorkspaceActivityPage>
}

export interface WorkspaceActivityPollerOptions {
  intervalMs?: number
  /** The time in milliseconds since the epoch. */
  now?: () => number
  /** Each item says that something may have changed. */
  changes?: (signal: AbortSignal) => AsyncIterable<unknown>
}

export interface WorkspaceActivityState {
  /** By workspace. */
  readonly rows: ReadonlyMap<string, Readonly<WorkspaceActivity>>
  readonly connection: 'stale' | 'fresh' | 'degraded'
  readonly running: boolean
  /** When the rows were read. Null when there is nothing to show for it. */
  readonly refreshedAt: number | null
}

export const ACTIVITY_INTERVAL_MS = 15_000
const DEBOUNCE_MS = 100
const MAX_WORKSPACES_PER_CALL = 100

/** Keeps track of what goes on in a set of workspaces, for one user at a time. */
export class WorkspaceActivityPoller {
  readonly #port: WorkspaceActivityPort
  readonly #intervalMs: number
  readonly #now: () => number
  readonly #changes: WorkspaceActivityPollerOptions['changes']
  readonly #listeners = new Set<() => void>()

  #state: WorkspaceActivityState = NOTHING_KNOWN
  #identity: string | undefined
  #ids: readonly string[] = []
  /** Ends with the set of workspaces and with the poller: what was asked for it doesn't count any more. */
  #scope = new AbortController()
  /** Something has changed since the running fetch began. */
  #isOutdated = false
  #nextFetch: ReturnType<typeof setTimeout> | undefined
  #invalidation: ReturnType<typeof setTimeout> | undefined
  #isFollowingChanges = false
  #isDisposed = false

  constructor(port: WorkspaceActivityPort, options: WorkspaceActivityPollerOptions = {}) {
    this.#port = port
    this.#intervalMs = options.intervalMs ?? ACTIVITY_INTERVAL_MS
    this.#now = options.now ?? Date.now
    this.#changes = options.changes
  }

  getSnapshot(): WorkspaceActivityState {
    return this.#state
  }

  /** Calls the listener after every change. Answers how to stop. */
  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  /** Without an identity nobody is asked. */
  setScope(identity: string | undefined, workspaceIds: Iterable<string>): void {
    const ids = [...new Set(workspaceIds)].sort()
    if (this.#isDisposed || (identity === this.#identity && ids.join() === this.#ids.join())) return
    const known = identity === this.#identity ? this.#state.rows : NOTHING_KNOWN.rows
    const isComplete = identity !== undefined && ids.length === 0
    this.#endScope()
    this.#identity = identity
    this.#ids = ids
    this.#publish({
      rows: new Map([...known].filter(([id]) => ids.includes(id))),
      connection: isComplete ? 'fresh' : 'stale',
      running: false,
      refreshedAt: isComplete ? this.#now() : null,
    })
    void this.refresh()
  }

  /** Never rejects: the state tells how it went. */
  async refresh(): Promise<void> {
    if (!this.#hasWork()) return
    if (this.#state.running) {
      this.#isOutdated = true
      return
    }
    const { signal } = this.#scope
    void this.#followChanges(signal)
    clearTimeout(this.#nextFetch)
    this.#publish({ running: true })
    try {
      const rows = await this.#fetch(signal)
      if (signal.aborted) return
      this.#publish({ rows, connection: 'fresh', refreshedAt: this.#now() })
    } catch {
      if (signal.aborted) return
      this.#publish({ rows: NOTHING_KNOWN.rows, connection: 'degraded', refreshedAt: null })
    }
    this.#publish({ running: false })
    if (this.#isOutdated) {
      this.#isOutdated = false
      this.invalidate()
    }
    this.#nextFetch = setTimeout(() => void this.refresh(), this.#intervalMs)
  }

  /** Asks again soon. Many calls in a row lead to one fetch. */
  invalidate(): void {
    if (this.#isDisposed) return
    if (this.#state.running) this.#isOutdated = true
    else this.#invalidation ??= setTimeout(() => this.#refreshAfterInvalidation(), DEBOUNCE_MS)
  }

  dispose(): void {
    if (this.#isDisposed) return
    this.#isDisposed = true
    this.#endScope()
    this.#publish(NOTHING_KNOWN)
    this.#listeners.clear()
  }

  #refreshAfterInvalidation(): void {
    this.#invalidation = undefined
    void this.refresh()
  }

  #hasWork(): boolean {
    return !this.#isDisposed && this.#identity !== undefined && this.#ids.length > 0
  }

  #endScope(): void {
    this.#scope.abort()
    this.#scope = new AbortController()
    this.#isOutdated = false
    this.#isFollowingChanges = false
    clearTimeout(this.#nextFetch)
    clearTimeout(this.#invalidation)
    this.#invalidation = undefined
  }

  async #fetch(signal: AbortSignal): Promise<WorkspaceActivityState['rows']> {
    const ids = this.#ids
    const rows = new Map<string, Readonly<WorkspaceActivity>>()
    for (let start = 0; start < ids.length && !signal.aborted; start += MAX_WORKSPACES_PER_CALL) {
      const asked = ids.slice(start, start + MAX_WORKSPACES_PER_CALL)
      const { workspaces } = validateWorkspaceActivity(await this.#port.workspaceActivity(asked), asked)
      for (const activity of workspaces) rows.set(activity.workspace_id, Object.freeze(activity))
    }
    return rows
  }

  async #followChanges(signal: AbortSignal): Promise<void> {
    if (!this.#changes || this.#isFollowingChanges) return
    this.#isFollowingChanges = true
    try {
      for await (const _ of this.#changes(signal)) {
        if (signal.aborted) return
        this.invalidate()
      }
    } catch {
      if (!signal.aborted) this.#publish({ connection: 'degraded' })
    }
    // The next fetch follows them anew.
    if (!signal.aborted) this.#isFollowingChanges = false
  }

  #publish(changes: Partial<WorkspaceActivityState>): void {
    this.#state = Object.freeze({ ...this.#state, ...changes })
    for (const listener of new Set(this.#listeners)) listener()
  }
}

const NOTHING_KNOWN: WorkspaceActivityState = Object.freeze({
  rows: new Map(),
  connection: 'stale',
  running: false,
  refreshedAt: null,
})
