/*
 * Registers the automation page as a lazily loaded route with a place in the primary navigation,
 * and carries the conversation that the user leaves into its query.
 */
import type { RouteRecordRaw } from 'vue-router'
import { lazyRoute } from '../../shell/state/route-load-failure.ts'

const routes: RouteRecordRaw[] = [
  {
    path: 'automation',
    component: lazyRoute('automation-page', () => import('./AutomationPage.vue')),
    // Results may go to the conversation that the user comes from.
    beforeEnter({ path, query }, { params: { conversationId } }) {
      // The redirect passes this guard again, now with session_id set, so it goes through and
      // doesn't loop.
      const isNew = typeof conversationId === 'string' && query['session_id'] === undefined
      return isNew ? { path, query: { ...query, session_id: conversationId } } : true
    },
    meta: {
      titleKey: 'desktop.vnext.routes.automation',
      access: 'authenticated',
      layout: 'desktop-shell',
      telemetryScreen: 'automation',
      navigation: { labelKey: 'desktop.vnext.routes.automation', section: 'primary', order: 50, icon: 'automation' },
    },
  },
]
export default routes
