/*
 * Runs the plug-in manager against a real device and a small MCP server that plays Figma on a free
 * port. The plug-in is first switched on while nobody listens there, then the server starts and
 * the connection is tested again, and at last the plug-in is switched off. The manager's other
 * dependencies are stubs, so only the MCP part does real work.
 */
import { createServer, type Server } from 'node:http'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createMcpClient } from '../../renderer/features/plugins/mcp/mcp-client.ts'
import { createPluginManager } from '../../renderer/features/plugins/plugin-manager.ts'
import { quietPort } from '../shell/quiet-port.ts'
import { openToolServers } from './device-servers.ts'

/** Plays the server that Figma's desktop program has while a file is open. */
async function openFigma(port: number): Promise<Server> {
  // Server and transport are made anew for every request. Without a session id generator the
  // transport keeps no sessions, so nothing has to last from one request to the next.
  const http = createServer(async (request, response) => {
    const figma = new McpServer({ name: 'figma', version: '1' })
    for (const name of ['get_metadata', 'get_screenshot']) {
      figma.registerTool(name, {}, () => ({ content: [{ type: 'text', text: 'Poster' }] }))
    }
    const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined })
    await figma.connect(transport)
    await transport.handleRequest(request, response)
  })
  // Waits for the listening callback, so that a test can connect as soon as this resolves.
  await new Promise<void>((resolve) => http.listen(port, '127.0.0.1', resolve))
  return http
}

async function closeFigma(http: Server): Promise<void> {
  // close() stops new connections but calls back only when the open ones have ended. Kept-alive
  // connections could hold that up, so they are cut before the wait.
  const closed = new Promise((resolve) => http.close(resolve))
  http.closeAllConnections()
  await closed
}

test('the agent reads what is open in Figma once Figma is there', async () => {
  // Its own port may be taken.
  const port = quietPort()
  const mcp = createMcpClient(openToolServers().access)
  const manager = createPluginManager(() => {}, {
    mcp: {
      ...mcp,
      // Only the port in the plug-in's own address changes, so the rest of its configuration is
      // tested as it is.
      addMcp: (name, config) => mcp.addMcp(name, { ...config, url: config.url!.replace(':3845', `:${port}`) }),
    },
    getProviderStatus: async () => ({}),
    setProviderState: async () => {},
    updateProvider: async () => ({}),
    getCanvasWriterStatus: async () => null,
    syncSkills: async ({ pluginId, enabled, skillNames: skills }) => ({ pluginId, enabled, skills, changed: true }),
    refreshCapabilities: async () => {},
  })
  // Reads the list afresh each time, because a plug-in read earlier would still show its old
  // state.
  const readFigma = async () => (await manager.listPlugins()).find(({ name }) => name === 'figma')!

  // Switching on succeeds although nothing answers: the plug-in counts as enabled, and the trouble
  // shows in its runtime status.
  await manager.setPluginEnabled(await readFigma(), true, 'desktop')
  await vi.waitFor(async () =>
    expect(await readFigma()).toMatchObject({
      activeConnectionId: 'desktop',
      enabled: true,
      runtimeStatus: 'attention',
      lastErrorCode: 'figma_desktop_mcp_not_running',
    }),
  )

  const figma = await openFigma(port)
  onTestFinished(() => closeFigma(figma))
  // The two tools are the ones that openFigma registers.
  expect(await manager.testPluginConnection(await readFigma(), 'desktop')).toMatchObject({ ok: true, toolCount: 2 })
  expect(await readFigma()).toMatchObject({ connected: true, runtimeStatus: 'enabled', lastErrorCode: '' })
  // The plug-in's server works now, yet it isn't listed among the user's own.
  expect(await manager.listMcp()).toEqual([])

  // Off is not gone: the plug-in stays installed.
  await manager.setPluginEnabled(await readFigma(), false, 'desktop')
  expect(await readFigma()).toMatchObject({ installed: true, enabled: false, runtimeStatus: 'disabled' })
})
