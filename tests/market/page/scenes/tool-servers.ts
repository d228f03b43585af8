/*
 * Mounts the market panel over played tool servers, under a heading and beside a button that opens
 * the panel's own dialog. The runtime is provided first, the button reaches the panel through a
 * template ref, and the state "new" has that button pressed.
 */
import { defineComponent, h, useTemplateRef } from 'vue'
import McpMarketPanel from '../../../../renderer/features/market/mcp/McpMarketPanel.vue'
import { provideSkillMarketRuntime } from '../../../../renderer/features/market/owner/market-runtime.ts'
import QuillsteadButton from '../../../../renderer/shell/kit/QuillsteadButton.vue'
import { translate } from '../../../../renderer/shell/text/translate.ts'
import PageColumn from '../PageColumn.vue'
import { playToolServers } from '../sample-tool-servers.ts'
import type { Scene } from '../scene.ts'

/** All tool servers, and the dialog for another one. */
export default {
  states: ['usual', 'empty', 'loading', 'unreadable', 'new'],
  open: (state) =>
    defineComponent(() => {
      provideSkillMarketRuntime(playToolServers(state))
      const panel = useTemplateRef<{ openCustomDialog(): void }>('panel')
      // The ref is empty until the panel is mounted, so a click before that does nothing.
      const add = () => panel.value?.openCustomDialog()
      return () =>
        h(
          PageColumn,
          { heading: translate('desktop.skillMarket.title') },
          {
            actions: () =>
              h(QuillsteadButton, { id: 'add', onClick: add }, () => translate('desktop.skillMarket.customMcp')),
            default: () => h(McpMarketPanel, { query: '', ref: 'panel' }),
          },
        )
    }),
  presses: (state) => (state === 'new' ? ['#add'] : []),
} satisfies Scene
