import type { HostNotice, Off } from '../../../shell/host/desktop-host.ts'
import type { NoticePanel } from '../in-page/wire.ts'
import type { Page } from '../pages/page.ts'

export interface NoticeDependencies {
  writeClipboardText(text: string): Promise<void>
  log(message: string): void
}

/** Shows a notice over a page until somebody closes it. Answers how to take it away. */
export function showNotice(
  page: Pick<Page, 'openPanel'>,
  { title, text, isCode = false }: HostNotice,
  { writeClipboardText, log }: NoticeDependencies,
): Off {
  let closing: NodeJS.Timeout | undefined
  const notice = (state: NoticePanel['state']): NoticePanel => ({ kind: 'notice', title, text, isCode, state })
  const panel = page.openPanel(notice('open'), (answer) => {
    clearTimeout(closing)
    if ('copy' in answer) void copy()
    if ('unfold' in answer) panel.show(notice('open'))
    if ('dismissed' in answer) leave()
  })

  async function copy(): Promise<void> {
    try {
      await writeClipboardText(text)
      panel.show(notice('copied'))
      if (isCode) closing = setTimeout(leave, COPIED_MS)
    } catch (error) {
      log(`The text cannot be copied: ${String(error)}`)
      panel.show(notice('not-copied'))
    }
  }

  function leave(): void {
    if (isCode) panel.show(notice('folded'))
    else panel.close()
  }

  return () => {
    clearTimeout(closing)
    panel.close()
  }
}

/** Long enough to be read. */
const COPIED_MS = 1500
