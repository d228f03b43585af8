/*
 * Shows the list of plug-ins as it stands, without pressing anything. The state word goes to the
 * sample runtime, which is provided to the panel under a translated heading.
 */
import { defineComponent, h } from 'vue'
import { provideSkillMarketRuntime } from '../../../../renderer/features/market/owner/market-runtime.ts'
import PluginMarketPanel from '../../../../renderer/features/market/plug-ins/PluginMarketPanel.vue'
import { translate } from '../../../../renderer/shell/text/translate.ts'
import PageColumn from '../PageColumn.vue'
import { playPlugins } from '../sample-plugins.ts'
import type { Scene } from '../scene.ts'

/** All plug-ins. */
export default {
  states: ['usual', 'missing', 'updating', 'loading', 'unreadable', 'unmatched'],
  open: (state) =>
    defineComponent(() => {
      provideSkillMarketRuntime(playPlugins(state))
      // 'unmatched' changes the search and not the plug-ins, which playPlugins gives as usual for
      // a word it doesn't know.
      const query = state === 'unmatched' ? 'harbour' : ''
      return () =>
        h(PageColumn, { heading: translate('desktop.skillMarket.title') }, () => h(PluginMarketPanel, { query }))
    }),
} satisfies Scene
