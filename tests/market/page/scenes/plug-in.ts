/*
 * Opens the plug-in list and presses its way to one plug-in. The state word sets the sample
 * answers and also picks the selectors, which go from the entry in the list to a dialog or the
 * Figma guide where one is needed.
 */
import { defineComponent, h } from 'vue'
import { provideSkillMarketRuntime } from '../../../../renderer/features/market/owner/market-runtime.ts'
import PluginMarketPanel from '../../../../renderer/features/market/plug-ins/PluginMarketPanel.vue'
import PageColumn from '../PageColumn.vue'
import { playPlugins } from '../sample-plugins.ts'
import type { Scene } from '../scene.ts'

// In the order of the catalog.
const [COMPUTER, FIGMA, GMAIL] = [2, 3, 4].map((place) => `.application-entry:nth-child(${place}) button`)
const WRITER = '.plugin-modes__mode:nth-child(2)'
/**
 * The order counts: the last selector matches only an article whose second mode is already
 * pressed, so it can't hit a button of the first mode.
 */
const GUIDE = [FIGMA!, WRITER, `article:has(${WRITER}[aria-pressed="true"]) .plugin-management button`]

/**
 * The keys are also the list of states, so a new state needs an entry here.
 */
const PRESSES: Readonly<Record<string, readonly string[]>> = {
  usual: [COMPUTER!],
  forbidden: [COMPUTER!],
  missing: [COMPUTER!],
  unsupported: [COMPUTER!],
  updating: [
    COMPUTER!,
    '.plugin-management .quillstead-button--primary',
    '[role="dialog"] .quillstead-button--primary',
  ],
  figma: [FIGMA!],
  'figma-closed': [FIGMA!],
  'figma-waiting': GUIDE,
  'figma-old': GUIDE,
  'figma-ready': GUIDE,
  'figma-refused': GUIDE,
  gmail: [GMAIL!],
  'by-account': [GMAIL!],
  elsewhere: [FIGMA!],
}

/** One plug-in, and the guide to the one in Figma. */
export default {
  states: Object.keys(PRESSES),
  open: (state) =>
    defineComponent(() => {
      provideSkillMarketRuntime(playPlugins(state))
      return () => h(PageColumn, () => h(PluginMarketPanel, { query: '' }))
    }),
  presses: (state) => PRESSES[state]!,
} satisfies Scene
