/*
 * Turns the page's requests about MCP servers into device commands and decodes the answers into
 * records. Most commands pass through ask, which waits for the read gate before it sends anything;
 * those for components go to the device directly, and watching is left to watchMcpSnapshots.
 * Changes to a server carry the revision the caller has seen, which is why the methods take a
 * whole record and not just a name.
 */
import type { InvokeCommand } from '../../../agent-runtime/port/device-commands.ts'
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
  /**
   * Sends the revision of the record it is given. Use the returned record for the next change, not
   * the old one.
   */
  setMcpEnabled(server: McpServerRecord, enabled: boolean): Promise<McpServerRecord>
  /** The agent may use these tools alone. */
  setMcpTools(server: McpServerRecord, toolNames: readonly string[]): Promise<McpServerRecord>
  removeMcp(server: McpServerRecord): Promise<void>
  /** Has the device try the connection. That it doesn't work is an answer like any other. */
  testMcp(server: McpServerRecord): Promise<ConnectionTestResult>
  /**
   * Succeeds only for servers whose authType is 'none'; others reject.
   */
  authorizeMcp(server: McpServerRecord): Promise<CapabilityOperation>
  inspect(server: McpServerRecord): Promise<McpManagementSnapshot>
  /** Fails with UNAVAILABLE when it isn't certain that the change was made: send the same one again. */
  updateToolAccess(server: McpServerRecord, change: McpToolAccessChange): Promise<McpManagementSnapshot>
  watch(server: McpServerRecord, watcher: McpWatcher): Promise<void>
  /** Servers that come with a published component. */
  readonly components: {
    /**
     * Without a requestId an empty one is sent. The answer is passed on undecoded, hence unknown.
     */
    receipt(componentId: string, requestId?: string): Promise<unknown>
    /** Puts the component's server in the place of the expected one. */
    materialize(componentId: string, bundleSha256: Uint8Array, expected?: McpManagementSnapshot): Promise<void>
  }
}

export function createMcpClient(dependencies: McpWatchDependencies): McpClient {
  const { invoke, runtime } = dependencies

  // Has the type of invoke, so it can take its place. The gate is told the operation without the
  // common prefix: 'agent_runtime_mcp_set_tools' becomes 'set_tools'. If the gate rejects, the
  // command isn't sent.
  const ask: InvokeCommand = async (command, ...payload) => {
    await ensureProductReadable(runtime, 'mcp_product', command.replace('agent_runtime_mcp_', ''))
    return invoke(command, ...payload)
  }
  // Names the server together with the revision this change is based on.
  const seen = (server: McpServerRecord) => ({ name: server.name, expectedRevision: revisionOf(server) })

  return {
    async listConfiguredMcp() {
      const { servers } = await ask('agent_runtime_mcp_list')
      return servers.map(decodeMcpServer)
    },

    async addMcp(name, config) {
      // Built before anything is sent, so a config that createRequestOf refuses rejects without
      // reaching the device.
      const request = createRequestOf(name, config)
      return decodeMcpServer((await ask('agent_runtime_mcp_create', { request })).server)
    },

    async setMcpEnabled(server, enabled) {
      const request = { ...seen(server), enabled }
      return decodeMcpServer((await ask('agent_runtime_mcp_set_enabled', { request })).server)
    },

    async setMcpTools(server, toolNames) {
      // The filter counts as configured even for an empty list, which sets an empty selection
      // apart from having no filter.
      const request = { ...seen(server), toolFilterConfigured: true, enabledTools: sortedNames(toolNames) }
      return decodeMcpServer((await ask('agent_runtime_mcp_set_tools', { request })).server)
    },

    async removeMcp(server) {
      await ask('agent_runtime_mcp_remove', { request: seen(server) })
    },

    // Goes by name alone, without a revision.
    testMcp: async ({ name }) => decodeMcpProbe(await ask('agent_runtime_mcp_probe', { request: { name } })),

    async authorizeMcp({ name, authType }) {
      // With nothing to authorize, a finished operation is made up here, so callers can treat it
      // like one that ran. The device isn't asked.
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

    inspect: async ({ name }) => decodeMcpSnapshot(await ask('agent_runtime_mcp_inspect', { request: { name } })),

    async updateToolAccess({ name }, accessChange) {
      // The expected revision comes from the change itself, not from the server record, of which
      // only the name is used.
      const answer = await ask('agent_runtime_mcp_update_tool_access', {
        request: { name, ...accessChange, changes: [...accessChange.changes] },
      })
      const { operationId, appliedRevision, snapshot } = answer
      // The answer must belong to this very operation and be exactly one revision further: with 7n
      // expected, 8n is accepted and 9n is not. Revisions are bigints, hence 1n.
      if (operationId !== accessChange.operationId || appliedRevision !== accessChange.expectedRevision + 1n) {
        // The code lets callers tell this uncertain outcome from a refusal. Repeating the change
        // with the same operationId keeps it recognisable as the same one.
        throw Object.assign(new Error('MCP permission result requires reconciliation'), { code: 'UNAVAILABLE' })
      }
      return decodeMcpSnapshot(snapshot)
    },

    watch: ({ name }, watcher) => watchMcpSnapshots(dependencies, name, watcher),

    components: {
      // Uses invoke and not ask, so reading a receipt doesn't wait for the gate.
      receipt: (componentId, requestId = '') =>
        invoke('agent_runtime_mcp_read_component', { request: { componentId, requestId } }),

      async materialize(componentId, bundleSha256, expected) {
        // Without an expected snapshot the request names no instance and gives revision 0n.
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
