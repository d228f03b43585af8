/** "hard" while the agent operates the browser: then nothing that the user does there takes it over. */
export const BROWSER_USE_INTERACTIVE_LEASE_PHASES = ['soft', 'hard'] as const
export const BROWSER_USE_INTERACTIVE_LEASE_MODES = ['read', 'write'] as const

/** Says who holds the embedded browser of a scope at the moment. Each page keeps its own. */
export interface BrowserUseInteractiveLease {
  readonly leaseId: string
  readonly capability: 'browser_use'
  readonly scopeId: string
  readonly owner: string
  readonly runId?: string
  readonly toolCallId?: string
  readonly phase?: (typeof BROWSER_USE_INTERACTIVE_LEASE_PHASES)[number]
  readonly mode?: (typeof BROWSER_USE_INTERACTIVE_LEASE_MODES)[number]
  readonly reason?: string
  readonly startedAt: string
  readonly expiresAt: string
  /** The user has taken over since. */
  readonly stale: boolean
}

type LeaseRequest = Partial<Pick<BrowserUseInteractiveLease, 'owner' | 'phase' | 'mode' | 'reason'>> &
  LeaseHolder & {
    ttlMs?: number
  }

type LeaseHolder = Pick<BrowserUseInteractiveLease, 'scopeId' | 'runId' | 'toolCallId'>
type LeaseListener = (leases: readonly BrowserUseInteractiveLease[]) => void

const DEFAULT_TTL_MS = 10 * 60 * 1000
const MAX_TTL_MS = 24 * 60 * 60 * 1000

const leases = new Map<string, BrowserUseInteractiveLease>()
const timers = new Map<string, ReturnType<typeof setTimeout>>()
const listeners = new Set<LeaseListener>()

/** Takes the scope, or renews the lease that it has: what the request doesn't name is then gone. */
export function acquireBrowserUseInteractiveLease(request: LeaseRequest): BrowserUseInteractiveLease {
  const { scopeId, owner = 'agent', runId, toolCallId, phase, mode, reason } = request
  const key = scopeId.trim()
  const ttlMs = timeToLive(request.ttlMs)
  const now = Date.now()
  const { leaseId, startedAt } = leases.get(key) ?? {
    leaseId: `browser-lease-${now}-${Math.random().toString(36).slice(2, 9)}`,
    startedAt: new Date(now).toISOString(),
  }
  const lease: BrowserUseInteractiveLease = {
    leaseId,
    capability: 'browser_use',
    scopeId,
    owner,
    runId,
    toolCallId,
    phase,
    mode,
    reason,
    startedAt,
    expiresAt: new Date(now + ttlMs).toISOString(),
    stale: false,
  }
  clearTimeout(timers.get(key))
  timers.set(
    key,
    setTimeout(() => remove(key), ttlMs),
  )
  leases.set(key, lease)
  notify()
  return lease
}

/** With a run or a tool call only that one's lease ends. */
export function releaseBrowserUseInteractiveLease({ scopeId, runId, toolCallId }: LeaseHolder): void {
  const lease = leases.get(scopeId.trim())
  const isMeant =
    (runId === undefined || lease?.runId === runId) && (toolCallId === undefined || lease?.toolCallId === toolCallId)
  if (lease && isMeant) remove(scopeId.trim())
}

/** Notes that the user has taken over, and by which action. */
export function markBrowserUseInteractiveLeaseStale({ scopeId, reason }: { scopeId: string; reason?: string }): void {
  const key = scopeId.trim()
  const lease = leases.get(key)
  if (!lease) return
  leases.set(key, { ...lease, reason: reason ?? lease.reason, stale: true })
  notify()
}

/** Calls the listener with all leases, now and after every change. Answers how to stop. */
export function subscribeBrowserUseInteractiveLeases(listener: LeaseListener): () => void {
  listeners.add(listener)
  listener([...leases.values()])
  return () => void listeners.delete(listener)
}

function timeToLive(ttlMs = DEFAULT_TTL_MS): number {
  return ttlMs > 0 ? Math.min(ttlMs, MAX_TTL_MS) : DEFAULT_TTL_MS
}

function remove(key: string): void {
  clearTimeout(timers.get(key))
  timers.delete(key)
  leases.delete(key)
  notify()
}

function notify(): void {
  const current = [...leases.values()]
  for (const listener of new Set(listeners)) listener(current)
}
