/*
 * Shows the marketplace panel as a list, with a page heading put into its search slot. The state
 * word decides what the sample client answers and whether the filter for installed applications is
 * pressed.
 */
import { defineComponent, h } from 'vue'
import ExtensionMarketPanel from '../../../../renderer/features/market/extensions/ExtensionMarketPanel.vue'
import { translate } from '../../../../renderer/shell/text/translate.ts'
import { playApplications } from '../sample-applications.ts'
import type { Scene } from '../scene.ts'

const HEADING = 'font: var(--ds-type-title); padding-block: 36px 4px'

/** The applications of the marketplace. */
export default {
  states: ['usual', 'installed', 'loading', 'empty', 'failed'],
  open: (state) =>
    defineComponent(() => {
      const { client: port } = playApplications(state)
      const heading = () => h('h1', { style: HEADING }, translate('desktop.skillMarket.applicationTitle'))
      return () => h(ExtensionMarketPanel, { port, query: '', openUrl: async () => {} }, { search: heading })
    }),
  // 'loading' has no selectors, because the last one matches only a panel without `aria-busy`.
  // 'installed' presses its filter first.
  presses: (state) => [
    ...(state === 'installed' ? ['[data-mode="installed"]'] : []),
    ...(state === 'loading' ? [] : ['.extension-market:not([aria-busy])']),
  ],
} satisfies Scene
