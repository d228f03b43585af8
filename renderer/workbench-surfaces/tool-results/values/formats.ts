import { listOrEmpty } from '@quillstead/types/untested-values'
import { translate, type MessageKey } from '../../../shell/text/translate.ts'
import { firstScalarText, firstTrimmedText } from './readers.ts'

/** What its members say, as one text. */
export function joinList(list: unknown, limit = 8): string {
  return listedTexts(list, limit).join(listSeparator())
}

/** The same of its texts only. */
export function joinTextList(list: unknown, limit = 3): string {
  return listedTexts(list, limit, firstTrimmedText).join(listSeparator())
}

/** What the first members of a list say; those that say nothing don't count. */
export function listedTexts(
  list: unknown,
  limit: number,
  read: (member: unknown) => string = firstScalarText,
): string[] {
  return listOrEmpty(list)
    .map((member) => read(member))
    .filter(Boolean)
    .slice(0, limit)
}

export function listSeparator(): string {
  return translate('desktop.toolResults.listSeparator')
}

/** Names what a value is, such as "Status: Done". */
export function labelled(label: string, value: string): string {
  return translate('desktop.toolResults.labelled', { label, value })
}

/** The parts that say something, side by side on one line. */
export function joinParts(...parts: ReadonlyArray<string | undefined>): string {
  return parts.filter(Boolean).join(' · ')
}

/** So many of something, such as "3 slides". */
export function counted(what: Counted, count: number): string {
  return translate(`desktop.toolResults.counts.${what}.${count === 1 ? 'one' : 'other'}`, { count })
}

type Counted = CountedBy<MessageKey>
type CountedBy<Key> = Key extends `desktop.toolResults.counts.${infer What}.one` ? What : never

export function formatByteAmount(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`
  if (bytes < 1024 ** 2) return `${Math.round(bytes / 1024)} KB`
  return `${(bytes / 1024 ** 2).toFixed(1)} MB`
}

/** Of a share from 0 to 1, with two decimals at most. */
export function formatPercent(share: number): string {
  return `${Number((share * 100).toFixed(2))}%`
}

export function formatScore(score: number): string {
  return Number.isInteger(score) ? String(score) : score.toFixed(1)
}

/** Pages 3, 1, 2 and 5 are "1–3, 5". */
export function formatPageRanges(pages: readonly number[]): string {
  const ranges: Array<[first: number, last: number]> = []
  for (const page of [...new Set(pages)].toSorted((one, other) => one - other)) {
    const range = ranges.at(-1)
    if (range && page === range[1] + 1) range[1] = page
    else ranges.push([page, page])
  }
  return ranges.map(([first, last]) => (first === last ? `${first}` : `${first}–${last}`)).join(listSeparator())
}
