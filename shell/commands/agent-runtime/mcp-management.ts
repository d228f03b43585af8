/*
 * Answers the MCP commands of pages in two ways. Plain calls are looked up in a table and passed
 * to the device with a deadline. Subscriptions take two steps: `watch` reserves an id, and
 * `activate` starts a pump that sends snapshots to the page until the stream ends, fails or is
 * released. All subscriptions share one map, and every way of ending them goes through `release`.
 */
import { randomUUID } from 'node:crypto'
import type { RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'
import type { McpCommands } from '@quillstead/types/desktop-commands/device-services'
import { ownMember } from '@quillstead/types/json-object'
import { AgentRuntimeDeviceCommandError } from './command-error.ts'
import type { PageCommands, Payload, SendToRenderer } from './handler-state.ts'
import type { MethodLike } from './method-like.ts'
import { isPageId } from './sender-id.ts'

const AGENT_RUNTIME_MCP_SNAPSHOT_EVENT = 'agent-runtime-mcp-snapshot'

export interface McpManagementDependencies {
  runtime: { runtimeServiceClient(): RuntimeServiceClient }
  sendToRenderer: SendToRenderer
}

/**
 * Counts watches that are reserved as well as those that are active.
 */
const MAX_WATCHES_PER_PAGE = 64
/**
 * How long a reserved watch may wait for its activation, in milliseconds.
 */
const ALLOCATION_MS = 30_000

/** The user's MCP servers, which the device keeps. Pages change them, and watch one by one how they are. */
export function createMcpManagementCommands({ runtime, sendToRenderer }: McpManagementDependencies): PageCommands {
  // An entry lives from `watch` until `release`; an id that is missing here has ended or never
  // existed.
  const watches = new Map<string, Watch>()

  function watch(pageId: number, { name }: Payload): string {
    if (typeof name !== 'string' || !/^[A-Za-z0-9._-]{1,96}$/.test(name)) refuse('INVALID_MCP_SERVER_NAME')
    const held = [...watches.values()].filter((candidate) => candidate.pageId === pageId)
    if (held.length >= MAX_WATCHES_PER_PAGE) refuse('MCP_SUBSCRIPTION_LIMIT')
    const id = randomUUID()
    // Without `unref` a forgotten reservation could keep the process alive until the timer fires.
    const allocation = setTimeout(() => release(id), ALLOCATION_MS).unref()
    watches.set(id, { pageId, name, released: new AbortController(), isActive: false, allocation })
    return id
  }

  // An unknown id and one held by another page get the same refusal, so a page can't tell them
  // apart.
  function owned(pageId: number, { subscriptionId }: Payload): [string, Watch] {
    const id = String(subscriptionId)
    const found = watches.get(id)
    return found?.pageId === pageId ? [id, found] : refuse('MCP_SUBSCRIPTION_NOT_OWNED')
  }

  function activate(pageId: number, payload: Payload): string {
    const [id, found] = owned(pageId, payload)
    if (found.isActive) refuse('MCP_SUBSCRIPTION_ALREADY_ACTIVE')
    // Set before the pump starts, so a second activation can't open a second stream for the same
    // id.
    found.isActive = true
    clearTimeout(found.allocation)
    // Not awaited: the command answers with the id while the stream runs on.
    void pump(id, found)
    return id
  }

  function unwatch(pageId: number, payload: Payload): string {
    const [id] = owned(pageId, payload)
    release(id)
    return id
  }

  /** Never rejects: what goes wrong is told to the page. */
  async function pump(id: string, { name, pageId, released: { signal } }: Watch): Promise<void> {
    const tell = (payload: object) => sendToRenderer(pageId, AGENT_RUNTIME_MCP_SNAPSHOT_EVENT, payload)
    try {
      for await (const snapshot of runtime.runtimeServiceClient().watchMcpServer({ name }, { signal })) {
        // A page that is gone makes `tell` return false. Returning leaves the loop, which closes
        // the iterator, and the `finally` block releases the watch.
        if (signal.aborted || !tell({ subscriptionId: id, kind: 'snapshot', snapshot })) return
      }
      if (!signal.aborted) tell({ subscriptionId: id, kind: 'closed' })
    } catch (failure) {
      const { code } = (failure ?? {}) as { code?: unknown }
      // After an abort the failure is most likely the abort itself, so the page hears nothing. An
      // error without a code is sent as `UNAVAILABLE`.
      if (!signal.aborted) tell({ subscriptionId: id, kind: 'error', error: { code: code ?? 'UNAVAILABLE' } })
    } finally {
      release(id)
    }
  }

  // May be called twice for one id: after `unwatch` the pump's `finally` comes here again and
  // finds nothing. Deleting the entry before the abort keeps that second call harmless.
  function release(id: string): void {
    const found = watches.get(id)
    if (!found) return
    watches.delete(id)
    clearTimeout(found.allocation)
    found.released.abort()
  }

  const subscriptionCommands: Record<string, (pageId: number, payload: Payload) => string> = {
    agent_runtime_mcp_watch: watch,
    agent_runtime_mcp_activate_watch: activate,
    agent_runtime_mcp_unwatch: unwatch,
  }

  return {
    async handle(command, payload) {
      const call = ownMember<{ method: McpMethod; deadlineMs: number }>(CALLS, command)
      if (call) {
        const { method, deadlineMs } = call
        // Plain calls need no page id, so the sender is checked only for subscriptions further
        // down.
        const client = runtime.runtimeServiceClient()
        return { handled: true, value: await client[method]((payload.request ?? {}) as object, { deadlineMs }) }
      }
      const answer = ownMember(subscriptionCommands, command)
      if (!answer) return { handled: false }
      const { senderWebContentsId } = payload
      if (!isPageId(senderWebContentsId)) return refuse('INVALID_MCP_SUBSCRIPTION_SENDER')
      return { handled: true, value: { subscriptionId: answer(senderWebContentsId, payload) } }
    },

    releaseSender(pageId) {
      // A JavaScript `Map` allows entries to be deleted while it is iterated.
      for (const [id, found] of watches) if (found.pageId === pageId) release(id)
    },

    releaseAll() {
      for (const [id, { pageId }] of watches) {
        // Released first, so the pump sees the abort and stays silent; the page then gets one
        // `closed`, sent here. Reserved watches, which have no pump, are told in the same way.
        release(id)
        sendToRenderer(pageId, AGENT_RUNTIME_MCP_SNAPSHOT_EVENT, { subscriptionId: id, kind: 'closed' })
      }
    },
  }
}

interface Watch {
  pageId: number
  /** The server's. */
  name: string
  /**
   * Goes from false to true once; a watch is never paused or reactivated.
   */
  isActive: boolean
  /** Ends a watch that its page has forgotten to activate. */
  allocation: NodeJS.Timeout
  released: AbortController
}

/**
 * The union of client method names that start with `mcp`; other methods in the table below fail to
 * compile.
 */
type McpMethod = {
  [Name in keyof RuntimeServiceClient]: Name extends `mcp${string}` ? Name : never
}[keyof RuntimeServiceClient]

const QUICK_MS = 5000
const LONG_MS = 35_000

/** Those that may have to start the server take their time. */
const CALLS: { [Name in keyof McpCommands]: { method: MethodLike<Name> & McpMethod; deadlineMs: number } } = {
  agent_runtime_mcp_list: { method: 'mcpList', deadlineMs: QUICK_MS },
  agent_runtime_mcp_read_component: { method: 'mcpReadComponent', deadlineMs: QUICK_MS },
  agent_runtime_mcp_materialize_component: { method: 'mcpMaterializeComponent', deadlineMs: LONG_MS },
  agent_runtime_mcp_create: { method: 'mcpCreate', deadlineMs: LONG_MS },
  agent_runtime_mcp_set_enabled: { method: 'mcpSetEnabled', deadlineMs: LONG_MS },
  agent_runtime_mcp_set_tools: { method: 'mcpSetTools', deadlineMs: QUICK_MS },
  agent_runtime_mcp_set_credentials: { method: 'mcpSetCredentials', deadlineMs: LONG_MS },
  agent_runtime_mcp_remove: { method: 'mcpRemove', deadlineMs: QUICK_MS },
  agent_runtime_mcp_probe: { method: 'mcpProbe', deadlineMs: LONG_MS },
  agent_runtime_mcp_inspect: { method: 'mcpInspect', deadlineMs: QUICK_MS },
  agent_runtime_mcp_update_tool_access: { method: 'mcpUpdateToolAccess', deadlineMs: QUICK_MS },
}

/**
 * The return type `never` lets TypeScript narrow after a check: past the name test in `watch`,
 * `name` is a string.
 */
function refuse(code: string): never {
  throw new AgentRuntimeDeviceCommandError(code)
}
