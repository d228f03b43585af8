/*
 * Tests the MCP client against a real device in this process, with the protocol's example server
 * started as a program. Each test gets its own device and client, so names are free again and
 * revisions start over. Failures that a real device wouldn't produce are made by setting
 * device.alter, which changes an answer on its way back after the device has already done the
 * work.
 */
import { createRequire } from 'node:module'
import path from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { createMcpClient, type McpClient } from '../../renderer/features/plugins/mcp/mcp-client.ts'
import type { McpManagementSnapshot } from '../../renderer/features/plugins/mcp/mcp-records.ts'
import { openToolServers } from './device-servers.ts'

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
/** The device itself answers. */
let device: ReturnType<typeof openToolServers>
let client: McpClient
beforeEach(() => {
  device = openToolServers()
  client = createMcpClient(device.access)
})

test('a server is added without any tool, gets some, is off and on, and goes', async () => {
  // The spaces around the name are dropped for the id, and the display name is made from its
  // parts: my-everything_server becomes My Everything Server.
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
  // Tells milliseconds from seconds: the start of 2020 is about 1.58 trillion in milliseconds,
  // which a present time in seconds wouldn't reach.
  expect(seen.lastProbeAt).toBeGreaterThan(Date.UTC(2020))
  // The operation id marks every sending of this change as the same one. The two revisions say
  // which state it was made for.
  const change = {
    instanceId: seen.instanceId,
    operationId: 'one',
    expectedRevision: seen.configurationRevision,
    expectedInventoryRevision: seen.inventoryRevision,
    changes: [{ toolName: 'echo', enabled: true }],
  }
  // An answer to something else leaves it open whether the change was made. Sent again, it counts once.
  for (const odd of [{ operationId: 'other' }, { appliedRevision: 3n }]) {
    // Only the answer is falsified. The device has received the change, and the client can't tell
    // from such an answer what became of it.
    device.alter = (_, answer) => ({ ...answer, ...odd })
    await expect(client.updateToolAccess(added, change)).rejects.toMatchObject({ code: 'UNAVAILABLE' })
  }
  device.alter = (_, answer) => answer
  // The third sending still expects the first revision and is accepted, because the device knows
  // the operation id.
  const changed = await client.updateToolAccess(added, change)
  expect(changed.server.enabledTools).toEqual(['echo'])
  // Names are trimmed, empty ones dropped and repeated ones merged, so four entries leave two
  // tools.
  expect((await client.setMcpTools(changed.server, [' get-sum', '', 'echo', 'echo'])).enabledTools).toEqual([
    'echo',
    'get-sum',
  ])

  // Whoever has seen an older state changes nothing.
  await expect(client.setMcpEnabled(added, false)).rejects.toMatchObject({ code: 'RUNTIME_CONFLICT' })
  // `added` still has the revision from before the tools changed, so the current record is fetched
  // first.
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
  // The command is missing here as well, yet the name is the reason given: it is judged first.
  await expect(client.addMcp('奇', { command })).rejects.toMatchObject({ details: { reason: 'name_unusable' } })
  const quillstead = { owner_type: 'plugin', owner_id: 'figma', manifest_version: '2' }
  // With an owner, the same missing command is accepted, and the trouble shows only when the
  // server is tested. It also shows that the refused attempts above left the name free.
  const owned = await client.addMcp('odd', { command, quillstead })
  expect(owned).toMatchObject({ origin: 'quillstead_plugin', ownerVersion: '2', toolFilterConfigured: false })
  await expect(client.addMcp('odd', { command })).rejects.toMatchObject({ details: { reason: 'name_taken' } })
  expect(await client.testMcp(owned)).toMatchObject({ ok: false, state: 'failed', errorCode: 'command_not_found' })
})

test('whoever watches a server goes on after the shell has let go, and learns of its end', async () => {
  const server = await client.addMcp('one', EXAMPLE)
  const seen: McpManagementSnapshot[] = []
  const errors: Error[] = []
  // The signal is never aborted, so `watching` can settle only when the server itself is gone.
  const watching = client.watch(server, {
    signal: new AbortController().signal,
    onSnapshot: (snapshot) => seen.push(snapshot),
    onError: (error) => errors.push(error),
  })
  await vi.waitFor(() => expect(seen).toHaveLength(1))
  // Ends the shell's subscriptions. The client reports that once as an error, subscribes again and
  // so gets a second snapshot without any change to the server.
  device.restartShell()
  await vi.waitFor(() => expect(seen).toHaveLength(2))
  expect(errors).toMatchObject([{ message: 'MCP snapshot stream closed' }])
  const { enabledTools } = await client.setMcpTools(server, ['echo'])
  await vi.waitFor(() => expect(seen.at(-1)?.server.enabledTools).toEqual(enabledTools))
  // Takes the record from the newest snapshot, since the one from the start is out of date after
  // the change of tools.
  await client.removeMcp(seen.at(-1)!.server)
  // Resolves rather than rejects: the end of the server reaches the watcher through onError.
  await watching
  expect(errors.at(-1)).toMatchObject({ code: 'RESOURCE_NOT_FOUND' })
})

test('a snapshot that can’t be one is refused', async () => {
  const server = await client.addMcp('one', EXAMPLE)
  const { instanceId } = await client.inspect(server)
  // An id one character short, a revision of zero and a missing server: each alone must spoil an
  // otherwise good answer.
  for (const odd of [{ instanceId: instanceId.slice(1) }, { snapshotRevision: 0n }, { server: undefined }]) {
    device.alter = (_, answer) => ({ ...answer, ...odd })
    await expect(client.inspect(server)).rejects.toThrow('Invalid MCP management snapshot')
  }
})
