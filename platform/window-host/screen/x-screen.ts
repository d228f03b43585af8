/*
 * Opens one X11 display and keeps a connection to it for the list of displays and the active
 * window. The list is read once at the start and replaced after each change, so `displays` can
 * answer at once. Captures use connections of their own.
 */
import { connectDisplay } from '@quillstead/x11/connection'
import { onDisplaysChanged, readDisplays, type XDisplay } from '@quillstead/x11/displays'
import { activeWindow } from '@quillstead/x11/windows'
import type { Display, HostScreen } from '../../../shell/host/desktop-host.ts'
import { captureSources } from './capture-sources.ts'

/** The screens of one X11 display, which stays connected. */
export interface XScreen extends Pick<HostScreen, 'displays' | 'sources'> {
  activeWindow(): Promise<number | null>
  close(): void
}

export async function openXScreen(
  name: string,
  { complain, ended }: { complain: (error: unknown) => void; ended: () => void },
): Promise<XScreen> {
  const connection = await connectDisplay(name, complain)
  let displays: XDisplay[]
  try {
    // First, or a change during the reading would go unnoticed.
    await onDisplaysChanged(connection, () => {
      // If a new reading fails, the error is reported and the previous list stays in use.
      readDisplays(connection).then((read) => (displays = read), complain)
    })
    displays = await readDisplays(connection)
  } catch (error) {
    // The caller gets no `XScreen` to close when opening fails, so the connection must be closed
    // here.
    connection.close()
    throw error
  }
  connection.onEnd(ended)

  return {
    displays: () => displays.map(toDisplay),
    async sources(options) {
      // Each capture has its own connection, closed even when the capture fails, and leaves the
      // lasting one alone.
      const shortLived = await connectDisplay(name, complain)
      try {
        return await captureSources(shortLived, displays, options)
      } finally {
        shortLived.close()
      }
    },
    activeWindow: () => activeWindow(connection),
    close: connection.close,
  }
}

const toDisplay = ({ id, bounds, scaleFactor, rotation, internal }: XDisplay): Display => ({
  id,
  bounds,
  scaleFactor,
  rotation,
  internal,
})
