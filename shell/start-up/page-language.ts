import { setTimeout as delay } from 'node:timers/promises'
import type { HostWindow } from '../host/desktop-host.ts'

const MAX_WAIT_MS = 1000

/** The interface's language, or the empty text: only a page knows it, and a page that hangs won't tell. */
export async function readPageLocale(window: Pick<HostWindow, 'page'> | null): Promise<string> {
  const answer = window?.page.evaluate<string>('document.documentElement.lang').catch(() => '')
  return (await Promise.race([answer, delay(MAX_WAIT_MS, '', { ref: false })])) ?? ''
}

/** As far as the shell speaks it. */
export async function readPageLanguage(window: Pick<HostWindow, 'page'> | null): Promise<'en' | 'zh'> {
  return (await readPageLocale(window)).startsWith('zh') ? 'zh' : 'en'
}
