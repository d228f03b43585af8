import type { CanvasWriterStatus } from '@quillstead/types/desktop-commands/application'
import type { DeviceToolProviderStatus } from '@quillstead/types/device-tools'
import { expect, test, vi } from 'vitest'
import type { McpClient } from './mcp/mcp-client.ts'
import type { McpServerRecord } from './mcp/mcp-records.ts'
import { pluginServer } from './plugin-manager.fixture.ts'
import { createPluginManager, type PluginManagerDependencies } from './plugin-manager.ts'

const READER = 'quillstead-figma-desktop'
const WRITER = 'quillstead-figma-canvas-writer'
const READY: DeviceToolProviderStatus = { installed: true, provisioned: true, enabled: false }

/** Plays the agent and this computer, and tells what was done there. */
function play(servers: readonly McpServerRecord[] = [], canvasWriter?: Partial<CanvasWriterStatus>) {
  const known = new Map(servers.map((server) => [server.name, server]))
  const done: string[] = []
  const fails = new Set<string>()
  const isLeft = vi.fn(() => false)
  let provider = READY

  function act(step: string): void {
    done.push(step)
    if (fails.has(step)) throw new Error(`${step} has failed`)
  }
  function change(server: McpServerRecord, part: Partial<McpServerRecord>): McpServerRecord {
    const changed = { ...(known.get(server.name) ?? server), ...part }
    known.set(server.name, changed)
    return changed
  }
  const mcp: Partial<McpClient> = {
    components: {} as McpClient['components'],
    listConfiguredMcp: async () => [...known.values()],
    async addMcp(name, { tools }) {
      act(`add ${name}`)
      return change(pluginServer(name), { enabledTools: [...tools!.include!] })
    },
    async setMcpEnabled(server, enabled) {
      act(`${enabled ? 'start' : 'stop'} ${server.name}`)
      return change(server, { enabled, connected: enabled })
    },
    async setMcpTools(server, tools) {
      act(`choose tools of ${server.name}`)
      return change(server, { enabledTools: [...tools] })
    },
    testMcp: async () => ({ ok: true, connected: true }) as Awaited<ReturnType<McpClient['testMcp']>>,
  }
  const dependencies: PluginManagerDependencies = {
    mcp: mcp as McpClient,
    getProviderStatus: async () => provider,
    async setProviderState({ tool, operation }) {
      act(`${operation} ${tool}`)
      provider = { ...provider, enabled: operation === 'enable' }
    },
    updateProvider: async () => provider,
    async getCanvasWriterStatus() {
      if (!canvasWriter) throw new Error('Nobody answers')
      return canvasWriter as CanvasWriterStatus
    },
    async syncSkills({ pluginId, enabled, skillNames: skills }) {
      act(`skills ${enabled ? 'on' : 'off'}`)
      return { pluginId, enabled, skills, changed: true }
    },
    refreshCapabilities: async () => act('refresh'),
  }
  const assertOwner = () => {
    if (isLeft()) throw new Error('The owner has left')
  }
  const manager = createPluginManager(assertOwner, dependencies)
  const find = async (name: string) => (await manager.listPlugins()).find((plugin) => plugin.name === name)!
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(console, 'info').mockImplementation(() => {})
  return { manager, find, known, done, fails, isLeft, setProvider: (status: object) => (provider = status) }
}

test('of a plug-in’s servers one is on, with the tools of its version and the plug-in’s skills', async () => {
  const { manager, find, known, done } = play([pluginServer(READER)])
  await manager.setPluginEnabled(await find('figma'), true, 'canvas_writer')
  expect(done).toEqual(['skills on', `stop ${READER}`, `add ${WRITER}`, 'skills on'])

  done.length = 0
  known.set(READER, { ...known.get(READER)!, enabledTools: ['an_old_tool'] })
  await manager.setPluginEnabled(await find('figma'), true, 'desktop')
  expect(done).toEqual([`stop ${WRITER}`, `choose tools of ${READER}`, `start ${READER}`, 'skills on'])

  done.length = 0
  const tools = known.get(READER)!.enabledTools
  known.set(READER, { ...known.get(READER)!, enabledTools: tools.toReversed() })
  await manager.setPluginEnabled(await find('figma'), true, 'desktop')
  expect(done).toEqual(['skills on'])
})

test('Figma is read on when this version of the application can’t draw there', async () => {
  const { manager, find, done } = play([pluginServer(READER)], { running: false })
  const figma = await find('figma')
  done.length = 0
  await expect(manager.setPluginEnabled(figma, true, 'canvas_writer')).rejects.toThrow('此版本不包含')
  expect(done).toEqual([])
})

test('a plug-in is switched back when not all of it can be switched', async () => {
  const { manager, find, known, done, fails } = play()
  const figma = await find('figma')
  fails.add('skills on')
  await expect(manager.setPluginEnabled(figma, true)).rejects.toThrow('skills on has failed')
  expect(done).toEqual([`add ${WRITER}`, 'skills on', `stop ${WRITER}`])
  expect(known.get(WRITER)!.enabled).toBe(false)

  fails.add(`stop ${WRITER}`)
  await expect(manager.setPluginEnabled(figma, true)).rejects.toMatchObject({
    name: 'QuillsteadPluginActivationRollbackError',
    causes: [{ message: 'skills on has failed' }, { message: `stop ${WRITER} has failed` }],
  })

  const browser = await find('browser-automation')
  fails.add('refresh')
  done.length = 0
  const bothFailed = { name: 'QuillsteadPluginActivationRollbackError' }
  await expect(manager.setPluginEnabled(browser, true)).rejects.toMatchObject(bothFailed)
  expect(done).toEqual(['enable browser_use', 'refresh', 'disable browser_use', 'refresh'])
})

test('a plug-in without its skills counts as off until they are there', async () => {
  const { find, done, fails } = play([pluginServer(READER)])
  fails.add('skills on')
  const failed = { enabled: false, lastErrorCode: 'PLUGIN_SKILL_RECONCILIATION_FAILED' }
  expect(await find('figma')).toMatchObject({ ...failed, lastErrorDetail: 'skills on has failed' })
  fails.clear()
  expect(await find('figma')).toMatchObject({ enabled: true })
  await find('figma')
  expect(done).toEqual(['skills on', 'skills on'])
})

test('a component that is missing can’t be switched on, and says why it can’t be installed', async () => {
  const { manager, find, done, setProvider } = play()
  setProvider({ installed: true, enabled: true })
  const browser = await find('browser-automation')
  await expect(manager.setPluginEnabled(browser, true)).rejects.toThrow('signed runtime is unavailable')
  expect(done).toEqual([])
  await manager.setPluginEnabled(browser, false)
  expect(done).toEqual(['disable browser_use', 'refresh'])

  await expect(manager.installPluginRuntime(browser)).rejects.toThrow('could not be installed')
  await manager.installPluginRuntime(await find('computer-use'))
  setProvider({ installed: false, error: 'No Chromium was found' })
  await expect(manager.installPluginRuntime(browser)).rejects.toThrow('No Chromium was found')
  setProvider({ activation_pending: true })
  expect(await manager.installPluginRuntime(browser)).toEqual({ activation_pending: true })
})

test('trying a connection says what is amiss', async () => {
  const { manager, find, setProvider } = play([pluginServer(WRITER)])
  const browser = await find('browser-automation')
  expect(await manager.testPluginConnection(browser, 'device')).toMatchObject({
    ok: false,
    state: 'disabled',
    errorCode: 'device_provider_disabled',
  })
  setProvider({ installed: true, enabled: true, current_version: '1.2.0' })
  expect(await manager.testPluginConnection(browser, 'device')).toMatchObject({
    ok: true,
    toolCount: 2,
    diagnostic: 'browser-use 1.2.0',
  })
  const figma = await find('figma')
  expect(await manager.testPluginConnection(figma, 'canvas_writer')).toMatchObject({ ok: true })
  await expect(manager.testPluginConnection(figma, 'desktop')).rejects.toThrow('Enable this Plugin connection')
})

test('nothing is done, told or answered any more once the owner has left', async () => {
  const { manager, find, done, isLeft } = play()
  const browser = await find('browser-automation')
  const progress = vi.fn()
  isLeft.mockReturnValue(true)
  await expect(manager.setPluginEnabled(browser, true)).rejects.toThrow('has left')
  await expect(manager.updatePluginRuntime(browser, {}, progress)).rejects.toThrow('has left')
  expect(done).toEqual([])

  // They leave while it is listed.
  isLeft.mockReset()
  isLeft.mockReturnValueOnce(false).mockReturnValue(true)
  await expect(manager.listMcp()).rejects.toThrow('has left')
})
