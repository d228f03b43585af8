/*
 * Declares the route of the skill market, whose page is imported on demand, along with its access
 * rule, its layout and its entry in the primary navigation.
 */
import type { RouteRecordRaw } from 'vue-router'
import { lazyRoute } from '../../shell/state/route-load-failure.ts'

const routes: RouteRecordRaw[] = [
  {
    path: 'skills',
    component: lazyRoute('skill-market', () => import('./entry/SkillMarket.vue')),
    meta: {
      titleKey: 'desktop.vnext.routes.skillMarket',
      access: 'authenticated',
      layout: 'desktop-shell',
      telemetryScreen: 'skill_market',
      navigation: { labelKey: 'desktop.vnext.routes.skillMarket', section: 'primary', order: 30, icon: 'skills' },
    },
  },
]
export default routes
