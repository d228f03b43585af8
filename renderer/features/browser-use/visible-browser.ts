import { createBrowserSurfaceOwner } from '../../workbench-surfaces/browsing/browser-surface-owner.ts'
import { browserUseClient } from './browser-use-client.ts'

/** Sees to it that the page shows one browser at a time. */
export const visibleBrowser = createBrowserSurfaceOwner(browserUseClient)
