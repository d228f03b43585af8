import type { HostDialogs, HostWindow } from '../../../shell/host/desktop-host.ts'
import type { NativeDialogs } from '../services/native-dialogs.ts'
import type { Window } from '../windows/window.ts'
import { chooseFiles } from './file-questions.ts'
import { showNotice } from './notice.ts'

export interface DialogsDependencies {
  native: NativeDialogs
  /** The owner itself, or the window in front when there is none. */
  windowFor(owner: HostWindow | null): Window | null
  hasDisplay: boolean
  writeClipboardText(text: string): Promise<void>
  log(message: string): void
}

export function createDialogs(dependencies: DialogsDependencies): HostDialogs {
  const { native, windowFor, hasDisplay, writeClipboardText, log } = dependencies

  return {
    // Whoever names no owner gets one all the same: with its window a dialog goes too, at the latest at the end.
    save: (owner, options) => native.chooseSavePath(owner ?? windowFor(null), options),
    async open(owner, options) {
      if (options.folders) return native.chooseFolders(owner ?? windowFor(null), options)
      const window = windowFor(owner)
      return window && hasDisplay ? chooseFiles(window, options) : []
    },
    notice(owner, notice) {
      const window = windowFor(owner)
      return window ? showNotice(window.page, notice, { writeClipboardText, log }) : () => {}
    },
  }
}
