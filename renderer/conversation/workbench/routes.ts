import type { RouteRecordRaw } from 'vue-router'
import { lazyRoute } from '../../shell/state/route-load-failure.ts'

/** One screen for both, which goes from one conversation to the next by itself. */
const loadScreen = () => import('./route/ConversationWorkbenchRoute.vue')

async function loadConversationScreen() {
  const [screen] = await Promise.all([
    loadScreen(),
    import('./route/lazy-regions.ts').then((regions) => regions.loadTimelineRegion()),
  ])
  return screen
}

const routes: RouteRecordRaw[] = [
  {
    path: 'workbench/new',
    component: lazyRoute('conversation-workbench', loadScreen),
    meta: {
      titleKey: 'desktop.vnext.routes.newTask',
      access: 'authenticated',
      layout: 'desktop-shell',
      fullWidth: true,
      telemetryScreen: 'new_conversation',
    },
  },
  // With an activity of the conversation beside it, the screen is the same.
  ...['', '/activities/:activityId'].map((activity): RouteRecordRaw => ({
    path: `workbench/conversations/:conversationId${activity}`,
    component: lazyRoute('conversation-workbench', loadConversationScreen),
    meta: {
      titleKey: 'desktop.vnext.routes.workbench',
      access: 'authenticated',
      layout: 'desktop-shell',
      fullWidth: true,
      telemetryScreen: 'conversation',
    },
  })),
]
export default routes
