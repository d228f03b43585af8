import { h } from 'vue'
import SkillMarketPage from '../../../../renderer/features/market/screens/SkillMarketPage.vue'
import { playApplications } from '../sample-applications.ts'
import { playMarket } from '../play-market.ts'
import { playPlugins } from '../sample-plugins.ts'
import { playSkills } from '../sample-skills.ts'
import { playToolServers } from '../sample-tool-servers.ts'
import type { Scene } from '../scene.ts'

const MANAGE = '.quillstead-state__actions button'
const PRESSES: Readonly<Record<string, readonly string[]>> = {
  'plug-ins': [MANAGE],
  skills: [MANAGE, '[data-mode="skill"]'],
  skill: [MANAGE, '[data-mode="skill"]', '.skill-panel .application-entry__open'],
  'tool-servers': [MANAGE, '[data-mode="mcp"]'],
  'tool-server': [MANAGE, '[data-mode="mcp"]', '.mcp-market .application-entry__open'],
  'tool-server-new': [MANAGE, '[data-mode="mcp"]', '.market-toolbar__head button'],
}

/** The whole market, with a marketplace of the service and without one. */
export default {
  states: ['marketplace', 'unavailable', ...Object.keys(PRESSES)],
  open(state) {
    const [plugins, servers] = [playPlugins('usual'), playToolServers('usual')]
    const capabilityMarket = { ...plugins.capabilityMarket, ...servers.capabilityMarket }
    const runtime = playMarket({ ...playSkills('usual'), client: plugins.client, capabilityMarket })
    const extensionMarket = state === 'marketplace' ? playApplications('usual').client : undefined
    return () => h(SkillMarketPage, { runtime: { ...runtime, ...(extensionMarket && { extensionMarket }) } })
  },
  presses: (state) => PRESSES[state] ?? [],
} satisfies Scene
