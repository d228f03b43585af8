/*
 * Mounts the market panel over played tool servers and has an entry opened. The state goes
 * unchanged to the played runtime, which makes the scenes differ.
 */
import { defineComponent, h } from 'vue'
import McpMarketPanel from '../../../../renderer/features/market/mcp/McpMarketPanel.vue'
import { provideSkillMarketRuntime } from '../../../../renderer/features/market/owner/market-runtime.ts'
import PageColumn from '../PageColumn.vue'
import { playToolServers } from '../sample-tool-servers.ts'
import type { Scene } from '../scene.ts'

const SWITCHED: readonly string[] = ['saving', 'refused']

/** One tool server with its tools. In the state "many" it has 2,000. */
export default {
  states: [
    'usual',
    'all-allowed',
    'off',
    'gone',
    'undiscovered',
    'failed',
    'looking',
    'not-found',
    'of-plugin',
    'agent-access',
    ...SWITCHED,
  ],
  open: (state) =>
    defineComponent(() => {
      // Called in setup, so the runtime is there before the panel renders.
      provideSkillMarketRuntime(playToolServers(state))
      return () => h(PageColumn, () => h(McpMarketPanel, { query: '' }))
    }),
  // "saving" and "refused" also need the switch of a tool, which is pressed after the entry has
  // been opened.
  presses: (state) => [
    '.application-entry__open',
    ...(SWITCHED.includes(state) ? ['.mcp-tool-row [role="switch"]'] : []),
  ],
} satisfies Scene
