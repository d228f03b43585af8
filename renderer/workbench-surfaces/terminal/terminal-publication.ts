/*
 * Publishes the shown terminal for the agent and withdraws it again. Both ways go through one
 * function that compares a text with the latest one, so repeating the same state sends nothing.
 * One publication id serves all calls, so clearing names what was shown before.
 */
import { PRODUCT_SURFACE_CONTEXT_VERSION, type TerminalSurfaceContext } from '@quillstead/types/device-surfaces'
import { clearProductSurface, publishProductSurface } from '../../conversation/workbench/services/product-surface.ts'
import { getLogger } from '../../shell/diagnostics/logger.ts'

/** What the agent hears of the terminal that the user sees. */
export type ShownTerminal = Pick<
  TerminalSurfaceContext,
  'terminalSessionId' | 'title' | 'cwd' | 'state' | 'hasUnsubmittedInput'
>

/** Tells only what has changed. What didn't arrive is told with the next call. */
export function createTerminalPublication(panel: { conversationId: string; surfaceInstanceId: string }) {
  const publicationId = crypto.randomUUID()
  let latest = ''

  async function tell(text: string, send: () => Promise<void>): Promise<void> {
    if (text === latest) return
    // Set before sending, so that an equal call in the meantime doesn't send again.
    latest = text
    try {
      await send()
    } catch (error) {
      // A late failure of an older text must not wipe out a newer one.
      if (latest === text) latest = ''
      getLogger('TerminalSurfaceDiagnostics').warn('The agent was not told which terminal is shown', { error })
    }
  }

  return {
    show(terminal: ShownTerminal): void {
      void tell(JSON.stringify(terminal), () =>
        publishProductSurface({
          schemaVersion: PRODUCT_SURFACE_CONTEXT_VERSION,
          ...panel,
          publicationId,
          kind: 'terminal',
          visible: true,
          ...terminal,
        }),
      )
    },
    clear(): void {
      // This word can't equal the JSON of a terminal, which begins with a brace.
      void tell('cleared', () => clearProductSurface({ conversationId: panel.conversationId, publicationId }))
    },
  }
}
