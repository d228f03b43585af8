import { eventChannel } from '../bridge/channels.ts'
import type { DesktopHost, HostWindow } from '../host/desktop-host.ts'

export interface SharedProjectWindows {
  /** Fails when the page is gone or the system can't open the folder. */
  revealSharedEditorDirectory(senderId: number, directory: string): Promise<void>
  /** Null when the page is gone or the user cancels. */
  pickSharedExportDestination(senderId: number, name: string, kind: string): Promise<string | null>
  /** Reaches one page only; answers false when it is gone. */
  sendToRenderer(senderWebContentsId: number, event: string, payload: unknown): boolean
}

/** Lets owners of the agent runtime reach the page that asked them, by its id. */
export function createSharedProjectWindows({
  windows,
  dialogs,
  system,
}: Pick<DesktopHost, 'windows' | 'dialogs' | 'system'>): SharedProjectWindows {
  function windowOfPage(pageId: number): HostWindow | null {
    const page = windows.pageById(pageId)
    const window = page && windows.windowOf(page)
    return window && !window.isDestroyed() ? window : null
  }

  return {
    async revealSharedEditorDirectory(senderId, directory) {
      if (windowOfPage(senderId) && !(await system.openPath(directory))) return
      throw Object.assign(new Error('HOSTED_EDITOR_UNAVAILABLE'), { code: 'HOSTED_EDITOR_UNAVAILABLE' })
    },

    async pickSharedExportDestination(senderId, name, kind) {
      const window = windowOfPage(senderId)
      if (!window) return null
      const filters = kind === 'archive' ? [{ name: 'TAR', extensions: ['tar'] }] : []
      return dialogs.save(window, { defaultPath: fileNameOf(name), filters })
    },

    sendToRenderer(senderWebContentsId, event, payload) {
      const page = windows.pageById(senderWebContentsId)
      if (!page || page.isDestroyed()) return false
      page.send(eventChannel(event), payload)
      return true
    },
  }
}

/** Another member of the project may have chosen the name, on any system: it must not lead into another folder. */
function fileNameOf(name: string): string {
  const last = name.split(/[\\/]/).at(-1) ?? ''
  return /^\.*$/.test(last) ? '' : last
}
