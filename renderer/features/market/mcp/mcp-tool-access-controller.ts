import { codeOf } from '../../../shell/diagnostics/thrown-values.ts'
import type { McpManagementSnapshot, McpServerRecord, McpToolAccessChange } from '../../plugins/index.ts'
import type { MarketScheduler } from '../base/market-scheduler.ts'
import type { CapabilityMarket } from '../owner/market-runtime.ts'

/** What this takes of the market. The scope is handed on as it is. */
export type McpToolMarket = Pick<CapabilityMarket, 'inspectMcp' | 'watchMcp' | 'testMcp' | 'updateMcpToolAccess'>

export interface McpToolAccessState {
  readonly snapshot?: McpManagementSnapshot
  readonly loading: boolean
  readonly refreshing: boolean
  /** With RESOURCE_NOT_FOUND the server was removed, or replaced by another of its name. */
  readonly error?: Error
  /** News don't arrive at the moment. */
  readonly synchronizationError?: Error
  /** By the tool's name, those with a change that is on its way, has just arrived or has failed. */
  readonly rows: ReadonlyMap<string, McpToolAccessRow>
}

export interface McpToolAccessRow {
  /** While confirming, nobody knows yet whether the change was made. */
  readonly phase: 'saving' | 'confirming' | 'saved' | 'error'
  /** Whether the tool is to be allowed. */
  readonly target: boolean
  readonly error?: Error
}

/** Which tools of one server the agent may use. Each change is saved at once, one after the other. */
export interface McpToolAccessController {
  state(): McpToolAccessState
  start(): void
  reload(): Promise<void>
  /** Has the server say anew which tools it has. */
  refreshTools(): Promise<void>
  setTools(toolNames: readonly string[], enabled: boolean): void
  /** Repeats a change that has failed. */
  retry(toolName: string): void
  /**
   * The listener is told how things are at once. When the last one has left and all is saved, the controller ends and
   * says so by `onIdle`.
   */
  subscribe(listener: (state: McpToolAccessState) => void, onIdle: () => void): () => void
}

export interface McpToolAccessDependencies extends MarketScheduler {
  newCommandId(): string
}

export const INITIAL_TOOL_ACCESS: McpToolAccessState = { loading: true, refreshing: false, rows: new Map() }

/** Failures that say nothing about the change itself. */
const MCP_TRANSIENT_CODES: ReadonlySet<string | undefined> = new Set([
  'pending',
  'UNAVAILABLE',
  'DEADLINE_EXCEEDED',
  'CANCELLED',
  'DEVICE_PROCESS_GENERATION_SWITCHING',
  'RUNTIME_REQUEST_FAILED',
  'RUNTIME_UNAVAILABLE',
  'RUNTIME_TIMEOUT',
])
const MIN_PAUSE_MS = 300
const MAX_PAUSE_MS = 10_000
const SAVED_MS = 2000

export function createMcpToolAccessController(
  market: McpToolMarket,
  server: McpServerRecord,
  scope: object,
  { schedule, newCommandId }: McpToolAccessDependencies,
): McpToolAccessController {
  const listeners = new Set<(state: McpToolAccessState) => void>()
  const watching = new AbortController()
  let current = INITIAL_TOOL_ACCESS
  let latestRead = 0
  let lastSave: Promise<void> = Promise.resolve()
  let savesUnderWay = 0
  let tellIdle = () => {}

  const isRetired = () => watching.signal.aborted

  function publish(change: Partial<McpToolAccessState>): void {
    current = { ...current, ...change }
    for (const listener of listeners) listener(current)
  }

  /** Without a row, nothing is told of these tools any more. */
  function setRows(toolNames: readonly string[], row?: McpToolAccessRow): void {
    const rows = new Map(current.rows)
    for (const name of toolNames) {
      if (row) rows.set(name, row)
      else rows.delete(name)
    }
    publish({ rows })
  }

  function accept(snapshot: McpManagementSnapshot): void {
    const { snapshot: held } = current
    if (isRetired() || snapshot.server.id !== server.id) return
    if (held && held.instanceId !== snapshot.instanceId) publish({ error: replacedError() })
    else if (!held || snapshot.snapshotRevision >= held.snapshotRevision) {
      publish({ snapshot, loading: false, error: undefined, synchronizationError: undefined })
    }
  }

  async function reload(): Promise<void> {
    if (isRetired()) return
    const read = ++latestRead
    const { snapshot: held } = current
    if (!held) publish({ loading: true, error: undefined })
    try {
      const snapshot = await market.inspectMcp(server, scope)
      if (read === latestRead) accept(snapshot)
    } catch (failure) {
      if (read === latestRead && current.snapshot === held) publish({ error: errorOf(failure) })
    }
    if (read === latestRead) publish({ loading: false })
  }

  async function save(toolNames: readonly string[], enabled: boolean, instanceId: string): Promise<void> {
    const { snapshot } = current
    if (snapshot?.instanceId !== instanceId) throw replacedError()
    const change: McpToolAccessChange = {
      instanceId,
      operationId: newCommandId(),
      expectedRevision: snapshot.configurationRevision,
      expectedInventoryRevision: snapshot.inventoryRevision,
      changes: toolNames.map((toolName) => ({ toolName, enabled })),
    }
    for (let pauseMs = MIN_PAUSE_MS; ; pauseMs = Math.min(MAX_PAUSE_MS, pauseMs * 2)) {
      try {
        accept(await market.updateMcpToolAccess(snapshot.server, change, scope))
        break
      } catch (failure) {
        if (!MCP_TRANSIENT_CODES.has(codeOf(failure))) {
          // The switches show what really holds.
          await reload()
          throw failure
        }
      }
      setRows(toolNames, { phase: 'confirming', target: enabled })
      await new Promise<void>((resolve) => schedule(pauseMs, resolve))
    }
    const saved: McpToolAccessRow = { phase: 'saved', target: enabled }
    setRows(toolNames, saved)
    schedule(SAVED_MS, () => {
      if (!isRetired()) setRows(toolNames.filter((name) => current.rows.get(name) === saved))
    })
  }

  async function saveNext(toolNames: readonly string[], enabled: boolean, instanceId: string): Promise<void> {
    try {
      await save(toolNames, enabled, instanceId)
    } catch (failure) {
      setRows(toolNames, { phase: 'error', target: enabled, error: errorOf(failure) })
    }
    savesUnderWay -= 1
    endIfIdle()
  }

  function endIfIdle(): void {
    if (isRetired() || listeners.size > 0 || savesUnderWay > 0) return
    watching.abort()
    tellIdle()
  }

  function setTools(toolNames: readonly string[], enabled: boolean): void {
    const { snapshot, error, rows } = current
    if (!snapshot || isRetired() || codeOf(error) === 'RESOURCE_NOT_FOUND') return
    const isAllowed = allowedTools(snapshot)
    const free = [...new Set(toolNames)].filter((name) => !isPending(rows.get(name)))
    const changed = free.filter((name) => isAllowed(name) !== enabled)
    const settled = free.filter((name) => isAllowed(name) === enabled && rows.get(name)?.phase === 'error')
    if (settled.length > 0) setRows(settled)
    if (changed.length === 0) return
    savesUnderWay += 1
    setRows(changed, { phase: 'saving', target: enabled })
    lastSave = lastSave.then(() => saveNext(changed, enabled, snapshot.instanceId))
  }

  async function watch(): Promise<void> {
    const { signal } = watching
    const tell = (change: Partial<McpToolAccessState>) => {
      if (!isRetired()) publish(change)
    }
    try {
      await market.watchMcp(
        server,
        {
          signal,
          onSnapshot: accept,
          onError: (error) =>
            tell(codeOf(error) === 'RESOURCE_NOT_FOUND' ? { error } : { synchronizationError: error }),
        },
        scope,
      )
    } catch (failure) {
      tell({ synchronizationError: errorOf(failure) })
    }
  }

  return {
    state: () => current,
    start() {
      void reload()
      void watch()
    },
    reload,

    async refreshTools() {
      if (current.refreshing || isRetired()) return
      publish({ refreshing: true })
      try {
        await market.testMcp(current.snapshot?.server ?? server, scope)
        await reload()
      } catch (failure) {
        publish({ error: errorOf(failure) })
      }
      publish({ refreshing: false })
    },

    setTools,

    retry(toolName) {
      const row = current.rows.get(toolName)
      if (row?.phase === 'error') setTools([toolName], row.target)
    },

    subscribe(listener, onIdle) {
      tellIdle = onIdle
      listeners.add(listener)
      listener(current)
      return () => {
        listeners.delete(listener)
        endIfIdle()
      }
    },
  }
}

/** Whether the agent may use a tool, told quickly for many. */
export function allowedTools(snapshot: McpManagementSnapshot | undefined): (toolName: string) => boolean {
  if (!snapshot) return () => false
  const { toolFilterConfigured, enabledTools } = snapshot.server
  const allowed = new Set(enabledTools)
  return (toolName) => !toolFilterConfigured || allowed.has(toolName)
}

export function isPending(row: McpToolAccessRow | undefined): boolean {
  return row?.phase === 'saving' || row?.phase === 'confirming'
}

function replacedError(): Error {
  return Object.assign(new Error('MCP server was replaced'), { code: 'RESOURCE_NOT_FOUND' })
}

function errorOf(failure: unknown): Error {
  return failure instanceof Error ? failure : new Error(String(failure))
}
