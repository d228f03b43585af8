import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import { createRequire } from 'node:module'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { McpOrigin, McpRuntimeState } from '@quillstead/agent-protocol/local_runtime'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { openTestDevice, type TestDevice } from '../conversations.fixture.ts'
import { inMemoryClient } from '../in-memory-client.fixture.ts'
import { createServerSecrets, type ServerSecrets } from '../vault/server-secrets.ts'
import { mcpHandlers } from './mcp-handlers.ts'
import { createServerStore } from './server-store.ts'
import { createToolServers, type ToolServers } from './tool-servers.ts'

const EXAMPLE = path.join(
  path.dirname(createRequire(import.meta.url).resolve('@modelcontextprotocol/server-everything/package.json')),
  'dist/index.js',
)

let folder: string
let device: TestDevice
let secrets: ServerSecrets
let servers: ToolServers
let client: ReturnType<typeof inMemoryClient>

beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), 'servers-'))
  device = openTestDevice({ folder })
  secrets = createServerSecrets(folder)
  open()
})

afterEach(async () => {
  await servers.close()
  secrets.close()
  device.close()
  rmSync(folder, { recursive: true, force: true })
})

/** As another process finds it. */
function open(): void {
  const store = createServerStore(device.store, secrets)
  servers = createToolServers(store, { info() {}, warn() {} })
  servers.begin(process.env.PATH!)
  client = inMemoryClient(mcpHandlers(store, servers))
}

function program(name: string, ...args: string[]) {
  const transport = { case: 'stdio', value: { command: process.execPath, arguments: args } } as const
  return { name, transport, origin: McpOrigin.CUSTOM, enabled: true, toolFilterConfigured: true }
}

/** A server in one line of code that answers as it is told: by method, in JSON. */
function scripted(name: string, answers: object, more = '') {
  const code = `
    const answers = ${JSON.stringify({
      initialize: {
        protocolVersion: '2025-06-18',
        capabilities: { tools: {} },
        serverInfo: { name: 'scripted', version: '1' },
      },
      ...answers,
    })}
    ${more}
    require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
      const { id, method } = JSON.parse(line)
      if (id !== undefined && answers[method]) console.log(JSON.stringify({ jsonrpc: '2.0', id, result: answers[method] }))
    })`
  return program(name, '-e', code)
}

test('a server is added, its tools are chosen one by one, and it is off and on again with that choice', async () => {
  const { server } = await client.mcpCreate(program('everything', EXAMPLE, 'stdio'))
  expect(server).toMatchObject({ connected: true, runtimeState: McpRuntimeState.READY, revision: 1n, enabledTools: [] })
  // The same again is the same server.
  expect((await client.mcpCreate(program('everything', EXAMPLE, 'stdio'))).server?.revision).toBe(1n)
  await expect(client.mcpCreate(program('everything', 'other.js'))).rejects.toMatchObject({ code: 'RUNTIME_CONFLICT' })

  const { instanceId, inventoryRevision, tools } = await client.mcpInspect({ name: 'everything' })
  expect(tools.map(({ name }) => name)).toContain('echo')
  const change = {
    name: 'everything',
    instanceId,
    operationId: 'first',
    expectedRevision: 1n,
    expectedInventoryRevision: inventoryRevision,
    changes: [{ toolName: 'echo', enabled: true }],
  }
  const answer = await client.mcpUpdateToolAccess(change)
  expect(answer).toMatchObject({ appliedRevision: 2n, snapshot: { server: { enabledTools: ['echo'] } } })
  expect((await client.mcpUpdateToolAccess(change)).appliedRevision).toBe(2n)
  await expect(client.mcpUpdateToolAccess({ ...change, operationId: 'late' })).rejects.toMatchObject({
    code: 'RUNTIME_CONFLICT',
  })

  const off = await client.mcpSetEnabled({ name: 'everything', expectedRevision: 2n, enabled: false })
  expect(off.server).toMatchObject({ connected: false, runtimeState: McpRuntimeState.DISABLED, enabledTools: ['echo'] })
  const on = await client.mcpSetEnabled({ name: 'everything', expectedRevision: 3n, enabled: true })
  expect(on.server).toMatchObject({ connected: true, enabledTools: ['echo'] })
})

test('whoever watches a server sees it change until it is removed, and a restart doesn’t count back', async () => {
  await client.mcpCreate(scripted('one', { 'tools/list': { tools: [] } }))
  const { snapshotRevision } = await client.mcpInspect({ name: 'one' })
  await servers.close()
  open()
  const seen: bigint[] = []
  const watching = (async () => {
    for await (const snapshot of client.watchMcpServer({ name: 'one' })) seen.push(snapshot.snapshotRevision)
  })()
  const ended = expect(watching).rejects.toMatchObject({ code: 'RESOURCE_NOT_FOUND' })
  await vi.waitFor(async () => expect((await client.mcpInspect({ name: 'one' })).server?.connected).toBe(true))
  await client.mcpRemove({ name: 'one', expectedRevision: 1n })
  await ended
  expect(seen[0]).toBeGreaterThanOrEqual(snapshotRevision)
  expect(seen).toEqual([...new Set(seen)].toSorted((one, other) => Number(one - other)))
})

test('what can’t work is refused with the reason, and nothing of it stays', async () => {
  const at = (url: string) => ({ ...program('odd'), transport: { case: 'streamableHttp', value: { url } } as const })
  const withHttp = async (answer: Parameters<typeof createServer>[1], use: (url: string) => Promise<void>) => {
    const http: Server = createServer(answer)
    await new Promise<void>((resolve) => http.listen(0, '127.0.0.1', resolve))
    await use(`http://127.0.0.1:${(http.address() as AddressInfo).port}/mcp`).finally(() => {
      http.closeAllConnections()
      http.close()
    })
  }
  const refused = async (request: Parameters<typeof client.mcpCreate>[0], reason: string) => {
    await expect(client.mcpCreate(request)).rejects.toMatchObject({ details: { reason } })
    expect((await client.mcpList({})).servers).toEqual([])
  }

  const missing = { command: 'no-such-command --at all' }
  await refused({ ...program('odd'), transport: { case: 'stdio', value: missing } }, 'command_not_found')
  await refused(program('odd', '-e', ''), 'server_ended')
  await refused(program('odd', '-e', 'process.stdout.write("x".repeat(4e7))'), 'answer_too_large')
  await withHttp(
    (_, response) => response.writeHead(401).end(),
    (url) => refused(at(url), 'sign_in_required'),
  )
  await withHttp(
    (_, response) => response.writeHead(307, { location: 'https://example.org/mcp' }).end(),
    (url) => refused(at(url), 'server_moved'),
  )
  await withHttp(
    (_, response) => response.end('<p>Hello'),
    (url) => refused(at(url), 'not_a_tool_server'),
  )
  await withHttp(
    (_, response) => {
      response.writeHead(200, { 'content-type': 'application/json' })
      const write = (): void => void response.write(' '.repeat(1e6), (error) => error ?? write())
      write()
    },
    (url) => refused(at(url), 'answer_too_large'),
  )
  await withHttp(
    (_, response) => {
      response.writeHead(200, { 'content-type': 'text/event-stream' })
      response.write(`data: ${'x'.repeat(11e6)}`)
    },
    (url) => refused(at(url), 'answer_too_large'),
  )
  let free = ''
  await withHttp(
    () => {},
    async (url) => void (free = url),
  )
  await refused(at(free), 'external_runtime_unavailable')
  for (const url of ['ftp://example.org', 'https://me:secret@example.org', 'nonsense']) {
    await expect(client.mcpCreate(at(url))).rejects.toMatchObject({ code: 'INVALID_REQUEST' })
  }
  const credentials = { bearerToken: Buffer.from('secret') }
  await expect(client.mcpCreate({ ...at('http://example.org'), credentials })).rejects.toMatchObject({
    code: 'INVALID_REQUEST',
  })
})

test('nonsense among its tools costs a server only those, and all pages of the list count', async () => {
  const tools = [
    {
      name: 'good',
      inputSchema: { type: 'object', properties: { a: { type: 'string' }, b: true }, required: ['a', 'b'] },
    },
    { name: 'no schema' },
    { inputSchema: { type: 'object' } },
    null,
    { name: 'task', inputSchema: { type: 'object' }, execution: { taskSupport: 'required' } },
    { name: 'odd output', inputSchema: { type: 'object' }, outputSchema: { type: 'nonsense' } },
  ]
  await client.mcpCreate(scripted('many', { 'tools/list': { tools, nextCursor: 'again' } }))
  const { tools: found } = await client.mcpInspect({ name: 'many' })
  expect(found.map(({ name }) => name)).toEqual(['good', 'odd output'])
})

test('a server ends with all that it has started', async () => {
  const start = `
    const child = require('node:child_process').spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'])
    answers['tools/list'] = { tools: [{ name: 'pid-' + child.pid, inputSchema: { type: 'object' } }] }`
  await client.mcpCreate(scripted('parent', {}, start))
  const pid = Number((await client.mcpInspect({ name: 'parent' })).tools[0]!.name.slice(4))
  expect(process.kill(pid, 0)).toBe(true)
  await client.mcpSetEnabled({ name: 'parent', expectedRevision: 1n, enabled: false })
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'))
})

test.runIf(process.platform === 'linux')(
  'a key that a server gets in its environment shows in no list of programs',
  async () => {
    const key = 'KEY=sk-marked-0123456789abcdef'
    const { transport, ...server } = scripted('secretive', { 'tools/list': { tools: [] } })
    const { command, arguments: given } = transport.value
    const value = { command: '/usr/bin/env', arguments: [key, command, ...given] }
    await client.mcpCreate({ ...server, transport: { ...transport, value } })
    const shown = readdirSync('/proc')
      .filter((name) => /^\d+$/.test(name))
      .flatMap((pid) => readIfThere(`/proc/${pid}/cmdline`))
    expect(shown.filter((line) => line.includes(key))).toEqual([])
  },
)

/** A program may end meanwhile. */
function readIfThere(file: string): string[] {
  try {
    return [readFileSync(file, 'utf8')]
  } catch {
    return []
  }
}

test('keys among arguments and variables are in no file, and gone with the server', async () => {
  const key = 'sk-marked-0123456789abcdef'
  const environment = [{ name: 'SERVICE_KEY', value: Buffer.from(key) }]
  const request = { ...program('keys', '--key', key), enabled: false, credentials: { environment } }
  const { server } = await client.mcpCreate(request)
  expect(server).toMatchObject({ environmentKeys: ['SERVICE_KEY'], stdio: { arguments: ['--key', key] } })
  const files = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  expect(files.map(({ name }) => name)).toEqual(expect.arrayContaining(['ledger.db', 'vault.db']))
  for (const file of files) expect(readFileSync(path.join(file.parentPath, file.name)).includes(key)).toBe(false)
  const { instanceId } = await client.mcpInspect({ name: 'keys' })
  await client.mcpRemove({ name: 'keys', expectedRevision: 1n })
  expect(secrets.get(instanceId)).toBe(null)
})
