/*
 * Shows the marketplace panel with one application opened. The state word picks the sample client
 * and the native parts for the panel, and then the selectors that lead to the situation: first the
 * entry, then the loaded detail, then at most one button.
 */
import { defineComponent, h } from 'vue'
import ExtensionMarketPanel from '../../../../renderer/features/market/extensions/ExtensionMarketPanel.vue'
import { componentOf, nativeRuntimeOf, playApplications } from '../sample-applications.ts'
import type { Scene } from '../scene.ts'

const TOOLS = '.collapsible-section__toggle'
const FIRST_BUTTON = '.capability-connection__actions button'

/** What is pressed once the application is open. */
const PRESSES: Readonly<Record<string, string>> = {
  usual: TOOLS,
  'many-tools': TOOLS,
  key: FIRST_BUTTON,
  shop: FIRST_BUTTON,
  'signing-in': FIRST_BUTTON,
  partial: FIRST_BUTTON,
  refused: FIRST_BUTTON,
}

/** One application of the marketplace. */
export default {
  states: [
    'usual',
    'installable',
    'new',
    'signing-in',
    'partial',
    'refused',
    'key',
    'shop',
    'feishu',
    'feishu-scan',
    'many-tools',
    'scope',
    'permissions',
    'update',
    'withdrawn',
    'busy',
    'unreadable',
  ],
  open: (state) =>
    defineComponent(() => {
      // Made in the setup function and not in the render function, so a redraw keeps the same
      // client.
      const { client: port } = playApplications(state)
      const nativeRuntime = nativeRuntimeOf(state)
      const native = componentOf(state)
      return () => h(ExtensionMarketPanel, { port, query: '', openUrl: async () => {}, native, nativeRuntime })
    }),
  // A busy application is recognised by its overlay, since the other selector asks for a panel
  // without `aria-busy`. 'feishu' has no entry in PRESSES and ends after two selectors.
  presses: (state) => [
    '.application-entry__open',
    ...(state === 'busy' ? ['.busy-overlay'] : ['.extension-market:not([aria-busy]) .application-detail']),
    ...(PRESSES[state] ? [PRESSES[state]] : []),
  ],
} satisfies Scene
