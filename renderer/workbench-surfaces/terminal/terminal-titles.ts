import { translate } from '../../shell/text/translate.ts'
import type { TerminalSession } from './terminal-values.ts'

/** Whole characters, so that no emoji is halved. */
const BEGINNING = /^.{0,80}/u

/** What the program calls itself, else its name, else the terminal's number. */
export function terminalTitle({ program }: TerminalSession, index: number, ownTitle = ''): string {
  const name = program.trim().split(/[\\/]/).findLast(Boolean)
  return ownTitle || name || translate('desktop.vnext.surface.terminal.tabTitle', { index: index + 1 })
}

/** Programs set titles of any length, and with anything in them. */
export function sanitizeTerminalTitle(title: unknown): string {
  if (typeof title !== 'string') return ''
  const text = title.replaceAll(/[\p{Cc}\s]+/gu, ' ').trim()
  return BEGINNING.exec(text)?.[0] ?? ''
}
