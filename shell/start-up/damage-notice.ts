/*
 * Holds back the news of a damaged state database until it can be shown. Reports collect in a
 * list, and both a new report and the page becoming usable try to empty it, so either may come
 * first. What is shown is a single notice in the page's language, with the kept files listed below
 * the text.
 */
import type { HostDialogs, HostWindow } from '../host/desktop-host.ts'
import { registerDisposable } from '../quit/quillstead-disposables.ts'
import { readPageLanguage } from './page-language.ts'

export interface DamageNoticeDependencies {
  dialogs: Pick<HostDialogs, 'notice'>
  getMainWindow(): HostWindow | null
  onDamagedDatabase(listener: (keptPath: string) => void): () => void
  logger: Pick<Console, 'warn'>
}

export interface DamageNotice {
  /** A page can show the notice from now on. */
  shellIsInteractive(): void
}

/** Tells the user that the state database was damaged, since settings and workspaces are missing from then on. */
export function createDamageNotice(dependencies: DamageNoticeDependencies): DamageNotice {
  const { dialogs, getMainWindow, onDamagedDatabase, logger } = dependencies
  const untold: string[] = []
  let isInteractive = false

  async function tell(): Promise<void> {
    const window = getMainWindow()
    // Whichever of these is missing, the paths stay in the list for the next attempt.
    if (!isInteractive || !window || untold.length === 0) return
    // Emptied before the wait for the language, so that a second call in the meantime finds
    // nothing and doesn't tell the same paths twice.
    const keptPaths = untold.splice(0)
    const { title, text } = TEXTS[await readPageLanguage(window)]
    dialogs.notice(window, { title, text: [text, ...keptPaths].join('\n\n') })
  }

  function tellSoon(): void {
    tell().catch((error) => logger.warn('[startup] the notice of a damaged database failed', error))
  }

  const stopListening = onDamagedDatabase((keptPath) => {
    untold.push(keptPath)
    tellSoon()
  })
  registerDisposable('damage-notice', stopListening)
  return {
    shellIsInteractive() {
      isInteractive = true
      tellSoon()
    },
  }
}

const TEXTS = {
  en: {
    title: 'Your settings were damaged',
    text:
      'The file with your settings and your list of workspaces could not be read any more, so Quillstead has begun a ' +
      'new one. Please add your workspaces again: the files in them are unharmed. The damaged file was kept:',
  },
  zh: {
    title: '设置数据已损坏',
    text:
      '保存设置和工作区列表的文件已无法读取，Quillstead 已新建一份。请重新添加工作区，其中的文件不受影响。' +
      '损坏的文件已保留：',
  },
}
