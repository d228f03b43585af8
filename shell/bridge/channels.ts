/** Every channel between the pages and the shell. Imports nothing: the page's side is built from it too. */

export const INVOKE_CHANNEL = 'quillstead:invoke'
/** Like the above, but a failed command is answered with a `DesktopIpcFailure` value. */
export const INVOKE_RESULT_CHANNEL = 'quillstead:invoke-result-v1'
export const SHELL_INTERACTIVE_CHANNEL = 'quillstead:startup-shell-interactive'
/** The shell asks, and what answers comes after everything that the page has sent before. */
export const ALL_SENT_CHANNEL = 'quillstead:all-sent'
export const PERFORMANCE_PROBE_RESULT_CHANNEL = 'quillstead:conversation-performance-probe-result'
export const PERFORMANCE_PROBE_PROGRESS_CHANNEL = 'quillstead:conversation-performance-probe-progress'

export const EXTERNAL_DEEP_LINK_EVENT = 'external-deep-link'

/** A foreign document beside the page wants this address opened, which may tell what it knows. */
export const LINK_OUT_EVENT = 'link-out'

/** From the shell to pages, one channel for each event name. */
export function eventChannel(event: string): string {
  return `quillstead:event:${event}`
}
