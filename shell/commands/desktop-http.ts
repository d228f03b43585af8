/*
 * Registers the command that cancels a desktop HTTP request by handing its payload to the
 * transport.
 */
import type { DesktopHttpTransport } from '../owners/desktop-http-transport.ts'
import type { CommandRegistration } from '../registry/command-registry.ts'

export const DESKTOP_HTTP_CANCEL_COMMAND = 'desktop_http_cancel'

/** The fetch itself is one of the desktop commands. */
export function registerDesktopHttpCommands(
  registry: Pick<CommandRegistration, 'register'>,
  { desktopHttpTransport }: { desktopHttpTransport: Pick<DesktopHttpTransport, 'cancel'> | null },
): void {
  // Checked at registration, so wrong wiring shows at once and not at the first cancel. The
  // handler below can then use the transport without a null check.
  if (typeof desktopHttpTransport?.cancel !== 'function') {
    throw new Error('registerDesktopHttpCommands requires desktopHttpTransport.cancel')
  }
  registry.register(DESKTOP_HTTP_CANCEL_COMMAND, (payload) => desktopHttpTransport.cancel(payload))
}
