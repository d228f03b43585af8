/** The page's only road to the shell. */
export interface DesktopBridge {
  invokeResult(command: string, payload?: unknown): Promise<unknown>
  on(event: string, handler: (message: { event: string; payload: unknown }) => void): () => void
  reportShellInteractive(): void
  readonly platform: string
  readonly startupTraceId: string | null
}

declare global {
  interface Window {
    readonly __QUILLSTEAD_DESKTOP__?: DesktopBridge
  }
}

export function requireDesktopBridge(): DesktopBridge {
  const bridge = window.__QUILLSTEAD_DESKTOP__
  if (!bridge) throw new Error('Quillstead desktop bridge is unavailable')
  return bridge
}
