/*
 * Declares the route of the growth page, with its component imported on demand and its title,
 * access, layout and navigation entry as metadata.
 */
import type { RouteRecordRaw } from 'vue-router'
import { lazyRoute } from '../../shell/state/route-load-failure.ts'

/**
 * Without a leading slash the path has to be nested under a parent route.
 */
const routes: RouteRecordRaw[] = [
  {
    path: 'learning',
    component: lazyRoute('learning-page', () => import('./LearningPage.vue')),
    meta: {
      titleKey: 'desktop.vnext.routes.learning',
      access: 'authenticated',
      layout: 'desktop-shell',
      telemetryScreen: 'learning',
      navigation: {
        labelKey: 'desktop.agentProfile.detail.tabs.growth',
        section: 'primary',
        order: 40,
        icon: 'learning',
      },
    },
  },
]
export default routes
