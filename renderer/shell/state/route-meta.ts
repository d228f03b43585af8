import type { MessageKey } from '../text/translate.ts'

/** An entry of the navigation that leads to the route. */
export interface RouteNavigation {
  labelKey: MessageKey
  section: 'primary' | 'secondary'
  /** Within the section, smallest first. */
  order: number
  /** Of `DesktopShellIcon`. */
  icon: string
  /** Paths of other screens that belong to the entry. */
  alsoAt?: readonly string[]
}

declare module 'vue-router' {
  interface RouteMeta {
    /** Of the window while the route is shown. */
    titleKey?: MessageKey
    /** Who may see the route. Left out: everybody. */
    access?: 'authenticated'
    /** "desktop-shell" puts the screen beside the navigation; others have the window for themselves. */
    layout?: 'desktop-shell' | 'embedded-flyout'
    /** What usage statistics call the screen. */
    telemetryScreen?: string
    /** The part of the page build that holds the screen. */
    lazyChunk?: string
    /** The screen does without a margin of its own. */
    fullWidth?: boolean
    navigation?: RouteNavigation
  }
}
