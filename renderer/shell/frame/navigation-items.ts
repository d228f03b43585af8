import type { RouteRecordNormalized } from 'vue-router'
import type { RouteNavigation } from '../state/route-meta.ts'
import { translate } from '../text/translate.ts'

export interface NavigationItem extends Pick<RouteNavigation, 'section' | 'icon' | 'alsoAt'> {
  path: string
  /** In the user's language. */
  label: string
}

/** The entries of the navigation, as the routes describe them. */
export function readNavigationItems(routes: readonly RouteRecordNormalized[]): NavigationItem[] {
  return routes
    .flatMap(({ path, meta: { navigation } }) => (navigation ? [{ path, ...navigation }] : []))
    .toSorted((one, other) => one.order - other.order)
    .map(({ labelKey, ...item }) => ({ ...item, label: translate(labelKey) }))
}
