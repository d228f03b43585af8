/** What others take of the browser that users and agents share. */
export { browserUseClient, listBrowserUseSessions, type BrowserUseClient } from './browser-use-client.ts'

/** The panel beside a conversation comes when it opens. */
export const loadBrowserSurface = () => import('./surface/WorkbenchBrowserSurface.vue')
