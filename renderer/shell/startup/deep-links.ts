import type { RouteLocationResolved, Router } from 'vue-router'
import { listenDesktopEvent } from '../bridge/desktop-bridge.ts'
import { getLogger } from '../diagnostics/logger.ts'
import { memberOf } from '../diagnostics/thrown-values.ts'
import { NOT_FOUND } from './router.ts'

/**
 * Opens the screens that links from outside name, for as long as the page lives: "quillstead://workbench/new" leads to
 * "/workbench/new".
 */
export function followDeepLinks(router: Pick<Router, 'push' | 'resolve'>): void {
  listenDesktopEvent('external-deep-link', ({ payload }) => {
    const target = resolveDeepLink(router, memberOf(payload, 'url'))
    if (target) void router.push(target)
    else logger().warn('A link from outside leads nowhere')
  }).catch((error: unknown) => logger().warn('Links from outside are not followed', error))
}

export function resolveDeepLink(router: Pick<Router, 'resolve'>, link: unknown): RouteLocationResolved | undefined {
  const url = typeof link === 'string' ? URL.parse(link) : null
  if (!url?.host) return undefined
  // Anybody can make a link: none may choose a folder, or lead on from the screen that it names.
  const names = url.host === 'auth' ? SIGN_IN_QUERY : TEXT_QUERY
  const query = Object.fromEntries([...url.searchParams].filter(([name]) => names.includes(name)))
  const target = router.resolve({ path: `/${url.host}${url.pathname}`, query, hash: url.hash })
  return target.name === NOT_FOUND ? undefined : target
}

/** What the user finds in the composer, and may send. */
const TEXT_QUERY = ['draft', 'prompt']
/** Of a link that the service has mailed. */
const SIGN_IN_QUERY = ['auth_flow', 'magic_token']

const logger = () => getLogger('DeepLinks')
