/*
 * Checks three composables for connections against small fake ports: signing in through the
 * browser, switching a plugin on a device, and choosing tools for an agent. Each test mounts its
 * composable through show, works with the refs it returns, and makes the port fail or answer
 * differently along the way. The hook after each test unmounts what was mounted.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { defineComponent } from 'vue'
import type { McpServerRecord, PluginIntegrationSnapshot } from '../../plugins/index.ts'
import type {
  IntegrationConnectionsPort,
  McpAgentAccessPort,
  McpAgentAccessRecord,
  PluginDeviceManagementPort,
} from '../owner/market-ports.ts'
import { useIntegrationConnection } from './use-integration-connection.ts'
import { useMcpAgentAccess } from './use-mcp-agent-access.ts'
import { usePluginDevice } from './use-plugin-device.ts'

const TARGET = { pluginId: 'gmail', connectionId: 'account' }

/**
 * The composables need a component around them for their lifecycle hooks. Mounting runs setup at
 * once, so state is set before it is returned, and flushing the promises lets the first reading
 * finish.
 */
async function show<State>(use: () => State): Promise<State> {
  let state!: State
  const Card = defineComponent({
    setup() {
      state = use()
      return () => null
    },
  })
  const card = mount(Card)
  leave = () => card.unmount()
  await flushPromises()
  return state
}

/**
 * Does nothing until show replaces it, so the hook also works if a test fails before mounting.
 */
let leave = () => {}
afterEach(() => leave())

test('signing in goes on in the browser, unless that page is out of date', async () => {
  // The fake port returns whatever this variable holds at the time of the call, so assigning to it
  // changes what the next reading finds.
  let snapshot: PluginIntegrationSnapshot = {
    ...TARGET,
    status: 'authorization_required',
    existingAccounts: [],
    authorizationUrl: 'https://accounts.example/one',
    expiresAt: new Date(Date.now() + 60_000).toISOString(),
  }
  const port: Partial<IntegrationConnectionsPort> = { read: vi.fn(async () => snapshot) }
  const openUrl = vi.fn(async () => {})
  const onChanged = vi.fn()
  const options = { target: TARGET, port: port as IntegrationConnectionsPort, onSnapshot: vi.fn(), onChanged, openUrl }
  const connection = await show(() => useIntegrationConnection(options))
  await connection.continueAuthorization()
  expect(openUrl).toHaveBeenCalledExactlyOnceWith('https://accounts.example/one')
  // Fails once only. The failure must end up in openFailed and not be thrown at the caller.
  openUrl.mockRejectedValueOnce(new Error('No browser'))
  await connection.continueAuthorization()
  expect(connection.openFailed.value).toBe(true)

  // The sign-in page is now long out of date. Reading that again clears the earlier failure, but
  // it doesn't count as a change of the connection.
  snapshot = { ...snapshot, expiresAt: new Date(0).toISOString() }
  connection.refresh()
  await flushPromises()
  expect([connection.openFailed.value, onChanged.mock.calls.length]).toEqual([false, 0])
  // The account is connected by now, but the composable hasn't read that yet. Continuing must find
  // out and report it instead of opening the address, which is still in the snapshot. The count of
  // 2 is from the two attempts above.
  snapshot = { ...snapshot, status: 'enabled' }
  await connection.continueAuthorization()
  await flushPromises()
  expect(openUrl).toHaveBeenCalledTimes(2)
  expect(onChanged).toHaveBeenCalledOnce()
})

test('what a device has not confirmed can be asked for again, and only that', async () => {
  const status = { installed: true, activationPending: false, canInstall: false, canUpdate: true }
  const idle = { ...status, canEnable: true, canDisable: false }
  // Rejects unless told otherwise, as if the device never answered. A single success is put in
  // front of that further down.
  const setEnabled = vi.fn<PluginDeviceManagementPort['setEnabled']>(() => Promise.reject(new Error('Silent')))
  const port: Partial<PluginDeviceManagementPort> = { read: async () => idle, setEnabled }
  const device = await show(() => usePluginDevice(() => ({ ...TARGET, port: port as PluginDeviceManagementPort })))
  expect(device.status.value).toEqual(idle)
  await device.act('enable')
  expect([device.unconfirmed.value, device.retryAction.value]).toEqual([true, 'enable'])
  setEnabled.mockResolvedValueOnce({ ...idle, enabled: true })
  await device.act(device.retryAction.value!)
  // The second argument is the wanted state. Both calls must ask for true, which shows that the
  // retry repeats the same action.
  expect(setEnabled.mock.calls.map(([, enabled]) => enabled)).toEqual([true, true])
  expect([device.unconfirmed.value, device.retryAction.value]).toEqual([false, undefined])
})

test('chosen tools stay chosen when they could not be saved', async () => {
  const tool = (name: string, selected: boolean) => ({ name, selected, description: '', hostEnabled: true })
  // Starts with 'read' selected, so the two changes below add one name and remove another.
  const record: McpAgentAccessRecord = { enabled: true, current: true, canEnable: true, tools: [tool('read', true)] }
  const save = vi.fn<McpAgentAccessPort['save']>(() => Promise.reject(new Error('Silent')))
  const source = { port: { read: async () => record, save }, item: { id: 'mcp:press' } as McpServerRecord }
  const access = await show(() => useMcpAgentAccess(() => source))
  access.select('write', true)
  access.select('read', false)
  // Selecting changes only what is held locally. Nothing is sent before save.
  expect(save).not.toHaveBeenCalled()
  await access.save()
  expect([[...access.selection.value], access.unconfirmed.value]).toEqual([['write'], true])
  // Answers with exactly the names it was given, so the selection must be the same after the
  // record has been replaced.
  save.mockImplementationOnce(async (known, names) => ({ ...known, tools: names.map((name) => tool(name, true)) }))
  await access.save()
  expect([[...access.selection.value], access.unconfirmed.value]).toEqual([['write'], false])
})
