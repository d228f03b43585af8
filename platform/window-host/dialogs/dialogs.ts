import type { HostDialogs, HostWindow } from '../../../shell/host/desktop-host.ts'
import type { NativeDialogs } from '../services/native-dialogs.ts'
import type { Window } from '../windows/window.ts'
import { chooseFiles } from './file-questions.ts'

export interface DialogsDependencies {
  native: NativeDialogs
  /** The owner itself, or the window in front when there is none. */
  windowFor(owner: HostWindow | null): Window | null
  hasDisplay: boolean
  writeClipboardText(text: string): void
}

export function createDialogs({ native, windowFor, hasDisplay, writeClipboardText }: DialogsDependencies): HostDialogs {
  return {
    save: native.chooseSavePath,
    async open(owner, options) {
      if (options.folders) return native.chooseFolders(owner, options)
      const window = windowFor(owner)
      return window && hasDisplay ? chooseFiles(window, options) : []
    },
    notice(owner, { title, text }) {
      const panel = windowFor(owner)?.page.openPanel({ kind: 'notice', title, text }, (answer) => {
        if ('copy' in answer) writeClipboardText(text)
        else panel?.close()
      })
    },
  }
}
