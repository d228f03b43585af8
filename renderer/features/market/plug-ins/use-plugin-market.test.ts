/*
 * Runs `usePluginMarket` inside an empty component over a faked runtime, and checks what it lists,
 * what it reports and how it treats calls that overlap. `open` hands back the market together with
 * its mocks, the notices it gave and a way to confirm the last question. The first load starts
 * while the component is mounted, so the tests flush promises before they read the list.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { defineComponent, ref, shallowRef } from 'vue'
import { builtinPluginDefinitions } from '../../device-tools/index.ts'
import { derivePluginState, type PluginIntegrationSnapshot, type PluginState } from '../../plugins/index.ts'
import type { MarketQuestion } from '../owner/market-runtime.ts'
import { isListedBy, statusOf } from './plugin-status.ts'
import { type PluginMarket, type PluginMarketRuntime, usePluginMarket } from './use-plugin-market.ts'

const READY = { installed: true, provisioned: true, enabled: true }
/**
 * The map has a state for `browser-use` alone, so plug-ins that depend on another runtime are
 * derived without one.
 */
const PLUGINS = builtinPluginDefinitions.map((plugin) =>
  derivePluginState(plugin, [], null, new Map([['browser-use', READY]])),
)
const find = (name: string) => PLUGINS.find((plugin) => plugin.name === name)!

/**
 * The argument becomes the `nativeOnly` option. `query` is handed back as a ref, so that a test
 * can type into the search after mounting.
 */
function open(nativeOnly = false) {
  const notices: string[] = []
  let question: MarketQuestion | undefined
  const capabilityMarket = {
    listPlugins: vi.fn(async (): Promise<readonly PluginState[]> => PLUGINS),
    setPluginEnabled: vi.fn(async () => {}),
    installPluginRuntime: vi.fn(async () => ({})),
    updatePluginRuntime: vi.fn<PluginMarketRuntime['capabilityMarket']['updatePluginRuntime']>(async () => ({})),
    testPluginConnection: vi.fn<PluginMarketRuntime['capabilityMarket']['testPluginConnection']>(),
  }
  const client: PluginMarketRuntime['client'] = {
    notify: (kind, message) => void notices.push(`${kind}: ${message}`),
    confirmAction: (asked) => void (question = asked),
  }
  const query = ref('')
  const options = { runtime: { capabilityMarket, client }, query, scope: shallowRef({}), nativeOnly: ref(nativeOnly) }
  let market!: PluginMarket
  // The composable registers watchers and needs a component's setup to run in. Nothing is
  // rendered, as the tests read the returned object alone.
  const Panel = defineComponent({
    setup() {
      market = usePluginMarket(options)
      return () => null
    },
  })
  mount(Panel)
  // Works only after the market has asked something; before that there is no question to confirm
  // and this throws.
  const confirm = () => question!.onConfirm()
  return { market, capabilityMarket, notices, query, confirm }
}

test('plug-ins are found by what they do, and sorted by how they are', async () => {
  const { market, query } = open()
  await flushPromises()
  const names = () => market.visibleItems.value.map(({ name }) => name)
  expect(names()).toEqual(['browser-automation', 'computer-use', 'figma', 'gmail'])
  // The word is no part of the name `figma`, so other text of the plug-in is searched too.
  // Capitals and outer spaces don't count.
  query.value = ' GET_FIGJAM '
  expect(names()).toEqual(['figma'])
  query.value = ''
  market.filter.value = 'available'
  expect(names()).toEqual(['computer-use', 'figma'])

  // A missing environment value moves the plug-in out of the enabled list, and it isn't offered as
  // available either.
  const incomplete = { ...find('browser-automation'), missingEnvironment: ['KEY'] }
  const lists = (['enabled', 'available', 'attention'] as const).filter((filter) => isListedBy(filter, incomplete))
  expect(lists).toEqual(['attention'])
  // Nobody can do anything about it.
  expect(statusOf({ ...find('gmail'), runtimeStatus: 'attention' })).toBe('planned')

  const { market: native } = open(true)
  await flushPromises()
  expect(native.items.value).toHaveLength(2)
})

test('one thing is done at a time, and what fails is told', async () => {
  const { market, capabilityMarket, notices } = open()
  await flushPromises()
  capabilityMarket.setPluginEnabled.mockRejectedValueOnce(new Error('The skills are missing'))
  // The first call marks the market as busy before it waits for anything, so the second returns at
  // once. Neither promise rejects, because the failure ends up in `error` and in a notice.
  await Promise.all([market.setEnabled(find('figma'), true), market.setEnabled(find('figma'), true)])
  expect(capabilityMarket.setPluginEnabled).toHaveBeenCalledOnce()
  expect(notices).toEqual(['error: The skills are missing'])
  expect([market.busy.value, market.error.value]).toEqual([false, 'The skills are missing'])
  await market.setEnabled(find('figma'), true)
  expect(market.error.value).toBe('')
  expect(notices[1]).toMatch(/^success/)
})

test('an update tells how far it is, and that it waits for the agent', async () => {
  const { market, capabilityMarket, notices, confirm } = open()
  await flushPromises()
  // Left open, so that the state in the middle of an update can be looked at.
  const reply = Promise.withResolvers<object>()
  capabilityMarket.updatePluginRuntime.mockImplementationOnce((_plugin, _scope, onProgress) => {
    // Reported before the mock has even returned. This arrives only because the operation is set
    // up ahead of the call.
    onProgress!({ tool: 'browser_use', stage: 'downloading', progress: 40, message: 'Half', loadedBytes: 4 })
    return reply.promise
  })
  market.updateRuntime(find('browser-automation'))
  // Asking alone starts nothing.
  expect(market.operation.value).toBeUndefined()
  void confirm()
  expect(market.operation.value).toMatchObject({ phase: 'downloading', progress: 40, details: { loadedBytes: 4 } })
  expect(market.operationActive.value).toBe(true)
  reply.resolve({ activation_pending: true })
  await flushPromises()
  // Progress stays at the reported 40, since an update that waits for activation doesn't move it
  // to 100.
  expect(market.operation.value).toMatchObject({ phase: 'activation_pending', progress: 40, terminal: true })
  expect(notices).toEqual([expect.stringMatching(/^warning/)])

  capabilityMarket.updatePluginRuntime.mockRejectedValueOnce(new Error('No space'))
  market.updateRuntime(find('browser-automation'))
  void confirm()
  await flushPromises()
  expect(market.operation.value).toMatchObject({ status: 'failed', progress: 100, error: 'No space', terminal: true })
})

test('what a connection tells counts more than a list that was asked for before', async () => {
  const { market, capabilityMarket } = open()
  await flushPromises()
  market.openDetail(find('gmail'))
  const late = Promise.withResolvers<readonly PluginState[]>()
  capabilityMarket.listPlugins.mockReturnValueOnce(late.promise)
  void market.refresh()
  const snapshot: PluginIntegrationSnapshot = {
    pluginId: 'gmail',
    connectionId: 'account',
    status: 'enabled',
    existingAccounts: [],
  }
  // Arrives while the refresh is still waiting, and makes the answer of that refresh outdated.
  market.acceptIntegrationSnapshot(snapshot)
  late.resolve(PLUGINS)
  await flushPromises()
  // Had the late list been applied, the plug-in would be back to its state from before the
  // snapshot.
  expect([market.selected.value?.enabled, market.loading.value]).toEqual([true, false])

  // A plug-in that is gone can't be looked at any more.
  capabilityMarket.listPlugins.mockResolvedValueOnce([])
  await market.refresh()
  expect([market.selected.value, market.selectedConnectionId.value]).toEqual([undefined, ''])
})
