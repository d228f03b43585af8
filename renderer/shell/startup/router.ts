import {
  createRouter,
  createWebHistory,
  isNavigationFailure,
  NavigationFailureType,
  type Router,
  type RouteRecordRaw,
  type RouterHistory,
} from 'vue-router'
import { getLogger } from '../diagnostics/logger.ts'
import DesktopShellLayout from '../frame/DesktopShellLayout.vue'
import { verifyRouteAuthentication, type RouteAuthState } from '../session/route-access.ts'
import { startRouteLoadSpan, type TelemetrySpan } from '../telemetry/telemetry.ts'
import { useDesktopSettings } from '../state/desktop-settings.ts'
import { clearRouteLoadFailure, lazyRoute, recordRouteLoadFailure } from '../state/route-load-failure.ts'

export interface PageRouterDependencies {
  /** The sign-in, read anew each time. Whoever verifies it leaves for the sign-in page when it has expired. */
  auth(): RouteAuthState & { readonly authVerificationInProgress: boolean }
  routes?: readonly RouteRecordRaw[]
  history?: RouterHistory
}

/** Leads to every screen of the page, and those that need a sign-in only to people who have one. */
export function createPageRouter({
  auth,
  routes = collectRoutes(),
  history = createWebHistory(),
}: PageRouterDependencies): Router {
  const router = createRouter({ history, routes: arrangeRoutes(routes) })

  recordLoadFailures(router)
  router.beforeEach(({ meta, fullPath }) => {
    if (meta.access !== 'authenticated' || auth().isAuthenticated) return true
    if (!auth().hasStoredSession) return signInFor(fullPath)
    // What is on this computer can be used while the service is asked, and while it can't be asked.
    if (!auth().authVerificationInProgress && !auth().lastAuthNetworkError) void leaveIfExpired()
    return true
  })
  measureScreens(router)

  async function leaveIfExpired() {
    if ((await verifyRouteAuthentication(auth())) !== 'expired') return
    const { meta, fullPath } = router.currentRoute.value
    if (meta.access === 'authenticated') await router.replace(signInFor(fullPath))
  }

  return router
}

/** The sign-in page leads back from there. */
export function signInFor(fullPath: string) {
  return { path: '/auth', query: { redirect: fullPath } }
}

export const NOT_FOUND = 'not-found'

function recordLoadFailures(router: Router): void {
  /** Where the user last wanted to go. What fails on a way that they have left must not cover their screen. */
  let wanted: string | undefined
  router.beforeEach(({ fullPath }) => void (wanted = fullPath))
  router.afterEach(({ fullPath }, _from, failure) => {
    // A failed screen leaves the address as it was, so the way back to the covered one is no move to the router.
    if (failure && !isNavigationFailure(failure, NavigationFailureType.duplicated)) return
    wanted = fullPath
    clearRouteLoadFailure()
  })
  router.onError((error: unknown, { meta, fullPath }) => {
    getLogger('Router').error('A screen did not open', error)
    if (fullPath === wanted) recordRouteLoadFailure({ error, targetLayout: meta.layout, fullPath })
  })
}

function measureScreens(router: Router): void {
  let span: TelemetrySpan | undefined
  router.beforeEach(({ meta }, from) => {
    const isOther = meta.telemetryScreen !== undefined && meta.telemetryScreen !== from.meta.telemetryScreen
    span = isOther ? startRouteLoadSpan(meta.telemetryScreen!, meta.layout ?? 'window') : undefined
  })
  router.afterEach((_to, _from, failure) => (failure ? undefined : span?.success()))
  router.onError((error: unknown) => span?.failure(error))
}

/** Each room and each feature of the page describes its screens in a file of that name. */
function collectRoutes(): RouteRecordRaw[] {
  const files = import.meta.glob<{ default: RouteRecordRaw[] }>('../../**/routes.ts', { eager: true })
  return Object.values(files).flatMap((file) => file.default)
}

/** What the application opens with. */
function firstScreen() {
  const wantsLastSession = useDesktopSettings().loadGeneralSettings().startupTarget === 'last_session'
  return { path: '/workbench/new', query: wantsLastSession ? { restore_recent: '1' } : {} }
}

/** Puts the screens of the common frame into it. */
function arrangeRoutes(routes: readonly RouteRecordRaw[]): RouteRecordRaw[] {
  const isFramed = ({ meta }: RouteRecordRaw) => meta?.layout === 'desktop-shell'
  return [
    ...routes.filter((route) => !isFramed(route)).map((route) => ({ ...route, path: `/${route.path}` })),
    {
      path: '/',
      component: DesktopShellLayout,
      children: [
        { path: '', redirect: firstScreen },
        ...routes.filter(isFramed),
        {
          path: ':path(.*)*',
          name: NOT_FOUND,
          component: lazyRoute('not-found', () => import('../frame/NotFoundPage.vue')),
          meta: { titleKey: 'desktop.vnext.routes.notFound', access: 'authenticated', layout: 'desktop-shell' },
        },
      ],
    },
  ]
}
