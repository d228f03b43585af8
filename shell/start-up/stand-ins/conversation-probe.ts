/*
 * Supplies a probe that is switched off: its observers drop what they are given, and loading a
 * renderer resolves without a measurement.
 */
import type { HostApp, HostPage, HostWindow } from '../../host/desktop-host.ts'

export interface ConversationRendererProbe {
  enabled: boolean
  observeProgress(sender: HostPage, progress: unknown): void
  observeResult(sender: HostPage, envelope: unknown): void
  rendererLoaded(window: HostWindow): Promise<unknown>
  rendererUrl(baseUrl: string): string
}

/** Measures nothing: there are no conversation screens yet. */
export function createQuillsteadConversationRendererProbe(_options: {
  app: HostApp
  captureScreenshot(window: HostWindow, path: string): Promise<void>
}): ConversationRendererProbe {
  return {
    enabled: false,
    observeProgress() {},
    observeResult() {},
    rendererLoaded: async () => undefined,
    // Hands the address back as it came, so nothing is added to what a window loads.
    rendererUrl: (baseUrl) => baseUrl,
  }
}
