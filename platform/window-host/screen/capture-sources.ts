/*
 * Describes the requested screens and windows as sources, each with a reduced picture, over the
 * connection it is given. The displays come from the caller, while the windows are listed here.
 * All pictures are requested together, and windows that have vanished are filtered out at the end.
 */
import type { XConnection } from '@quillstead/x11/connection'
import type { XDisplay } from '@quillstead/x11/displays'
import { pictureOfScreen, pictureOfWindow, shrink, type Picture } from '@quillstead/x11/pictures'
import { encodePng } from '@quillstead/x11/png'
import { iconOfWindow } from '@quillstead/x11/window-icon'
import { isGone, listWindows, type XWindow } from '@quillstead/x11/windows'
import type { CaptureSource, HostScreen } from '../../../shell/host/desktop-host.ts'

/** Screens first, then windows, the topmost before the others. What is closed or minimised meanwhile is left out. */
export async function captureSources(
  connection: XConnection,
  displays: XDisplay[],
  { kinds, width, height, icons }: Parameters<HostScreen['sources']>[0],
): Promise<CaptureSource[]> {
  async function ofScreen({ id, name, pixels }: XDisplay): Promise<CaptureSource> {
    const thumbnail = thumbnailOf(shrink(await pictureOfScreen(connection, pixels), width, height))
    return { id: `screen:${id}`, name, displayId: String(id), icon: null, thumbnail }
  }
  async function ofWindow({ id, title }: XWindow): Promise<CaptureSource | null> {
    try {
      const thumbnail = thumbnailOf(shrink(await pictureOfWindow(connection, id), width, height))
      const icon = icons ? await iconOfWindow(connection, id) : null
      return { id: `window:${id}`, name: title, displayId: '', icon, thumbnail }
    } catch (error) {
      // A window may close between the listing and its picture. Any other error rejects the whole
      // call, screens included.
      if (isGone(error)) return null
      throw error
    }
  }

  const screens = kinds.includes('screen') ? displays : []
  const windows = kinds.includes('window') ? await listWindows(connection) : []
  const visible = windows.filter(({ isMinimized }) => !isMinimized)
  // `Promise.all` keeps the order of its input, whichever picture is ready first, so the order of
  // the displays and of `listWindows` survives.
  const sources = await Promise.all([...screens.map(ofScreen), ...visible.map(ofWindow)])
  return sources.filter((source) => source !== null)
}

const thumbnailOf = (picture: Picture): CaptureSource['thumbnail'] => ({
  width: picture.width,
  height: picture.height,
  // Encoding waits until somebody asks for the PNG, and each call encodes again.
  png: () => encodePng(picture),
})
