/** What others take of the browser that users and agents share. */
export { browserUseClient, listBrowserUseSessions, type BrowserUseClient } from './browser-use-client.ts'
