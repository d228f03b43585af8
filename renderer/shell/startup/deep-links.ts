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
  // Anybody can make a link: none may bring folders of this computer into the application.
  for (const name of ['workspace_path', 'workspacePath']) url.searchParams.delete(name)
  const target = router.resolve(`/${url.host}${url.pathname}${url.search}${url.hash}`)
  return target.name === NOT_FOUND ? undefined : target
}

const logger = () => getLogger('DeepLinks')
