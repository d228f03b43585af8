/**
 * Names the window host in use, after the engine that draws for it: in two environment variables, the default browser
 * session, trace components, readiness records, and the user agent of pages.
 */
export const WINDOW_HOST_NAME = 'chromium'
