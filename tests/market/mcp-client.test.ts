import { createRequire } from 'node:module'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { DesktopBridgeEvent } from '@quillstead/types/desktop-bridge'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { openTestDevice } from '../../platform/agent-device/src/conversations.fixture.ts'
import { inMemoryClient } from '../../platform/agent-device/src/in-memory-client.fixture.ts'
import { mcpHandlers } from '../../platform/agent-device/src/mcp/mcp-handlers.ts'
import { createServerStore } from '../../platform/agent-device/src/mcp/server-store.ts'
import { createToolServers } from '../../platform/agent-device/src/mcp/tool-servers.ts'
import { createServerSecrets } from '../../platform/agent-device/src/vault/server-secrets.ts'
import type { InvokeCommand } from '../../renderer/agent-runtime/port/device-commands.ts'
import { createMcpClient, type McpClient } from '../../renderer/features/plugins/mcp/mcp-client.ts'
import type { McpManagementSnapshot } from '../../renderer/features/plugins/mcp/mcp-records.ts'
import { createMcpManagementCommands } from '../../shell/commands/agent-runtime/mcp-management.ts'

const EXAMPLE = {
  command: process.execPath,
  args: [
    path.join(
      path.dirname(createRequire(import.meta.url).resolve('@modelcontextprotocol/server-everything/package.json')),
      'dist/index.js',
    ),
    'stdio',
  ],
}
const PAGE = { senderWebContentsId: 1 }

/** The device itself answers, by the shell's own commands. */
let client: McpClient
/** Changes what the page gets of a command's answer. */
let alter: (command: string, answer: object) => object
let restartShell: () => void
beforeEach(() => {
  alter = (_, answer) => answer
  const folder = mkdtempSync(path.join(tmpdir(), 'servers-'))
  const device = openTestDevice({ folder })
  const secrets = createServerSecrets(folder)
  const store = createServerStore(device.store, secrets)
  const servers = createToolServers(store, { info() {}, warn() {} })
  servers.begin(process.env.PATH!)
  const service = inMemoryClient(mcpHandlers(store, servers))

  const listeners = new Set<(event: DesktopBridgeEvent) => void>()
  const commands = createMcpManagementCommands({
    runtime: { runtimeServiceClient: () => service },
    sendToRenderer(_, event, payload) {
      for (const listener of listeners) listener({ event, payload })
      return true
    },
  })
  restartShell = () => commands.releaseAll()
  onTestFinished(async () => {
    commands.releaseSender(PAGE.senderWebContentsId)
    await servers.close()
    secrets.close()
    device.close()
    rmSync(folder, { recursive: true, force: true })
  })
  const invoke = async (command: string, payload?: object) => {
    const { value } = (await commands.handle(command, { ...payload, ...PAGE }, undefined!)) as { value: object }
    return alter(command, value)
  }
  client = createMcpClient({
    invoke: invoke as InvokeCommand,
    async listen(_, handler) {
      listeners.add(handler)
      return () => listeners.delete(handler)
    },
    runtime: {
      getSnapshot: () => ({ state: 'ready', reason: '', status: null }),
      ensureControlPlaneReadyForRead: () => Promise.reject(new Error('It is ready')),
    },
  })
})

test('a server is added without any tool, gets some, is off and on, and goes', async () => {
  const added = await client.addMcp(' my-everything_server ', EXAMPLE)
  expect(added).toMatchObject({
    id: 'mcp:my-everything_server',
    displayName: 'My Everything Server',
    transport: 'stdio',
    ...EXAMPLE,
    origin: 'custom',
    authType: 'none',
    enabled: true,
    connected: true,
    runtimeState: 'ready',
    toolFilterConfigured: true,
    enabledTools: [],
  })
  expect(await client.testMcp(added)).toMatchObject({ ok: true, state: 'ready', errorCode: '' })

  const seen = await client.inspect(added)
  expect(seen).toMatchObject({ configurationRevision: 1n, inventoryRevision: 1n, probeState: 'ready' })
  expect(seen.lastProbeAt).toBeGreaterThan(Date.UTC(2020))
  const change = {
    instanceId: seen.instanceId,
    operationId: 'one',
    expectedRevision: seen.configurationRevision,
    expectedInventoryRevision: seen.inventoryRevision,
    changes: [{ toolName: 'echo', enabled: true }],
  }
  // An answer to something else leaves it open whether the change was made. Sent again, it counts once.
  for (const odd of [{ operationId: 'other' }, { appliedRevision: 3n }]) {
    alter = (_, answer) => ({ ...answer, ...odd })
    await expect(client.updateToolAccess(added, change)).rejects.toMatchObject({ code: 'UNAVAILABLE' })
  }
  alter = (_, answer) => answer
  const changed = await client.updateToolAccess(added, change)
  expect(changed.server.enabledTools).toEqual(['echo'])
  expect((await client.setMcpTools(changed.server, [' get-sum', '', 'echo', 'echo'])).enabledTools).toEqual([
    'echo',
    'get-sum',
  ])

  // Whoever has seen an older state changes nothing.
  await expect(client.setMcpEnabled(added, false)).rejects.toMatchObject({ code: 'RUNTIME_CONFLICT' })
  const [latest] = await client.listConfiguredMcp()
  const off = await client.setMcpEnabled(latest!, false)
  expect(off).toMatchObject({ enabled: false, runtimeState: 'disabled' })
  await client.removeMcp(off)
  expect(await client.listConfiguredMcp()).toEqual([])
  await expect(client.inspect(off)).rejects.toMatchObject({ code: 'RESOURCE_NOT_FOUND' })
})

test('a server that can’t work is refused with the reason, and one of a plug-in is made all the same', async () => {
  const command = 'no-such-command'
  await expect(client.addMcp('odd', { command })).rejects.toMatchObject({ details: { reason: 'command_not_found' } })
  const url = 'http://mara@localhost:1'
  await expect(client.addMcp('odd', { url })).rejects.toMatchObject({ details: { reason: 'address_unusable' } })
  await expect(client.addMcp('奇', { command })).rejects.toMatchObject({ details: { reason: 'name_unusable' } })
  const quillstead = { owner_type: 'plugin', owner_id: 'figma', manifest_version: '2' }
  const owned = await client.addMcp('odd', { command, quillstead })
  expect(owned).toMatchObject({ origin: 'quillstead_plugin', ownerVersion: '2', toolFilterConfigured: false })
  await expect(client.addMcp('odd', { command })).rejects.toMatchObject({ details: { reason: 'name_taken' } })
  expect(await client.testMcp(owned)).toMatchObject({ ok: false, state: 'failed', errorCode: 'command_not_found' })
})

test('whoever watches a server goes on after the shell has let go, and learns of its end', async () => {
  const server = await client.addMcp('one', EXAMPLE)
  const seen: McpManagementSnapshot[] = []
  const errors: Error[] = []
  const watching = client.watch(server, {
    signal: new AbortController().signal,
    onSnapshot: (snapshot) => seen.push(snapshot),
    onError: (error) => errors.push(error),
  })
  await vi.waitFor(() => expect(seen).toHaveLength(1))
  restartShell()
  await vi.waitFor(() => expect(seen).toHaveLength(2))
  expect(errors).toMatchObject([{ message: 'MCP snapshot stream closed' }])
  const { enabledTools } = await client.setMcpTools(server, ['echo'])
  await vi.waitFor(() => expect(seen.at(-1)?.server.enabledTools).toEqual(enabledTools))
  await client.removeMcp(seen.at(-1)!.server)
  await watching
  expect(errors.at(-1)).toMatchObject({ code: 'RESOURCE_NOT_FOUND' })
})

test('a snapshot that can’t be one is refused', async () => {
  const server = await client.addMcp('one', EXAMPLE)
  const { instanceId } = await client.inspect(server)
  for (const odd of [{ instanceId: instanceId.slice(1) }, { snapshotRevision: 0n }, { server: undefined }]) {
    alter = (_, answer) => ({ ...answer, ...odd })
    await expect(client.inspect(server)).rejects.toThrow('Invalid MCP management snapshot')
  }
})
