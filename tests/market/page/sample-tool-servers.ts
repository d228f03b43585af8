/*
 * Plays the agent's tool servers for a page, with one print shop's server as the one that varies.
 * toolServersIn turns the state word into snapshots, scriptToolServers makes a market out of them,
 * and ANSWERS replaces single methods that should wait or fail. The tables are looked up by the
 * same word, and a word without an entry changes nothing. The state 'agent-access' also adds a
 * port that narrows the tools for one agent.
 */
import {
  scriptToolServers,
  snapshotOf,
  toolServer,
} from '../../../renderer/features/market/mcp/tool-servers.fixture.ts'
import type { McpMarketRuntime } from '../../../renderer/features/market/mcp/use-mcp-market.ts'
import type { McpAgentAccessPort } from '../../../renderer/features/market/owner/market-ports.ts'
import type { SkillMarketRuntime } from '../../../renderer/features/market/owner/market-runtime.ts'
import type { McpManagementSnapshot, McpServerRecord, McpTool } from '../../../renderer/features/plugins/index.ts'
import { playMarket } from './play-market.ts'

const TOOLS: readonly McpTool[] = [
  ['list_papers', 'Papers in stock, with their weight, colour and price for each sheet.'],
  [
    'quote_job',
    'Price and day of delivery for a print job, from its size, number of copies and paper. The price holds for 14 days.',
  ],
  ['check_file', 'Whether a file can be printed, and what is missing.'],
  ['upload_file', 'Sends a file to the press and attaches it to an order.'],
  ['place_order', 'Places an order. The press starts on the next working day.'],
  ['cancel_order', 'Cancels an order that is not on the press yet.'],
  ['track_order', 'Where an order stands, and when it can be collected.'],
  ['list_invoices', 'Invoices of the last two years, with their payments.'],
].map(([name = '', description = '']) => ({ name, description }))
/**
 * Five of the eight names in TOOLS, spelled alike because they are compared as strings.
 */
const ALLOWED = ['list_papers', 'quote_job', 'check_file', 'track_order', 'list_invoices']

/**
 * Months count from zero, so this is 10 March 2026 at 14:26. It is taken in the local time zone,
 * which keeps the clock time the same on machines in different zones.
 */
const NOW = new Date(2026, 2, 10, 14, 26).getTime()

/** The servers that Mara has, by the name of the state in which they are. */
export function toolServersIn(state: string): McpManagementSnapshot[] {
  // The state's own fields come last and win. In 'gone' the allowed names grow to six, of which
  // 'fax_order' isn't among TOOLS, as if the server had dropped it.
  const press = toolServer('Harbour-Press', {
    displayName: 'Harbour Press',
    url: 'https://harbour-press.example/mcp',
    enabledTools: ALLOWED,
    ...PRESS[state],
  })
  const tools = state === 'many' ? manyTools() : TOOLS
  const others = [
    toolServer('Studio-Archive', { displayName: 'Studio Archive', transport: 'stdio', command: 'studio-archive' }),
    toolServer('Art-Walk-Map', { displayName: 'Art Walk Map', connected: false, runtimeState: 'failed' }),
    toolServer('Town-Library', { displayName: 'Town Library', enabled: false, connected: false }),
  ]
  // The spread for 'undiscovered' has to stay last, since it replaces the tools and counts set
  // above it. There null stands for a count that isn't known, unlike zero. `probeState` follows
  // the record: null when the server is off, otherwise by whether it is connected.
  const shown = snapshotOf(press, {
    tools,
    lastProbeAt: NOW,
    promptCount: 2,
    resourceCount: 14,
    // Nobody looks at one that is off.
    probeState: press.enabled ? (press.connected ? 'ready' : 'failed') : null,
    ...(state === 'undiscovered' && { tools: [], inventoryRevision: 0n, promptCount: null, resourceCount: null }),
  })
  return state === 'empty' ? [] : [shown, ...others.map((server) => snapshotOf(server, { tools: TOOLS }))]
}

const LOST = { connected: false, runtimeState: 'failed' } as const
/**
 * An empty `enabledTools` isn't enough to tell that all tools are allowed: 'all-allowed' also sets
 * `toolFilterConfigured` to false, which 'undiscovered' does not.
 */
const PRESS: Partial<Record<string, Partial<McpServerRecord>>> = {
  'all-allowed': { toolFilterConfigured: false, enabledTools: [] },
  off: { enabled: false, connected: false, runtimeState: 'disabled' },
  'of-plugin': { origin: 'quillstead_plugin', source: 'Quillstead' },
  gone: { enabledTools: [...ALLOWED, 'fax_order'] },
  undiscovered: {
    ...LOST,
    enabledTools: [],
    lastErrorCode: 'server_unreachable',
    lastError: 'The server can’t be reached.',
  },
  failed: {
    ...LOST,
    transport: 'stdio',
    url: '',
    command: 'harbour-press',
    lastErrorCode: 'server_ended',
    lastError: 'The program has ended before it answered.',
    lastErrorDetail: 'Error: The file press.toml has no section [account]\n    at readAccount (press.js:12:9)',
  },
}

/**
 * The rejections that use this error are made inside functions, at the time of the call. Rejected
 * promises made while the module loads would be reported as unhandled.
 */
const NOT_THERE = new Error('The agent isn’t there.')

/** What goes another way than usual. */
const ANSWERS: Partial<Record<string, Partial<McpMarketRuntime['capabilityMarket']>>> = {
  loading: { listMcp: never },
  unreadable: { listMcp: () => Promise.reject(NOT_THERE) },
  looking: { inspectMcp: never },
  'not-found': { inspectMcp: () => Promise.reject(NOT_THERE) },
  saving: { updateMcpToolAccess: never },
  refused: {
    // The message is not the only thing a caller can go by: this error carries a `code`, and the
    // one for adding a server carries a reason in `details`.
    updateMcpToolAccess: () => Promise.reject(Object.assign(new Error('Too late'), { code: 'RUNTIME_CONFLICT' })),
    addMcp: () => Promise.reject(Object.assign(new Error('No command'), { details: { reason: 'command_not_found' } })),
  },
}

/** Plays the agent's servers. Changes are kept as long as the page is open. */
export function playToolServers(state: string): SkillMarketRuntime {
  // ANSWERS must be spread second. In 'saving', for example, only updateMcpToolAccess is replaced,
  // and the other methods stay scripted.
  const capabilityMarket = { ...scriptToolServers(toolServersIn(state)), ...ANSWERS[state] }
  return playMarket({ capabilityMarket, ...(state === 'agent-access' && { mcpAgentAccess }) })
}

/** One agent may use less than the others. */
const mcpAgentAccess: McpAgentAccessPort = {
  // Only the first tool, 'list_papers', starts as selected. 'quote_job' is allowed at the host but
  // not selected, and 'upload_file' is neither.
  read: async () => ({
    enabled: true,
    current: true,
    canEnable: true,
    tools: TOOLS.map(({ name, description }, index) => ({
      name,
      description,
      selected: index === 0,
      hostEnabled: ALLOWED.includes(name),
    })),
  }),
  // Answers with a new record and stores nothing, so the next `read` shows the first selection
  // again.
  save: async (record, toolNames) => ({
    ...record,
    tools: record.tools.map((tool) => ({ ...tool, selected: toolNames.includes(tool.name) })),
  }),
}

function never(): Promise<never> {
  return new Promise(() => {})
}

/**
 * Goes round TOOLS and numbers the names, which keeps all 2000 distinct: index 0 gives
 * 'list_papers_1', index 8 gives 'list_papers_9', and index 1999 gives 'list_invoices_2000'.
 */
function manyTools(): McpTool[] {
  return Array.from({ length: 2000 }, (_, index) => {
    const { name, description } = TOOLS[index % TOOLS.length]!
    return { name: `${name}_${index + 1}`, description }
  })
}
