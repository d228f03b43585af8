/*
 * Checks how a plug-in's state follows from what is known of its servers, its device component and
 * the canvas writer. The states are derived from plain values without a running agent, and mostly
 * from the real built-in definitions. The last test goes one step further and lays the status of
 * an account connection over a derived state.
 */
import type { CanvasWriterStatus } from '@quillstead/types/desktop-commands/application'
import type { DeviceToolProviderStatus } from '@quillstead/types/device-tools'
import { expect, test } from 'vitest'
import { builtinPluginDefinitions, type PluginDefinition } from '../device-tools/index.ts'
import { pluginServer } from './plugin-manager.fixture.ts'
import { applyPluginIntegrationStatus, derivePluginState } from './plugin-state.ts'

const pluginOf = (id: string) => builtinPluginDefinitions.find((plugin) => plugin.id === id)!
/**
 * Leaves out `compatible`, `permission_ready` and `operation_ok`. That this counts as working
 * shows that a missing answer isn't held against the component.
 */
const READY = { installed: true, provisioned: true, enabled: true }
const READER = 'quillstead-figma-desktop'
const WRITER = 'quillstead-figma-canvas-writer'

// The columns after the status are the runtime state, the runtime status and the error code. The
// order of precedence shows where two things are wrong: too old wins over off, and a missing
// permission wins over a failed operation. A component that is off and broken keeps the state
// `disabled` but asks for attention.
test.each<[string, DeviceToolProviderStatus | undefined, string, string, string]>([
  ['nothing is known of it', undefined, 'status_unavailable', 'attention', 'device_provider_status_unavailable'],
  ['it works', READY, 'ready', 'enabled', ''],
  ['it is off', { ...READY, enabled: false }, 'disabled', 'disabled', ''],
  ['it is missing', { enabled: true }, 'not_installed', 'attention', 'device_provider_not_installed'],
  [
    'it is too old, and off',
    { ...READY, enabled: false, compatible: false },
    'incompatible',
    'attention',
    'device_provider_incompatible',
  ],
  [
    'the system forbids it',
    { ...READY, permission_ready: false, operation_ok: false },
    'authorization_required',
    'attention',
    'authorization_required',
  ],
  [
    'it is off and broken',
    { ...READY, enabled: false, operation_ok: false },
    'disabled',
    'attention',
    'device_provider_unhealthy',
  ],
])('a component of this computer: %s', (_, status, runtimeState, runtimeStatus, lastErrorCode) => {
  // For the unknown case `status` is undefined and so is the argument, which makes an empty map:
  // the provider has no entry at all.
  const statuses = new Map(status && [['cua-driver', status]])
  const state = derivePluginState(pluginOf('computer-use'), [], null, statuses)
  const works = runtimeState === 'ready'
  expect(state).toMatchObject({ runtimeState, runtimeStatus, lastErrorCode, connected: works })
  // Offered unless the component is known to be installed, hence also when its status is unknown,
  // but not for one that is installed and too old.
  expect(state.canInstallRuntime).toBe(status?.installed !== true)
})

// Unlike a component that is merely missing, one that isn't supported can't be installed and is
// `inactive`, as there is nothing for the user to do. The component's own error is shown as the
// reason.
test('what this device can’t have is offered to nobody', () => {
  const status = { supported: false, installed: false, error: 'It needs X11' }
  expect(derivePluginState(pluginOf('computer-use'), [], null, new Map([['cua-driver', status]]))).toMatchObject({
    canEnable: false,
    canInstallRuntime: false,
    runtimeStatus: 'inactive',
    lastError: 'It needs X11',
  })
})

test('what isn’t released has no tools, and says so', () => {
  const definition = pluginOf('computer-use')
  // Only the availability is altered, and the component is passed as `READY` below. So it is the
  // release alone that holds the plug-in back.
  const connections = definition.connections.map((one) => ({ ...one, availability: 'coming_soon' as const }))
  const unreleased: PluginDefinition = { ...definition, connections }
  expect(derivePluginState(unreleased, [], null, new Map([['cua-driver', READY]]))).toMatchObject({
    runtimeStatus: 'attention',
    discoveredToolCount: 0,
    canEnable: false,
    lastErrorCode: 'device_provider_execution_not_released',
    lastError: expect.stringContaining('CuaDriver'),
  })
})

test('Figma works by the server that is on, and servers of others don’t count', () => {
  const figma = pluginOf('figma')
  // Each has a fitting server name but fails on another count: the first on its owner, the second
  // on its origin. With both ignored, Figma is as if it had no server.
  const foreign = [pluginServer(READER, { ownerId: 'gmail' }), pluginServer(WRITER, { origin: 'quillstead_mcp' })]
  expect(derivePluginState(figma, foreign)).toMatchObject({ installed: false, activeConnectionId: 'canvas_writer' })
  // The writer is listed first but is off, so the reader has to be chosen because it is on and not
  // because of its place.
  const servers = [pluginServer(WRITER, { enabled: false }), pluginServer(READER)]
  const state = derivePluginState(figma, servers)
  expect(state).toMatchObject({ installed: true, activeConnectionId: 'desktop', connected: true })
  // The general code of the server is turned into one that names what isn't running in the case of
  // Figma.
  const closed = { connected: false, lastErrorCode: 'external_runtime_unavailable' }
  expect(derivePluginState(figma, [pluginServer(READER, closed)])).toMatchObject({
    runtimeStatus: 'attention',
    lastErrorCode: 'figma_desktop_mcp_not_running',
  })
})

// The server reports `connected_empty` in all four cases, so the differences come from the
// writer's status alone. When that is unknown, the server's state stays, but the plug-in doesn't
// count as connected.
test.each<[string, Partial<CanvasWriterStatus> | null, string, boolean]>([
  ['reads and draws', { companionConnected: true, fullDuplexReady: true }, 'ready', true],
  ['is too old', { companionConnected: true, fullDuplexReady: false }, 'companion_upgrade_required', false],
  ['isn’t there', { companionConnected: false }, 'awaiting_companion', false],
  ['is unknown', null, 'connected_empty', false],
])('the canvas writer, whose plug-in in Figma %s', (_, status, runtimeState, connected) => {
  const server = pluginServer(WRITER, { runtimeState: 'connected_empty' })
  const state = derivePluginState(pluginOf('figma'), [server], status as CanvasWriterStatus | null)
  expect(state).toMatchObject({ runtimeState, connected })
})

test('Figma begins with a choice that this version has', () => {
  // A writer that is known not to run is `unavailable`, and the choice moves to `desktop`. Without
  // any status, as in the test of the foreign servers, it stays with `canvas_writer`.
  const none = { running: false, endpoint: '', companionConnected: false } as CanvasWriterStatus
  const state = derivePluginState(pluginOf('figma'), [], none)
  expect(state).toMatchObject({ activeConnectionId: 'desktop', canEnable: true })
  expect(state.connectionModes.map(({ availability }) => availability)).toEqual([
    'available',
    'unavailable',
    'coming_soon',
  ])
})

test('a connection by an account tells how it is, and no other kind can', () => {
  // Before any status is applied, the account connection can't be enabled.
  const gmail = derivePluginState(pluginOf('gmail'), [])
  expect(gmail).toMatchObject({ canEnable: false, lastErrorCode: 'binding_transport_unavailable' })
  const snapshot = { pluginId: 'gmail', connectionId: 'account', existingAccounts: [] }
  const enabled = applyPluginIntegrationStatus(gmail, { ...snapshot, status: 'enabled' })
  expect(enabled).toMatchObject({ canEnable: true, installed: true, enabled: true, runtimeStatus: 'enabled' })
  // Applied over the enabled state: a failure takes away `enabled` but leaves `installed`, so the
  // connection isn't shown as never set up.
  expect(applyPluginIntegrationStatus(enabled, { ...snapshot, status: 'failed' })).toMatchObject({
    installed: true,
    enabled: false,
    runtimeStatus: 'attention',
    runtimeState: 'failed',
  })
  const figma = derivePluginState(pluginOf('figma'), [])
  // The plug-in id fits the state, and the status is refused all the same, by an error and not by
  // returning the state unchanged.
  const foreign = { ...snapshot, pluginId: 'figma', connectionId: 'desktop', status: 'enabled' as const }
  expect(() => applyPluginIntegrationStatus(figma, foreign)).toThrow('identity mismatch')
})
