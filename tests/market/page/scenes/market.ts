/*
 * Puts the sample plug-ins, skills and tool servers together into one runtime for the whole market
 * page. The samples are in their usual state throughout; the state word only decides which tab or
 * entry is pressed and whether a marketplace is there.
 */
import { h } from 'vue'
import SkillMarketPage from '../../../../renderer/features/market/screens/SkillMarketPage.vue'
import { playApplications } from '../sample-applications.ts'
import { playMarket } from '../play-market.ts'
import { playPlugins } from '../sample-plugins.ts'
import { playSkills } from '../sample-skills.ts'
import { playToolServers } from '../sample-tool-servers.ts'
import type { Scene } from '../scene.ts'

const PRESSES: Readonly<Record<string, readonly string[]>> = {
  skills: ['[data-mode="skill"]'],
  skill: ['[data-mode="skill"]', '.skill-panel .application-entry__open'],
  'tool-servers': ['[data-mode="mcp"]'],
  'tool-server': ['[data-mode="mcp"]', '.mcp-market .application-entry__open'],
  'tool-server-new': ['[data-mode="mcp"]', '.market-toolbar__head button'],
}

/** The whole market, with a marketplace of the service and without one. */
export default {
  states: ['marketplace', 'unavailable', ...Object.keys(PRESSES)],
  open(state) {
    const [plugins, servers] = [playPlugins('usual'), playToolServers('usual')]
    // Where both have a method of the same name, the one of the tool servers wins.
    const capabilityMarket = { ...plugins.capabilityMarket, ...servers.capabilityMarket }
    const runtime = playMarket({ ...playSkills('usual'), client: plugins.client, capabilityMarket })
    // Only 'marketplace' gets a client. In the other states the key is left out of the runtime
    // altogether.
    const extensionMarket = state === 'marketplace' ? playApplications('usual').client : undefined
    return () => h(SkillMarketPage, { runtime: { ...runtime, ...(extensionMarket && { extensionMarket }) } })
  },
  presses: (state) => PRESSES[state] ?? [],
} satisfies Scene
