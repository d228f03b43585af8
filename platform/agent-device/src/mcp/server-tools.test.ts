/*
 * Runs an agent, driven by a scripted model provider, against tool servers that are real child
 * processes. Each test adds a server through the same handlers that clients use, plays the model's
 * calls and then looks at the outcome of the run and at what the provider was sent. The agent,
 * secrets, servers and client are made anew for every test. One server comes from a package; the
 * others are small scripts handed to Node on its command line.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { McpOrigin } from '@quillstead/agent-protocol/local_runtime'
import { ArtifactKind } from '@quillstead/agent-protocol/resource_records'
import { call } from '@quillstead/test-model-provider/turns'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { inMemoryClient } from '../in-memory-client.fixture.ts'
import { openTestAgent, type TestAgent } from '../loop/agent-loop.fixture.ts'
import type { ToolSource } from '../tool-contract/tool.ts'
import { createServerSecrets, type ServerSecrets } from '../vault/server-secrets.ts'
import { mcpHandlers } from './mcp-handlers.ts'
import { createServerStore } from './server-store.ts'
import { createServerTools } from './server-tools.ts'
import { createToolServers, type ToolServers } from './tool-servers.ts'

/**
 * Finds the package's folder through its `package.json` and takes the program from there, wherever
 * the package is installed.
 */
const EXAMPLE = path.join(
  path.dirname(createRequire(import.meta.url).resolve('@modelcontextprotocol/server-everything/package.json')),
  'dist/index.js',
)
const PICTURE = { mediaType: 'image/png', width: 1, height: 1 }

let folder: string
let agent: TestAgent
let secrets: ServerSecrets
let servers: ToolServers
let client: ReturnType<typeof inMemoryClient>

beforeEach(async () => {
  folder = mkdtempSync(path.join(tmpdir(), 'servers-'))
  secrets = createServerSecrets(folder)
  // The agent wants its tool sources when it opens, but the server tools need the agent's device.
  // So an empty source goes in first, and `Object.assign` below fills that same object; a new
  // object would never reach the agent.
  const source: ToolSource = { tools: () => [] }
  agent = await openTestAgent({ toolSources: [source] })
  const store = createServerStore(agent.device.store, secrets)
  servers = createToolServers(store, { info() {}, warn() {} })
  servers.begin(process.env.PATH!)
  client = inMemoryClient(mcpHandlers(store, servers))
  const texts = { picture: async () => PICTURE }
  Object.assign(source, createServerTools({ ...agent.device, store, servers, texts }))
})

// The servers close first, while the store and the secrets they work with are still open; the
// folder goes last, after the secrets in it are closed.
afterEach(async () => {
  await servers.close()
  secrets.close()
  await agent.close()
  rmSync(folder, { recursive: true })
})

/**
 * Starts the server with the Node that runs the tests. Without `enabledTools` no filter is set,
 * which is different from a filter with an empty list.
 */
async function add(name: string, args: string[], enabledTools?: string[]) {
  const transport = { case: 'stdio', value: { command: process.execPath, arguments: args } } as const
  const tools = { toolFilterConfigured: enabledTools !== undefined, enabledTools }
  return client.mcpCreate({ name, transport, origin: McpOrigin.CUSTOM, enabled: true, ...tools })
}

/**
 * Looks at the latest request to the model, so the agent must have been asked something before.
 */
const offeredNames = () =>
  (agent.provider.requests.at(-1)!.body.tools as { function: { name: string } }[]).map((tool) => tool.function.name)

test('the agent uses an allowed tool after a yes, which counts for this very server', async () => {
  await add('every.thing', [EXAMPLE, 'stdio'], ['echo', 'get-tiny-image', 'get-sum'])
  await agent.ask('Go')
  const names = offeredNames()
  // The three allowed tools come first, and three more are not from this server. `get-sum` stands
  // before `get-tiny-image`, although the filter names them the other way round.
  expect(names).toHaveLength(6)
  const [echo, sum, image] = names as [string, string, string]
  // The dot in the server's name becomes an underscore for the model, with eight hexadecimal
  // digits at the end. The recorded call below still shows `every.thing`.
  expect(echo).toMatch(/^mcp__every_thing__echo_[\da-f]{8}$/)

  // Two turns with the same tool but only one decision: the second call completes only if the
  // approval for the session covers it.
  agent.provider.play([call(echo, { message: 'Hello' })], [call(echo, { message: 'Again' })])
  const run = await agent.ask('Say hello', { permission_mode: 'supervised' })
  expect((await agent.question()).prompt).toMatchObject({ arguments: { input: { message: 'Hello' } } })
  await agent.decide('approve_session')
  await agent.reaches(run, 'completed')
  expect((await agent.outcome(run)).calls).toMatchObject([
    { tool: 'mcp__every.thing__echo', status: 'completed', result: { text: 'Echo: Hello' } },
    { status: 'completed', result: { text: 'Echo: Again' } },
  ])

  // With full access nobody is asked. The second call has text where a number belongs; it must
  // fail by itself while the run still completes.
  agent.provider.play([call(image)], [call(sum, { a: 'one' })])
  const other = await agent.say('A picture', { permission_mode: 'full_access' })
  await agent.reaches(other, 'completed')
  expect((await agent.outcome(other)).calls).toMatchObject([
    { status: 'completed', result: { pictures: [expect.any(String)] } },
    { status: 'failed', result: { error: expect.stringContaining('a') } },
  ])
  // People see it as well.
  const [picture, ...others] = agent.device.artifacts.ofConversation(agent.chat.id)
  expect(picture).toMatchObject({ kind: ArtifactKind.IMAGE, title: 'get-tiny-image.png' })
  expect(others).toEqual([])
})

/**
 * Uses the older `definitions` and a reference into it. It has to reach the provider unchanged,
 * for under another name the reference would lead nowhere.
 */
const WATERING = {
  type: 'object',
  properties: { bed: { $ref: '#/definitions/Bed' } },
  definitions: { Bed: { enum: ['roses', 'herbs'] } },
}

test('of very many tools the agent gets those that it has looked for', async () => {
  // A whole server in one script: it reads a JSON message per line and answers by method. Messages
  // without an `id` are notifications and get no answer. All 2000 tools come on one page, as there
  // is no `nextCursor`.
  const code = `
    const tools = Array.from({ length: 2000 }, (_, n) => ({ name: 'tool-' + n, inputSchema: { type: 'object' } }))
    Object.assign(tools[7], { description: 'Waters the garden', inputSchema: ${JSON.stringify(WATERING)} })
    const answers = {
      initialize: { protocolVersion: '2025-06-18', capabilities: { tools: {} }, serverInfo: { name: 'x', version: '1' }, instructions: 'Ask me twice' },
      'tools/list': { tools },
    }
    require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
      const { id, method } = JSON.parse(line)
      if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, result: answers[method] }))
    })`
  await add('garden', ['-e', code])
  // The words are turned round against the description 'Waters the garden'. As every tool belongs
  // to the server `garden`, only the description can bring `tool-7` to the top.
  agent.provider.play(
    [call('tool_catalog_search', { query: 'garden waters' })],
    [call('tool_catalog_activate', { names: ['mcp__garden__tool-7'] })],
  )
  const run = await agent.ask('Water the garden')
  const { calls } = await agent.outcome(run)
  expect((calls[0]!.result as { tools: object[] }).tools[0]).toMatchObject({ name: 'mcp__garden__tool-7' })
  const { tools } = agent.provider.requests.at(-1)!.body
  // Without what it refers to, strict providers refuse the whole request.
  expect(tools).toContainEqual(expect.objectContaining({ function: expect.objectContaining({ parameters: WATERING }) }))
  // Only the activated tool has joined the offer; the other 1999 stay out.
  expect(offeredNames()).toHaveLength(6)
  // The server's instructions must stand in the first message to the model.
  expect(JSON.stringify(agent.provider.requests.at(-1)!.body.messages[0])).toContain('Ask me twice')
})

test('a server that dies costs one call, and one that never answers waits no longer than the user', async () => {
  // A call is answered by the tool's name, anything else by its method. `work` finds its answer,
  // `hang` finds none and stays silent, and `die` ends the process before anything is written.
  const code = `
    const tools = ['die', 'hang', 'work'].map((name) => ({ name, inputSchema: { type: 'object' } }))
    const answers = {
      initialize: { protocolVersion: '2025-06-18', capabilities: { tools: {} }, serverInfo: { name: 'x', version: '1' } },
      'tools/list': { tools },
      work: { content: [{ type: 'text', text: 'Done well' }] },
    }
    require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
      const { id, method, params } = JSON.parse(line)
      if (params?.name === 'die') process.exit(1)
      const result = answers[params?.name ?? method]
      if (id !== undefined && result) console.log(JSON.stringify({ jsonrpc: '2.0', id, result }))
    })`
  await add('odd', ['-e', code])
  const permitted = { permission_mode: 'full_access' }
  agent.provider.play([call('mcp__odd__die')], [call('mcp__odd__work')], [call('mcp__odd__hang')])
  const run = await agent.say('Go', permitted)
  // Waits until the third call is running; cancelling sooner could hit one of the first two and
  // prove nothing about a silent server.
  await vi.waitFor(async () => expect((await agent.outcome(run)).calls[2]?.status).toBe('running'))
  await agent.chat.cancel(run)
  await agent.reaches(run, 'cancelled')
  // `work` completes after `die` has ended the process, so the server must have been started again
  // in between.
  expect((await agent.outcome(run)).calls).toMatchObject([
    { status: 'failed', result: { error: expect.stringContaining('ended') } },
    { status: 'completed', result: { text: 'Done well' } },
    { tool: 'mcp__odd__hang' },
  ])
  // The cancelled call must not block the connection for the next run.
  agent.provider.play([call('mcp__odd__work')])
  const next = await agent.say('Once more', permitted)
  await agent.reaches(next, 'completed')
  expect((await agent.outcome(next)).calls).toMatchObject([{ status: 'completed' }])
})
