import type { RouteRecordRaw } from 'vue-router'
import { lazyRoute } from '../../shell/state/route-load-failure.ts'

/** One screen for both, which goes from one conversation to the next by itself. */
const component = lazyRoute('conversation-workbench', () => import('./route/ConversationWorkbenchRoute.vue'))

const routes: RouteRecordRaw[] = [
  {
    path: 'workbench/new',
    component,
    meta: {
      titleKey: 'desktop.vnext.routes.newTask',
      access: 'authenticated',
      layout: 'desktop-shell',
      fullWidth: true,
      telemetryScreen: 'new_conversation',
    },
  },
  {
    path: 'workbench/conversations/:conversationId',
    component,
    meta: {
      titleKey: 'desktop.vnext.routes.workbench',
      access: 'authenticated',
      layout: 'desktop-shell',
      fullWidth: true,
      telemetryScreen: 'conversation',
    },
  },
]
export default routes
