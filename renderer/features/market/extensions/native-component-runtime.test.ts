/*
 * Runs the component runtime against two fake devices, one with a plug-in of the application and
 * one with a tool server. pluginOver and serverOver each return a mutable device together with
 * capabilities whose readings look at it anew, so a test can change the device between two timer
 * steps and the polling inside install notices. The switching mocks change nothing on the device,
 * which is why a component still reads as not enabled after a successful install. Both go through
 * runtimeOver, so the choice by profile is exercised too.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { McpManagementSnapshot, PluginConnectionMode, PluginState } from '../../plugins/index.ts'
import { marketScheduler } from '../base/market-scheduler.ts'
import type { CapabilityMarket } from '../owner/market-runtime.ts'
import type { ExtensionMarketClient } from '../service/extension-market-client.ts'
import type { NativeMaterialReceipt } from '../service/native-material.ts'
import { id, sampleEntry } from '../service/extension-service.fixture.ts'
import { createNativeComponentRuntime } from './native-component-runtime.ts'

// Installing waits in steps of a second for up to two minutes, so the tests move time by hand.
beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

/**
 * The controller is dropped at once, so this signal never aborts and the tests can share it.
 */
const { signal } = new AbortController()
/**
 * The installation names release 1001, which has to be the release of sample entry 1. Otherwise
 * read would answer NO_COMPONENT and a plug-in's install would refuse.
 */
const entry = (profile: 'cli' | 'mcp_stdio') =>
  sampleEntry(1, {
    release: { component_id: 'notes', native_execution_profile: profile },
    installation: { installed: true, revision: 1, release_id: id(1001) },
  })
const published: NativeMaterialReceipt = {
  componentId: 'notes',
  artifactContract: 'quillstead.component.v1',
  version: '2.0',
  archiveSha256: 'a'.repeat(64),
}
/**
 * 32 times 'ab' makes 64 hex digits, or 32 bytes of 0xab, which is what materialize expects to be
 * given further down.
 */
const DIGEST = 'ab'.repeat(32)
/**
 * The digest is what sets a bundle apart: a receipt with one can't make a plug-in ready, and a
 * receipt without one can't install a tool server.
 */
const bundle = { ...published, artifactContract: 'quillstead.component-bundle.v1', bundleSha256: DIGEST }

function runtimeOver(receipt: NativeMaterialReceipt, capabilityMarket: object) {
  const client = {
    surface: 'desktop',
    nativeMaterial: vi.fn(async () => receipt),
    newCommandId: () => id(7),
  } as unknown as ExtensionMarketClient
  const capabilities = capabilityMarket as CapabilityMarket
  // The assertion holds because the client above is a desktop with nativeMaterial. Capabilities
  // without nativeComponents give only the plug-in half, which is enough for the 'cli' profile.
  return createNativeComponentRuntime(client, marketScheduler, { capabilityMarket: capabilities })!
}

function pluginOver(changes: Partial<PluginState> = {}, receipt = published) {
  const material = { component_id: 'notes', version: '2.0', archive_sha256: published.archiveSha256 }
  const device = {
    plugin: {
      nativeComponentId: 'notes',
      nativeTarget: 'linux-x64',
      nativeMaterial: undefined,
      installed: false,
      enabled: false,
      discoveredToolCount: 3,
      activeConnectionId: '',
      defaultConnectionId: 'local',
      connectionModes: [{ id: 'local', runtimeKind: 'device_provider' }],
      ...changes,
    } as PluginState,
    // Matches the published id, version and archive digest, so isPublished turns true. A new
    // object takes the old one's place, so a test has to read device.plugin again afterwards.
    bring: () => (device.plugin = { ...device.plugin, installed: true, nativeMaterial: material }),
  }
  const capabilities = {
    listPlugins: async () => [device.plugin],
    installPluginRuntime: vi.fn(async () => ({ activation_pending: true })),
    setPluginEnabled: vi.fn(async () => {}),
  }
  return { device, capabilities, runtime: runtimeOver(receipt, capabilities) }
}

test('a component is installed once the device has exactly what is published', async () => {
  const { device, capabilities, runtime } = pluginOver()
  // Not awaited yet, since install can't settle until the timers move. The looks in seconds 1 to 5
  // find nothing; the one in second 6, after bring, succeeds.
  const installing = runtime.install(entry('cli'), signal)
  await vi.advanceTimersByTimeAsync(5000)
  expect(capabilities.setPluginEnabled).not.toHaveBeenCalled()
  device.bring()
  await vi.advanceTimersByTimeAsync(1000)
  await installing
  expect(capabilities.setPluginEnabled).toHaveBeenCalledWith(device.plugin, true, 'local')
  // Ready but still off, and 'local' is a device_provider, so switching it on is all that is left:
  // hence activationPending.
  expect(await runtime.read(entry('cli'), signal)).toEqual({
    ready: true,
    enabled: false,
    toolCount: 3,
    activationPending: true,
  })
})

test('nobody waits for a component for ever, or longer than they look', async () => {
  const { runtime } = pluginOver()
  // The expectation is attached before time moves, or the rejection would arrive while nothing
  // handles it.
  const failed = expect(runtime.install(entry('cli'), signal)).rejects.toThrow('组件仍在安装中，稍后点击完成安装')
  // Exactly MAX_INSTALLATION_MS: the look in second 120 still finds nothing, and the next turn of
  // the loop gives up.
  await vi.advanceTimersByTimeAsync(120_000)
  await failed

  const leaving = new AbortController()
  const left = expect(runtime.install(entry('cli'), leaving.signal)).rejects.toThrow('left')
  // Half a second is in the middle of a wait, so the abort has to end the wait itself, pass on its
  // reason and leave no timer behind.
  await vi.advanceTimersByTimeAsync(500)
  leaving.abort(new Error('left'))
  await left
  expect(vi.getTimerCount()).toBe(0)
})

test('a component that needs the user’s account is not switched on', async () => {
  const connectionModes = [{ id: 'local', runtimeKind: 'integration' } as PluginConnectionMode]
  const { device, capabilities, runtime } = pluginOver({ connectionModes })
  // The component is here before install starts, so nothing is fetched or waited for and no timer
  // has to move.
  device.bring()
  await runtime.install(entry('cli'), signal)
  expect(capabilities.setPluginEnabled).not.toHaveBeenCalled()
  // canJustEnable refuses 'integration', and the spread then adds no key, so the property is
  // missing rather than false.
  expect(await runtime.read(entry('cli'), signal)).not.toHaveProperty('activationPending')
})

test('what can’t run here keeps nobody from uninstalling', async () => {
  // No plug-in has the id 'notes' now. That makes read throw, while remove finds nothing to switch
  // off and resolves.
  const { runtime } = pluginOver({ nativeComponentId: 'other' })
  await expect(runtime.read(entry('cli'), signal)).rejects.toThrow('当前客户端不支持此插件')
  await runtime.remove(entry('cli'), signal)
  await runtime.remove(sampleEntry(1, { release: { component_id: 'notes' } }), signal)
  // The plug-in runtime has no setToolEnabled, so the refusal comes before any plug-in is looked
  // up.
  await expect(runtime.setToolEnabled(entry('cli'), 'read', true, signal)).rejects.toThrow('当前组件不提供独立工具设置')
})

function serverOver(ownerType = 'component_bundle') {
  // Revision 2 is requested and only 1 observed, so a failure code doesn't count until a test
  // raises observedRevision.
  const device = {
    active: '',
    failureCode: '',
    requestedRevision: 2n,
    observedRevision: 1n,
    server: undefined as McpManagementSnapshot['server'] | undefined,
  }
  const server = (ownerVersion: string) =>
    ({
      name: 'market.notes',
      ownerType,
      ownerId: 'notes',
      ownerVersion,
      connected: true,
      enabled: false,
      toolFilterConfigured: true,
      enabledTools: ['read'],
    }) as unknown as McpManagementSnapshot['server']
  // Built on each call, so it shows the server that materialize has put in place meanwhile.
  const snapshot = () => ({
    server: device.server,
    instanceId: 'instance',
    configurationRevision: 4n,
    inventoryRevision: 5n,
    tools: [{ name: 'read' }, { name: 'write' }],
  })
  const capabilities = {
    listMcp: async () => (device.server ? [device.server] : []),
    inspectMcp: async () => snapshot(),
    setMcpEnabled: vi.fn(async () => {}),
    removeMcp: vi.fn(async () => {}),
    updateMcpToolAccess: vi.fn(async () => snapshot()),
    nativeComponents: {
      // The request id is ignored here, so the revisions move only when a test moves them.
      receipt: async (componentId: string) => ({
        componentId,
        target: 'linux-x64',
        activeBundleSha256: Uint8Array.from(device.active.match(/../g) ?? [], (byte) => Number.parseInt(byte, 16)),
        authorizationFailureCode: '',
        failureCode: device.failureCode,
        observationFailureCode: '',
        requestedRevision: device.requestedRevision,
        observedRevision: device.observedRevision,
      }),
      materialize: vi.fn(async (_: string, digest: Uint8Array) => {
        // A failed expectation rejects materialize and with it install, so a wrong digest fails
        // the test.
        expect(digest).toEqual(new Uint8Array(32).fill(0xab))
        device.server = server(DIGEST)
      }),
    },
  }
  return { device, capabilities, server, runtime: runtimeOver(bundle, capabilities) }
}

test('a tool server is made from its bundle as soon as the device has it', async () => {
  const { device, capabilities, runtime } = serverOver()
  // That was an earlier attempt.
  device.failureCode = 'NO_SPACE'
  const installing = runtime.install(entry('mcp_stdio'), signal)
  await vi.advanceTimersByTimeAsync(3000)
  expect(capabilities.nativeComponents.materialize).not.toHaveBeenCalled()
  Object.assign(device, { active: DIGEST, failureCode: '' })
  await vi.advanceTimersByTimeAsync(1000)
  await installing
  expect(capabilities.setMcpEnabled).toHaveBeenCalledWith(device.server, true)

  const state = await runtime.read(entry('mcp_stdio'), signal)
  expect(state).toMatchObject({ ready: true, enabled: false, toolCount: 2, canManageTools: true })
  // 'read' passes the tool filter but its server is off; 'write' isn't in the filter at all.
  expect(state.tools?.map(({ unavailable_reason: reason }) => reason)).toEqual(['application_pending', 'user_disabled'])

  await runtime.setToolEnabled(entry('mcp_stdio'), 'write', true, signal)
  expect(capabilities.updateMcpToolAccess).toHaveBeenCalledWith(device.server, {
    instanceId: 'instance',
    operationId: id(7),
    expectedRevision: 4n,
    expectedInventoryRevision: 5n,
    changes: [{ toolName: 'write', enabled: true }],
  })
  await expect(runtime.setToolEnabled(entry('mcp_stdio'), 'burn', true, signal)).rejects.toThrow('工具状态已更新')
})

test('what the device could not fetch is told', async () => {
  const { device, runtime } = serverOver()
  // Observed has caught up with requested, 2 and 2, so the code now answers this request. The
  // first look of fetchBundle throws, and no time has to pass.
  Object.assign(device, { failureCode: 'NO_SPACE', observedRevision: 2n })
  await expect(runtime.install(entry('mcp_stdio'), signal)).rejects.toThrow('组件安装失败，请稍后重试')
})

test('a server of the same name that came from elsewhere is left alone', async () => {
  const { device, capabilities, server, runtime } = serverOver('plugin')
  // Name, owner id and version all fit; only the owner type 'plugin' keeps it from counting as the
  // component's.
  device.server = server(DIGEST)
  await expect(runtime.read(entry('mcp_stdio'), signal)).rejects.toThrow('MCP name belongs to another source')
  await runtime.remove(entry('mcp_stdio'), signal)
  expect(capabilities.removeMcp).not.toHaveBeenCalled()
})
