import type { RouteRecordRaw } from 'vue-router'
import { lazyRoute } from '../../shell/state/route-load-failure.ts'

const routes: RouteRecordRaw[] = [
  {
    path: 'workbench/new',
    component: lazyRoute('conversation-workbench', () => import('./NewConversationSheet.vue')),
    meta: {
      titleKey: 'desktop.vnext.routes.newTask',
      access: 'authenticated',
      layout: 'desktop-shell',
      telemetryScreen: 'new_conversation',
    },
  },
]
export default routes
