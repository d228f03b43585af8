export const DESKTOP_HTTP_CANCEL_COMMAND = 'desktop_http_cancel'

interface CommandRegistrar {
  register(name: string, handler: (payload: unknown) => unknown): void
}

/** The fetch itself is one of the desktop commands. */
export function registerDesktopHttpCommands(
  registry: CommandRegistrar,
  { desktopHttpTransport }: { desktopHttpTransport: { cancel(payload: unknown): unknown } | null },
): void {
  if (typeof desktopHttpTransport?.cancel !== 'function') {
    throw new Error('registerDesktopHttpCommands requires desktopHttpTransport.cancel')
  }
  registry.register(DESKTOP_HTTP_CANCEL_COMMAND, (payload) => desktopHttpTransport.cancel(payload))
}
