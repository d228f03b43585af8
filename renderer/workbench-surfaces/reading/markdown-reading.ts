/*
 * Turns the content and details of an artifact into the words around a reading page. splitTitle
 * separates the heading from the body, and nameOfArtifact supplies a name from title or path where
 * there is no heading. The describing functions put length and age into the language of the
 * interface. Nothing is kept between calls.
 */
import { formatLocaleNumber } from '../../locales/number-format.ts'
import { interfaceLocale } from '../../shell/text/i18n.ts'
import { describeClock, timeFormat } from '../../shell/text/time-text.ts'
import { translate } from '../../shell/text/translate.ts'

export interface ReadArtifact {
  title?: string
  relativePath?: string
  path?: string
  updatedAt?: string
}

/** A text as the reading page shows it: its first heading stands above all the rest. */
export function splitTitle(content: string): { title: string; body: string } {
  // A byte order mark would keep the heading from matching at the start of its line.
  const text = content.replace(/^\uFEFF/, '').replace(/\r\n?/g, '\n')
  const lines = text.split('\n')
  // A blank text gives -1, and the missing line then counts as one without a heading.
  const first = lines.findIndex((line) => line.trim() !== '')
  const heading = TITLE_LINE.exec(lines[first] ?? '')
  if (!heading) return { title: '', body: text.trim() }
  // Blanks at the end go first, since the closing marks are only found at the very end. `Roof ##`
  // becomes `Roof`, while `C#` keeps its mark because no blank precedes it.
  const title = heading[1]!.trimEnd().replace(CLOSING_MARKS, '')
  return { title: title.replace(/[*_`~]/g, '').trim(), body: lines.toSpliced(first, 1).join('\n').trim() }
}

/** What a text without a heading is called. */
export function nameOfArtifact({ title, relativePath, path }: ReadArtifact): string {
  // The title is cut like a file name too. A stem that comes out empty, as from `.env`, gives way
  // to the next candidate.
  return [title, relativePath, path].map(stemOf).find(Boolean) || translate('desktop.shared.artifacts.reading.untitled')
}

/** How many signs there are to read, without blanks and without what only says how they look. */
export function countReadCharacters(content: string): number {
  // The order counts: fences go before inline code, images before links, which would leave the `!`
  // behind, and line marks before the line breaks vanish.
  const text = content
    .replace(/```[^\n]*(?:\n|$)/g, '')
    .replace(/`([^`]*)`/g, '$1')
    .replace(/!\[([^\][]*)\]\([^)]*\)/g, '$1')
    .replace(/\[([^\][]*)\]\([^)]*\)/g, '$1')
    .replace(/^ {0,3}#{1,6}\s+/gm, '')
    .replace(/^[^\S\n]*[-*+>]\s+/gm, '')
    .replace(/[*_~\s]/g, '')
  // Counts code points, so an emoji such as 🏠 is one and not two.
  return Array.from(text).length
}

export function describeLength(content: string): string {
  const count = formatLocaleNumber(countReadCharacters(content), interfaceLocale.value)
  return translate('desktop.shared.artifacts.reading.characters', { count })
}

export function describeUpdate(updatedAt: string | undefined, now = new Date()): string {
  const time = new Date(updatedAt ?? '')
  const minutes = Math.floor((now.getTime() - time.getTime()) / 60_000)
  // Written as a negation so that a missing or unreadable date, which gives NaN, ends here along
  // with times in the future.
  if (!(minutes >= 5)) return translate('desktop.shared.artifacts.reading.justUpdated')
  if (minutes < 60) return translate('desktop.shared.artifacts.reading.updatedMinutesAgo', { minutes })
  // The calendar day decides, not the hours: 23:50 seen at 01:00 is shown with its date.
  const isToday = time.toDateString() === now.toDateString()
  const text = isToday ? describeClock(time) : timeFormat(DATE).format(time)
  return translate('desktop.shared.artifacts.reading.updatedAt', { time: text })
}

const TITLE_LINE = /^ {0,3}#(?!#)\s+([^]*)$/
/**
 * One blank is enough, as the caller trims the rest. Matching a whole run here would be slow on
 * long ones.
 */
const CLOSING_MARKS = /\s#+$/
const DATE = { year: 'numeric', month: '2-digit', day: '2-digit' } as const

function stemOf(path = ''): string {
  const name = path.split(/[\\/]/).at(-1) ?? ''
  return name.replace(/\.[^.]*$/, '').trim()
}
