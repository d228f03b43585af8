import { connectDisplay } from '@quillstead/x11/connection'
import { onDisplaysChanged, readDisplays, type XDisplay } from '@quillstead/x11/displays'
import { pictureOfScreen, pictureOfWindow, shrink, type Picture } from '@quillstead/x11/pictures'
import { encodePng } from '@quillstead/x11/png'
import { iconOfWindow } from '@quillstead/x11/window-icon'
import { isGone, listWindows, type XWindow } from '@quillstead/x11/windows'
import type { CaptureSource, Display, HostScreen } from '../../../shell/host/desktop-host.ts'

/** The screens of one X11 display, which stays connected. */
export interface XScreen extends Pick<HostScreen, 'displays' | 'sources'> {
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
      readDisplays(connection).then((read) => (displays = read), complain)
    })
    displays = await readDisplays(connection)
  } catch (error) {
    connection.close()
    throw error
  }
  connection.onEnd(ended)

  return {
    displays: () => displays.map(toDisplay),
    async sources({ kinds, width, height, icons }) {
      const ofScreen = async ({ id, name: title, pixels }: XDisplay): Promise<CaptureSource> => {
        const picture = await pictureOfScreen(connection, pixels)
        const thumbnail = thumbnailOf(shrink(picture, width, height))
        return { id: `screen:${id}`, name: title, displayId: String(id), icon: null, thumbnail }
      }
      const ofWindow = async ({ id, title }: XWindow): Promise<CaptureSource> => {
        const picture = await pictureOfWindow(connection, id)
        const thumbnail = thumbnailOf(shrink(picture, width, height))
        const icon = icons ? await iconOfWindow(connection, id) : null
        return { id: `window:${id}`, name: title, displayId: '', icon, thumbnail }
      }
      const screens = kinds.includes('screen') ? displays : []
      const windows = kinds.includes('window') ? await listWindows(connection) : []
      const ofWindows = windows
        .filter(({ isMinimized }) => !isMinimized)
        .map((window) =>
          ofWindow(window).catch((error: unknown) => {
            if (isGone(error)) return null
            throw error
          }),
        )
      const sources = await Promise.all([...screens.map(ofScreen), ...ofWindows])
      return sources.filter((source) => source !== null)
    },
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

const thumbnailOf = (picture: Picture): CaptureSource['thumbnail'] => ({
  width: picture.width,
  height: picture.height,
  png: () => encodePng(picture),
})
