/**
 * The word that names the window host wherever a value carries it: two environment variables, the default
 * browser session id, trace components, readiness records. Stored sessions and the agent device rely on it,
 * so it stays the same whatever draws the windows.
 */
export const WINDOW_HOST_NAME = 'electron'

/** The same word as a display name. */
export const WINDOW_HOST_LABEL = 'Electron'

/** `QUILLSTEAD_<HOST>_<suffix>`, or the same under the legacy prefix. */
export function windowHostVariable(suffix: string, prefix: 'QUILLSTEAD' | 'TAVEL' = 'QUILLSTEAD'): string {
  return `${prefix}_${WINDOW_HOST_NAME.toUpperCase()}_${suffix}`
}

/** The language that the agent device is written in; the label of its start-up phase begins with it. */
export const AGENT_DEVICE_LANGUAGE = 'TypeScript'
