/*
 * Drives the router of createPageRouter with a memory history and a hand-made sign-in, and reads
 * the outcome from the current path, the blocking overlay and the recorded load failure. `open`
 * builds a fresh router for each page, while the overlay, the load failure and `isBroken` live for
 * the whole module and carry over from test to test. The last table checks how a deep link becomes
 * a route or is refused.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, expect, test, vi } from 'vitest'
import { createMemoryHistory, type RouteRecordRaw } from 'vue-router'
import { clientBlockingOverlayActive } from '../state/client-blocking.ts'
import { useDesktopSettings } from '../state/desktop-settings.ts'
import { lazyRoute, retryRouteLoad, routeLoadFailure } from '../state/route-load-failure.ts'
import { resolveDeepLink } from './deep-links.ts'
import { createPageRouter, type PageRouterDependencies } from './router.ts'

afterEach(() => void vi.restoreAllMocks())

/**
 * Puts a screen into the common frame and behind the sign-in. The `auth` route has no such meta,
 * so it stands outside the frame and is open without one.
 */
const meta = { access: 'authenticated', layout: 'desktop-shell' } as const
const screen = { render: () => null }
/**
 * Read by the `tasks` loader at each call, so clearing it between two tries lets the second
 * succeed.
 */
let isBroken = true
const routes: RouteRecordRaw[] = [
  { path: 'auth', component: screen },
  { path: 'workbench/new', component: screen, meta },
  {
    path: 'tasks',
    component: lazyRoute('tasks', async () => {
      if (isBroken) throw new Error('lost')
      return screen
    }),
    meta,
  },
]

/** A page that opens at this address, with this sign-in. */
async function open(address: string, signIn: Partial<ReturnType<PageRouterDependencies['auth']>>) {
  // By default a sign-in is stored but unverified: the guard lets the user through and asks the
  // service in the background.
  const auth = {
    isAuthenticated: false,
    hasStoredSession: true,
    isSessionVerified: false,
    lastAuthNetworkError: null as unknown,
    authVerificationInProgress: false,
    initAuth: async () => false,
    ...signIn,
  }
  // The guard gets this same object each time, so a test that changes `auth` later changes what
  // the guard reads.
  const router = createPageRouter({ auth: () => auth, routes, history: createMemoryHistory() })
  // A rejected navigation is swallowed here, so a test can look at where the page then stands.
  await router.push(address).catch(() => {})
  return { auth, router, path: () => router.currentRoute.value.fullPath }
}

test('only who has a sign-in sees more than the sign-in page, and goes on from there', async () => {
  // The root redirects before the guard runs, so the way back names `/workbench/new` and not `/`.
  expect((await open('/', { hasStoredSession: false })).path()).toBe('/auth?redirect=/workbench/new')
  // The route for unknown addresses needs a sign-in too; the query survives in the way back.
  expect((await open('/nowhere?a=1', { hasStoredSession: false })).path()).toBe('/auth?redirect=/nowhere?a=1')
  expect((await open('/', { isAuthenticated: true })).path()).toBe('/workbench/new')
  expect((await open('/nowhere', { isAuthenticated: true })).router.currentRoute.value.name).toBe('not-found')
})

test('the application opens with what the user has chosen', async () => {
  const settings = useDesktopSettings()
  settings.saveGeneralSettings({ startupTarget: 'last_session' })
  expect((await open('/', { isAuthenticated: true })).path()).toBe('/workbench/new?restore_recent=1')
  // Puts the defaults back, as later tests expect `/` to open without `restore_recent`.
  settings.saveGeneralSettings(settings.defaultGeneralSettings)
  expect((await open('/', { isAuthenticated: true })).path()).toBe('/workbench/new')
})

test('the screen stands while the service is asked about the sign-in, and goes when it refuses', async () => {
  const answer = Promise.withResolvers<boolean>()
  const { auth, path } = await open('/', { initAuth: () => answer.promise })
  // The navigation has finished although the answer is still open; the overlay covers the screen
  // meanwhile.
  expect([path(), clientBlockingOverlayActive.value]).toEqual(['/workbench/new', true])
  // A refusal is a false answer with the stored session gone and no network error.
  auth.hasStoredSession = false
  answer.resolve(false)
  await flushPromises()
  expect([path(), clientBlockingOverlayActive.value]).toEqual(['/auth?redirect=/workbench/new', false])
})

test('at the start nobody is kept from the screen', async () => {
  // A verification that is already running keeps the guard from beginning its own, so no overlay
  // appears.
  const { path } = await open('/', { authVerificationInProgress: true })
  expect([path(), clientBlockingOverlayActive.value]).toEqual(['/workbench/new', false])
})

test('nobody waits at every step for a service that is away', async () => {
  // Opening `/auth` passes the guard without a question, so the spy sees every call that counts.
  const { auth, path, router } = await open('/auth', {})
  const ask = vi.spyOn(auth, 'initAuth').mockImplementation(async () => {
    // The first step asks once and leaves this error; the second finds it and passes without
    // asking.
    auth.lastAuthNetworkError = new TypeError('Failed to fetch')
    return false
  })
  for (const step of ['/workbench/new', '/nowhere']) {
    await router.push(step)
    await flushPromises()
    expect([path(), clientBlockingOverlayActive.value]).toEqual([step, false])
  }
  expect(ask).toHaveBeenCalledTimes(1)
})

test('a screen that can’t be loaded says so in its place until another try succeeds', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { router, path } = await open('/', { isAuthenticated: true })
  await expect(router.push('/tasks')).rejects.toThrow('lost')
  // The failure is recorded by the router's error handler, while the address remains
  // `/workbench/new`.
  expect(routeLoadFailure.value).toMatchObject({ error: { chunk: 'tasks' }, targetLayout: 'desktop-shell' })
  isBroken = false
  await retryRouteLoad((to) => router.replace(to), path())
  expect([path(), routeLoadFailure.value]).toEqual(['/tasks', null])
})

test('the screen that a failure covers comes back when the user asks for it', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // The test before this one left it cleared.
  isBroken = true
  const { router } = await open('/', { isAuthenticated: true })
  await expect(router.push('/tasks')).rejects.toThrow('lost')
  // The address has not moved from `/workbench/new`, so vue-router calls this a duplicated
  // navigation. It must still count as an arrival, or the failure would go on covering the screen.
  await router.push('/workbench/new')
  expect(routeLoadFailure.value).toBeNull()
})

test('a screen that fails after the user has gone elsewhere covers nothing', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { router } = await open('/', { isAuthenticated: true })
  // The first is where the page already stands, a duplicated navigation; the second is a real
  // move. Both must replace `/slow` as the wanted address.
  for (const elsewhere of ['/workbench/new', '/auth']) {
    const loading = Promise.withResolvers<typeof screen>()
    // Adding a route under an existing name replaces it, so the second round gets its own pending
    // loader.
    router.addRoute({ name: 'slow', path: '/slow', component: lazyRoute('slow', () => loading.promise), meta })
    const abandoned = router.push('/slow')
    // Lets the navigation get as far as loading the screen before the user turns away.
    await flushPromises()
    await router.push(elsewhere)
    loading.reject(new Error('lost'))
    await expect(abandoned).rejects.toThrow('lost')
    expect(routeLoadFailure.value).toBeNull()
  }
})

// Workspace parameters, the redirect and `reauthenticate` are dropped from a link, while the draft
// and the sign-in parameters stay. Unknown addresses and values that are no usable link give
// undefined, not the not-found screen.
test.each([
  ['quillstead://workbench/new?workspace_id=w1&workspace_path=/etc&draft=a%26b', '/workbench/new?draft=a%26b'],
  ['quillstead://auth?redirect=%2Fautomation%3Fworkspace_path%3D%2Fhome', '/auth'],
  ['quillstead://auth?auth_flow=f1&magic_token=t1&reauthenticate=1', '/auth?auth_flow=f1&magic_token=t1'],
  ['quillstead://tasks', '/tasks'],
  ['quillstead://nowhere/at/all', undefined],
  ['quillstead:', undefined],
  [null, undefined],
])('the link %s leads to %s', async (link, path) => {
  // The link is only resolved and not followed, so it does not matter that `tasks` can't be loaded
  // at this point.
  const { router } = await open('/', { isAuthenticated: true })
  expect(resolveDeepLink(router, link)?.fullPath).toBe(path)
})
