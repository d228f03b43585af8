import { setTimeout as delay } from 'node:timers/promises'
import type { HostWindow } from '../host/desktop-host.ts'

const MAX_WAIT_MS = 1000

/** The interface's language, as far as the shell speaks it. Only a page knows it, and a page that hangs won't tell. */
export async function readPageLanguage(window: Pick<HostWindow, 'page'> | null): Promise<'en' | 'zh'> {
  const answer = window?.page.evaluate<string>('document.documentElement.lang').catch(() => '')
  const language = await Promise.race([answer, delay(MAX_WAIT_MS, '', { ref: false })])
  return language?.startsWith('zh') ? 'zh' : 'en'
}
