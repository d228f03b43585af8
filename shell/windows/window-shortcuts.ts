import type { HostWindow, Off } from '../host/desktop-host.ts'

/** Command or Control with Shift and N opens a new window; the page doesn't see the keys. */
export function installQuillsteadWindowShortcuts(
  { page }: Pick<HostWindow, 'page'>,
  { openNewWindow }: { openNewWindow(): void },
): Off {
  return page.captureKeys([{ key: 'n', command: true, shift: true }], openNewWindow)
}
