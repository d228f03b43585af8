/**
 * The word that names the window host wherever a value carries it: two environment variables, the default
 * browser session id, trace components, readiness records, the user agent of pages. Stored sessions and the agent
 * device rely on it, so it stays the same whatever draws the windows.
 */
export const WINDOW_HOST_NAME = 'electron'
