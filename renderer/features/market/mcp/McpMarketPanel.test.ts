/*
 * Mounts the market panel over tool servers kept in memory and drives it by its buttons and
 * fields, then reads the outcome from the page, the recorded calls and the notices. `open` builds
 * the runtime and lets the first load finish before a test goes on. Questions to the user aren't
 * shown: they gather in `questions`, and a test answers one by calling its `onConfirm`. That array
 * and `notify` are shared by the tests, so both are reset before each.
 */
import { flushPromises, mount, type VueWrapper } from '@vue/test-utils'
import { beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { type MarketQuestion, SkillMarketRuntime } from '../owner/market-runtime.ts'
import McpMarketPanel from './McpMarketPanel.vue'
import McpSetupDialog from './McpSetupDialog.vue'
import { scriptToolServers, snapshotOf, toolServer } from './tool-servers.fixture.ts'

/**
 * Each server given to `open` offers these three, whatever its `enabledTools` says. A name outside
 * them counts as a tool that is gone.
 */
const TOOLS = ['read', 'write', 'print'].map((name) => ({ name, description: `Can ${name}` }))

let questions: MarketQuestion[]
const notify = vi.fn()
// The tests find buttons and messages by their English texts.
beforeAll(() => setInterfaceLocale('en-US'))
beforeEach(() => {
  questions = []
  notify.mockReset()
})

async function open(...servers: Parameters<typeof toolServer>[]) {
  const market = scriptToolServers(servers.map((server) => snapshotOf(toolServer(...server), { tools: TOOLS })))
  // The spies only record. The scripted market still does the work, so the panel sees each change
  // take effect.
  const updateMcpToolAccess = vi.spyOn(market, 'updateMcpToolAccess')
  const addMcp = vi.spyOn(market, 'addMcp')
  const ask = (question: MarketQuestion) => void questions.push(question)
  const runtime = { capabilityMarket: market, client: { notify, confirmDelete: ask, confirmAction: ask } }
  const panel = mount(McpMarketPanel, {
    props: { query: '' },
    global: { provide: { [SkillMarketRuntime as symbol]: runtime } },
    attachTo: document.body,
  })
  // The dialog is looked up in the whole document, so a panel left mounted could be found by the
  // next test.
  onTestFinished(() => panel.unmount())
  await flushPromises()
  return {
    panel,
    market,
    addMcp,
    /** What each change has sent. */
    changes: () => updateMcpToolAccess.mock.calls.map(([, { changes }]) => changes),
  }
}

/**
 * The text has to match in full, counts included, as in 'Needs attention 2'. If there is no such
 * button, the test fails here and not at a later expectation.
 */
async function press(panel: VueWrapper, text: string): Promise<void> {
  await panel
    .findAll('button')
    .find((button) => button.text() === text)!
    .trigger('click')
  await flushPromises()
}

const enabled = (names: string[], isEnabled: boolean) => names.map((toolName) => ({ toolName, enabled: isEnabled }))

test('what was typed stays until the server is there, which then is shown in full', async () => {
  const { panel, addMcp } = await open()
  const dialog = () => document.querySelector('[role="dialog"]')
  const enter = async (selector: string, value: string) => {
    const field = dialog()!.querySelector<HTMLInputElement>(selector)!
    field.value = value
    // Setting `value` from code fires no event, so the form would not notice what was typed.
    field.dispatchEvent(new Event('input'))
    await flushPromises()
  }
  const confirm = async () => {
    dialog()!
      .querySelector('form')!
      .dispatchEvent(new Event('submit', { cancelable: true }))
    await flushPromises()
  }
  ;(panel.vm as unknown as { openCustomDialog(): void }).openCustomDialog()
  await flushPromises()
  await enter('input', ' Harbour  Press ')
  await confirm()
  // The address is still empty, so nothing may be sent.
  expect(addMcp).not.toHaveBeenCalled()

  await enter('input[type="url"]', 'https://press.example')
  // Only the first try is refused. The same form sent again reaches the scripted market.
  addMcp.mockRejectedValueOnce(Object.assign(new Error('moved'), { details: { reason: 'server_moved' } }))
  await confirm()
  expect(dialog()!.textContent).toContain('This address leads to another one.')
  expect(dialog()!.querySelector('input')!.value).toBe(' Harbour  Press ')
  await confirm()
  // Trimmed and split at blanks, ' Harbour  Press ' becomes 'Harbour-Press'. The scripted market
  // turns the hyphen back into a space for the display name.
  expect(addMcp).toHaveBeenLastCalledWith('Harbour-Press', { url: 'https://press.example', enabled: true }, {})
  expect(panel.find('h1').text()).toBe('Harbour Press')
  expect(notify).toHaveBeenLastCalledWith('success', 'Custom MCP service connected', 'McpMarketPanel')
})

test('a server that still starts isn’t called connected', async () => {
  const { panel, market } = await open()
  // Adding still works, but the list that is read afterwards tells of a server without a
  // connection. The message depends on that list.
  vi.spyOn(market, 'listMcp').mockResolvedValue([toolServer('press', { connected: false })])
  panel.getComponent(McpSetupDialog).vm.$emit('add', { name: 'press', server: { command: 'npx', enabled: true } })
  await flushPromises()
  expect(panel.find('h1').text()).toBe('press')
  // Comparing all calls also proves that no success was announced beside the warning.
  expect(notify.mock.calls).toEqual([['warning', expect.stringContaining('not ready'), 'McpMarketPanel']])
})

test('where all tools are allowed, the first choice among them asks', async () => {
  const { panel, changes } = await open(['press', { toolFilterConfigured: false }])
  await press(panel, 'press')
  const print = () => panel.find('[aria-label="Allow print"]')
  await print().trigger('click')
  await flushPromises()
  // The click alone sends nothing, as the choice waits for the answer.
  expect(changes()).toEqual([])
  expect(questions).toMatchObject([{ title: 'Choose tools the assistant can use', okText: 'Select individually' }])
  await questions[0]!.onConfirm()
  await flushPromises()
  // Without a filter `print` was allowed, so the click means taking it away. Only that one change
  // is sent, not a list of those that remain.
  expect(changes()).toEqual([enabled(['print'], false)])
  expect(print().attributes('aria-checked')).toBe('false')
  expect(notify).toHaveBeenCalledWith('success', 'Saved', 'McpToolAccess')
  await print().trigger('click')
  // The first save has set up a filter, so the second click goes through without a question.
  expect(questions).toHaveLength(1)
})

test('a tool that is gone can only be taken away', async () => {
  const { panel, changes } = await open(['press', { enabledTools: ['read', 'fax'] }])
  await press(panel, 'press')
  expect(panel.text()).toContain('faxUnavailable')
  await press(panel, 'Enable all')
  await press(panel, 'Disable all')
  // `read` is allowed already and `fax` no longer exists, so enabling sends just the other two.
  // Disabling then covers all four, `fax` included.
  expect(changes()).toEqual([enabled(['write', 'print'], true), enabled(['read', 'write', 'print', 'fax'], false)])
})

test('servers are found by how they are, and one is removed after a question', async () => {
  const { panel } = await open(
    ['press'],
    ['library', { enabled: false, connected: false }],
    ['map', { connected: false, runtimeState: 'failed' }],
    ['archive', { connected: false, runtimeState: 'connecting' }],
  )
  const names = () => panel.findAll('.application-entry__open').map((name) => name.text())
  // `library` is off and `map` has failed, which makes two that need attention. `archive` is still
  // connecting and is counted with `press`. All four are installed, so none is available.
  expect(panel.find('[role="group"]').text()).toBe('All 4Connected 2Available 0Needs attention 2')
  await press(panel, 'Needs attention 2')
  expect(names()).toEqual(['library', 'map'])
  await press(panel, 'Enable connection')
  // Enabling connects `library` at once in the scripted market, so it drops out of this filter.
  expect(names()).toEqual(['map'])
  await press(panel, 'map')
  await press(panel, 'Remove')
  await questions[0]!.onConfirm()
  await flushPromises()
  await press(panel, 'All 3')
  expect(names()).toEqual(['press', 'library', 'archive'])
})
