import { WINDOW_HOST_NAME } from '@quillstead/types/window-host'

export { WINDOW_HOST_NAME }

/** The same word as a display name. */
export const WINDOW_HOST_LABEL = 'Electron'

/** `QUILLSTEAD_<HOST>_<suffix>`, or the same under the legacy prefix. */
export function windowHostVariable(suffix: string, prefix: 'QUILLSTEAD' | 'TAVEL' = 'QUILLSTEAD'): string {
  return `${prefix}_${WINDOW_HOST_NAME.toUpperCase()}_${suffix}`
}

/** The language that the agent device is written in; the label of its start-up phase begins with it. */
export const AGENT_DEVICE_LANGUAGE = 'TypeScript'
