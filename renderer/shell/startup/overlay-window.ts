/*
 * Subscribes to the overlay events first, loads the drawing code second and then hands it the
 * newest payload, so updates that arrive during the loading are kept.
 */
import type { ComputerUseOverlayPayload } from '@quillstead/types/computer-use'
import { listenDesktopEvent } from '../bridge/desktop-bridge.ts'

type Listener = (payload: ComputerUseOverlayPayload | null) => void

/** The window over the screen: what draws it comes later than its first mark. */
export async function startOverlayWindow(): Promise<void> {
  let latest: ComputerUseOverlayPayload | null = null
  let tell: Listener | null = null
  function hear(payload: ComputerUseOverlayPayload | null): void {
    latest = payload
    tell?.(payload)
  }
  await Promise.all([
    listenDesktopEvent('computer-use-overlay:update', ({ payload }) => hear(payload as ComputerUseOverlayPayload)),
    listenDesktopEvent('computer-use-overlay:hide', () => hear(null)),
  ])
  const { loadOverlayPage } = await import('../../features/computer-use/index.ts')
  const { startOverlayPage } = await loadOverlayPage()
  await startOverlayPage((listener) => {
    tell = listener
    // Replays the state reached so far; null means hidden, or that nothing has arrived yet.
    listener(latest)
    // Afterwards `hear` still stores `latest` but tells nobody.
    return () => void (tell = null)
  })
}
