import { defineComponent, h } from 'vue'
import ExtensionMarketPanel from '../../../../renderer/features/market/extensions/ExtensionMarketPanel.vue'
import { playApplications } from '../sample-applications.ts'
import type { Scene } from '../scene.ts'

/** The applications of the marketplace. */
export default {
  states: ['usual', 'installed', 'loading', 'empty', 'failed'],
  open: (state) =>
    defineComponent(() => {
      const { client: port } = playApplications(state)
      return () => h(ExtensionMarketPanel, { port, query: '', openUrl: async () => {} })
    }),
  presses: (state) => [
    ...(state === 'installed' ? ['[data-mode="installed"]'] : []),
    ...(state === 'loading' ? [] : ['.extension-market:not([aria-busy])']),
  ],
} satisfies Scene
