/*
 * Two paths open the same component, which is loaded on demand. Only "projects" has a navigation
 * entry and sets isDirectory; the entry names the other path under alsoAt. Both spread the same
 * meta and add their own telemetryScreen.
 */
import type { RouteRecordRaw } from 'vue-router'
import { lazyRoute } from '../../shell/state/route-load-failure.ts'

const component = lazyRoute('shared-projects', () => import('./SharedProjectsEntry.vue'))
const meta = {
  titleKey: 'desktop.vnext.routes.sharedProjects',
  access: 'authenticated',
  layout: 'desktop-shell',
  fullWidth: true,
} as const

const routes: RouteRecordRaw[] = [
  { path: 'shared-projects', component, meta: { ...meta, telemetryScreen: 'shared-projects' } },
  {
    path: 'projects',
    component,
    props: { isDirectory: true },
    meta: {
      ...meta,
      telemetryScreen: 'projects',
      navigation: {
        labelKey: 'desktop.vnext.routes.sharedProjects',
        section: 'primary',
        order: 20,
        icon: 'projects',
        alsoAt: ['/shared-projects'],
      },
    },
  },
]
export default routes
