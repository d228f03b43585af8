/*
 * Declares the signed-in page for one case. Its `caseId` parameter is what
 * `useCaseShowcaseReadonly` reads and watches, so renaming it here breaks loading there.
 */
import type { RouteRecordRaw } from 'vue-router'
import { lazyRoute } from '../../shell/state/route-load-failure.ts'

const routes: RouteRecordRaw[] = [
  {
    path: 'cases/:caseId',
    name: 'CaseShowcaseReadonly',
    component: lazyRoute('case-showcase-page', () => import('./CaseShowcasePage.vue')),
    meta: {
      titleKey: 'desktop.vnext.routes.caseShowcase',
      access: 'authenticated',
      layout: 'desktop-shell',
      fullWidth: true,
      telemetryScreen: 'case_showcase',
    },
  },
]
export default routes
