import { computed, onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import type { McpServerRecord, McpTool } from '../../plugins/index.ts'
import { marketScheduler } from '../base/market-scheduler.ts'
import {
  createMcpToolAccessController,
  INITIAL_TOOL_ACCESS,
  type McpToolAccessController,
  type McpToolMarket,
} from './mcp-tool-access-controller.ts'

export interface ListedTool extends McpTool {
  /** Otherwise the server doesn't offer it any more, and the agent may still use it. */
  readonly available: boolean
}

/**
 * The tools of the selected server. Whoever shows the same server shares them, so a change goes on after its page was
 * closed, and is there when it is opened again.
 */
export function useMcpToolAccess(
  market: McpToolMarket,
  selected: Readonly<Ref<McpServerRecord | undefined>>,
  scope: Readonly<Ref<object>>,
) {
  const state = shallowRef(INITIAL_TOOL_ACCESS)
  let controller: McpToolAccessController | undefined
  let leave = () => {}

  watch(
    // A reference among several sources counts as changed whenever any of them is touched.
    [() => selected.value?.id, () => scope.value],
    () => {
      leave()
      leave = () => {}
      controller = undefined
      state.value = INITIAL_TOOL_ACCESS
      if (selected.value) follow(selected.value)
    },
    { immediate: true, flush: 'sync' },
  )
  onScopeDispose(() => leave())

  function follow(server: McpServerRecord): void {
    const shared = controllersOf(market)
    const key = JSON.stringify([scope.value, server.id])
    const known = shared.get(key)
    const own = known ?? createMcpToolAccessController(market, server, scope.value, TOOL_ACCESS_DEPENDENCIES)
    shared.set(key, own)
    controller = own
    leave = own.subscribe(
      (next) => (state.value = next),
      () => {
        if (shared.get(key) === own) shared.delete(key)
      },
    )
    if (!known) own.start()
  }

  const snapshot = computed(() => state.value.snapshot)
  const tools = computed<readonly ListedTool[]>(() => {
    if (!snapshot.value) return []
    const { tools: offered, server } = snapshot.value
    const names = new Set(offered.map(({ name }) => name))
    const gone = server.enabledTools.filter((name) => !names.has(name))
    return [
      ...offered.map(({ name, description }) => ({ name, description, available: true })),
      ...gone.map((name) => ({ name, description: '', available: false })),
    ]
  })

  return {
    state,
    tools,
    reload: async () => controller?.reload(),
    refreshTools: async () => controller?.refreshTools(),
    setTools: (toolNames: readonly string[], enabled: boolean) => controller?.setTools(toolNames, enabled),
    retry: (toolName: string) => controller?.retry(toolName),
  }
}

const TOOL_ACCESS_DEPENDENCIES = { ...marketScheduler, newCommandId: () => crypto.randomUUID() }

const controllers = new WeakMap<McpToolMarket, Map<string, McpToolAccessController>>()

function controllersOf(market: McpToolMarket): Map<string, McpToolAccessController> {
  const known = controllers.get(market) ?? new Map<string, McpToolAccessController>()
  controllers.set(market, known)
  return known
}
