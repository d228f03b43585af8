/*
 * Declares the settings page as a lazily loaded route, shown in the desktop shell to signed-in
 * users under the path "settings".
 */
import type { RouteRecordRaw } from 'vue-router'
import { lazyRoute } from '../../shell/state/route-load-failure.ts'

const routes: RouteRecordRaw[] = [
  {
    path: 'settings',
    component: lazyRoute('settings-page', () => import('./SettingsPage.vue')),
    meta: {
      titleKey: 'desktop.vnext.routes.settings',
      access: 'authenticated',
      layout: 'desktop-shell',
      telemetryScreen: 'settings',
    },
  },
]
export default routes
