import { ensureProductReadable } from '../read-gate.ts'
import type { CapabilityOperation } from '../records.ts'
import { createRequestOf, type McpServerConfig, sortedNames } from './mcp-create-request.ts'
import {
  type ConnectionTestResult,
  decodeMcpProbe,
  decodeMcpServer,
  decodeMcpSnapshot,
  type McpManagementSnapshot,
  type McpServerRecord,
  type McpToolAccessChange,
  revisionOf,
} from './mcp-records.ts'
import { type McpWatchDependencies, type McpWatcher, watchMcpSnapshots } from './mcp-watch.ts'

/** The agent's tool servers. They live in the device, and the page never talks to one itself. */
export interface McpClient {
  listConfiguredMcp(): Promise<McpServerRecord[]>
  addMcp(name: string, config: McpServerConfig): Promise<McpServerRecord>
  setMcpEnabled(server: McpServerRecord, enabled: boolean): Promise<McpServerRecord>
  /** The agent may use these tools alone. */
  setMcpTools(server: McpServerRecord, toolNames: readonly string[]): Promise<McpServerRecord>
  removeMcp(server: McpServerRecord): Promise<void>
  /** Has the device try the connection. That it doesn't work is an answer like any other. */
  testMcp(server: McpServerRecord): Promise<ConnectionTestResult>
  authorizeMcp(server: McpServerRecord): Promise<CapabilityOperation>
  inspect(server: McpServerRecord): Promise<McpManagementSnapshot>
  /** Fails with UNAVAILABLE when it isn't certain that the change was made: send the same one again. */
  updateToolAccess(server: McpServerRecord, change: McpToolAccessChange): Promise<McpManagementSnapshot>
  watch(server: McpServerRecord, watcher: McpWatcher): Promise<void>
  /** Servers that come with a published component. */
  readonly components: {
    receipt(componentId: string, requestId?: string): Promise<unknown>
    /** Puts the component's server in the place of the expected one. */
    materialize(componentId: string, bundleSha256: Uint8Array, expected?: McpManagementSnapshot): Promise<void>
  }
}

export function createMcpClient(dependencies: McpWatchDependencies): McpClient {
  const { invoke, runtime } = dependencies

  async function ask(operation: string, command: string, request?: object): Promise<Record<string, unknown>> {
    await ensureProductReadable(runtime, 'mcp_product', operation)
    return invoke(`agent_runtime_mcp_${command}`, request && { request })
  }

  async function change(operation: string, server: McpServerRecord, request: object): Promise<unknown> {
    const expectedRevision = revisionOf(server)
    const answer = await ask(operation, operation, { name: server.name, expectedRevision, ...request })
    return answer.server
  }

  return {
    async listConfiguredMcp() {
      const { servers } = await ask('list', 'list')
      return ((servers ?? []) as unknown[]).map(decodeMcpServer)
    },

    async addMcp(name, config) {
      const request = createRequestOf(name, config)
      return decodeMcpServer((await ask('create', 'create', request)).server)
    },

    setMcpEnabled: async (server, enabled) => decodeMcpServer(await change('set_enabled', server, { enabled })),

    async setMcpTools(server, toolNames) {
      const request = { toolFilterConfigured: true, enabledTools: sortedNames(toolNames) }
      return decodeMcpServer(await change('set_tools', server, request))
    },

    async removeMcp(server) {
      await change('remove', server, {})
    },

    testMcp: async ({ name }) => decodeMcpProbe(await ask('probe', 'probe', { name })),

    async authorizeMcp({ name, authType }) {
      if (authType !== 'none') throw new Error('OAuth credential authority for MCP servers is not available yet')
      return {
        operationId: `mcp:${name}:authorization-not-required`,
        kind: 'mcp.authorize',
        target: name,
        status: 'succeeded',
        phase: 'complete',
        progress: 100,
        message: 'MCP server does not require authorization',
        error: '',
        result: {},
        details: {},
        terminal: true,
      }
    },

    inspect: async ({ name }) => decodeMcpSnapshot(await ask('inspect', 'inspect', { name })),

    async updateToolAccess({ name }, accessChange) {
      const answer = await ask('update_access', 'update_tool_access', { name, ...accessChange })
      const { operationId, appliedRevision, snapshot } = answer
      if (operationId !== accessChange.operationId || appliedRevision !== accessChange.expectedRevision + 1n) {
        throw Object.assign(new Error('MCP permission result requires reconciliation'), { code: 'UNAVAILABLE' })
      }
      return decodeMcpSnapshot(snapshot)
    },

    watch: ({ name }, watcher) => watchMcpSnapshots(dependencies, name, watcher),

    components: {
      receipt: (componentId, requestId = '') =>
        invoke('agent_runtime_mcp_read_component', { request: { componentId, requestId } }),

      async materialize(componentId, bundleSha256, expected) {
        const request = {
          componentId,
          bundleSha256,
          expectedInstanceId: expected?.instanceId ?? '',
          expectedRevision: expected?.configurationRevision ?? 0n,
        }
        await invoke('agent_runtime_mcp_materialize_component', { request })
      },
    },
  }
}
