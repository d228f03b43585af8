/*
 * Declares the single route of the remote connection screen, which is fetched by a dynamic import.
 * The path has no leading slash, so it has to be mounted below a parent route.
 */
import type { RouteRecordRaw } from 'vue-router'
import { lazyRoute } from '../../shell/state/route-load-failure.ts'

const routes: RouteRecordRaw[] = [
  {
    path: 'remote-connections',
    component: lazyRoute('remote-connections', () => import('./entry/RemoteConnectionScreen.vue')),
    meta: {
      titleKey: 'desktop.vnext.routes.remoteConnection',
      access: 'authenticated',
      layout: 'desktop-shell',
      telemetryScreen: 'remote_connection',
      navigation: {
        labelKey: 'desktop.vnext.routes.remoteConnection',
        section: 'primary',
        order: 60,
        icon: 'channels',
      },
    },
  },
]
export default routes
