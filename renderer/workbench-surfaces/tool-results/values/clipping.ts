import { textOrEmpty } from '@quillstead/types/untested-values'

const MAX_RESULT = 1600
const MAX_DOCUMENT = 3000
const MAX_LONG_DOCUMENT = 4200
const MAX_STATUS_WORD = 500
const MAX_FIELD = 4096
const MAX_LONG_FIELD = 8000
const MAX_LINE = 240
const MAX_SHOWN_LINE = 2000

export function clipWithEllipsis(text: string): string {
  return clip(text, MAX_RESULT, '…')
}

export function clipWithMore(text: string): string {
  return clip(text, MAX_DOCUMENT, '\n...')
}

export function clipWithMoreLong(text: string): string {
  return clip(text, MAX_LONG_DOCUMENT, '\n...')
}

export function clipStatusWord(value: unknown): string {
  return clipText(value, MAX_STATUS_WORD)
}

/** Only texts have one. */
export function clipText(value: unknown, limit: number = MAX_FIELD): string {
  return cut(textOrEmpty(value), limit)
}

export function clipTrimmedScalar(value: unknown): string {
  if (typeof value === 'number') return Number.isFinite(value) ? String(value) : ''
  return cut(textOrEmpty(value).trim(), MAX_LONG_FIELD)
}

/** On one line. */
export function collapseText(value: unknown): string {
  return cut(textOrEmpty(value).replace(/\s+/g, ' ').trim(), MAX_LINE)
}

/** As much of each line as can be drawn: a page stands still for seconds to break one line of 16,000 characters. */
export function clipLines(text: string): string {
  if (text.length <= MAX_SHOWN_LINE) return text
  return text
    .split('\n')
    .map((line) => clip(line, MAX_SHOWN_LINE, '…'))
    .join('\n')
}

function clip(text: string, limit: number, ending: string): string {
  return text.length > limit ? cut(text, limit).trimEnd() + ending : text
}

/** Never between the halves of a character. */
function cut(text: string, limit: number): string {
  if (text.length <= limit) return text
  const isHalved = /[\uD800-\uDBFF]/.test(text.charAt(limit - 1))
  return text.slice(0, isHalved ? limit - 1 : limit)
}
