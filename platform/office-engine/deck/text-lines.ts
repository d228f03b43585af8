import type { Lettering, MeasureText } from './text-width.ts'

/** Some text in one look. */
export interface TextRun<Look> {
  text: string
  look: Look
  lettering: Lettering
}

/** Breaks a text where office programs do; `rooms` are the widths of its first line and of the others. Lines lose the blanks at their ends. */
export function breakLines<Look>(
  runs: readonly TextRun<Look>[],
  rooms: readonly [number, number],
  measure: MeasureText,
): TextRun<Look>[][] {
  const lines: TextRun<Look>[][] = [[]]
  let used = 0
  const place = (unit: readonly TextRun<Look>[]): void => {
    const gap = used > 0 ? gapBetween(lines.at(-1)!.at(-1), unit[0]) : 0
    const width = gap + widthOf(withoutEnd(unit), measure)
    const isFull = (): boolean => used + width > rooms[lines.length === 1 ? 0 : 1] + TOLERANCE
    if (used > 0 && isFull()) {
      lines.push([])
      used = 0
    }
    if (used === 0 && isFull() && isDivisible(unit)) {
      // It doesn't even fit alone.
      for (const { text, ...run } of unit) for (const sign of text) place([{ ...run, text: sign }])
      return
    }
    used += (used > 0 ? gap : 0) + widthOf(unit, measure)
    lines.at(-1)!.push(...unit)
  }
  for (const unit of unitsOf(runs)) place(unit)
  return lines.map((line) => joined(withoutEnd(line)))
}

const TOLERANCE = 0.01

/** The word that needs most room. Eastern texts have none: they break between any two signs. */
export function widestWord<Look>(
  runs: readonly TextRun<Look>[],
  measure: MeasureText,
): { text: string; width: number } {
  const words = unitsOf(runs)
    .map(withoutEnd)
    .filter((unit) => isDivisible(unit) && unit.some(({ text }) => IS_WESTERN.test(text)))
    .map((unit) => ({ text: unit.map(({ text }) => text).join(''), width: widthOf(unit, measure) }))
  return words.reduce((widest, word) => (word.width > widest.width ? word : widest), { text: '', width: 0 })
}

/** How much room a line takes. */
export function widthOfLine<Look>(line: readonly TextRun<Look>[], measure: MeasureText): number {
  let width = 0
  let last: TextRun<Look> | undefined
  for (const unit of unitsOf(line)) {
    width += gapBetween(last, unit[0]) + widthOf(unit, measure)
    last = unit.at(-1)
  }
  return width
}

/** Office programs set western words apart from the eastern signs around them, more from those behind. */
function gapBetween(before: TextRun<unknown> | undefined, after: TextRun<unknown> | undefined): number {
  const last = before?.text.trimEnd().at(-1) ?? ''
  const first = after?.text[0] ?? ''
  if (IS_EASTERN.test(last) && IS_WESTERN.test(first)) return after!.lettering.size * 0.19
  return IS_WESTERN.test(last) && IS_EASTERN.test(first) ? after!.lettering.size * 0.245 : 0
}

/** Signs that need no blanks between them, those that open something, and those that never begin a line. */
const EASTERN = '\\u2e80-\\u2fff\\u3040-\\u9fff\\uac00-\\ud7a3\\uf900-\\ufaff\\uff10-\\uff5a\\u{20000}-\\u{3ffff}'
const OPENING = '\\u3008\\u300a\\u300c\\u300e\\u3010\\u3014\\uff08\\uff3b\\uff5b“‘('
const CLOSING =
  '\\u3001-\\u3003\\u3005\\u3009\\u300b\\u300d\\u300f\\u3011\\u3015\\u30fc\\uff01\\uff05\\uff09\\uff0c\\uff0e\\uff1a\\uff1b\\uff1f\\uff3d\\uff5d”’…),.:;!?%'
const IS_EASTERN = new RegExp(`[${EASTERN}\\u3000-\\u303f\\uff00-\\uffef]`, 'u')
const IS_WESTERN = /[\p{Script=Latin}\p{N}%]/u
const BLANK = '[^\\S\\u00a0\\u202f\\u2007]'
const WORD = `(?:(?!${BLANK})[^${EASTERN}\\u3000-\\u303f\\uff00-\\uff0f])`

/** What stays together: a word or an eastern sign with what belongs to it, and the blanks after it. */
const UNIT = new RegExp(
  `(?:[${OPENING}]*[${EASTERN}][${CLOSING}]*|${WORD}+?[-‐–—](?=\\p{L})|${WORD}+[${CLOSING}]*|(?!${BLANK})[^])${BLANK}*|${BLANK}+`,
  'gu',
)

/** A unit may change its look within. */
function unitsOf<Look>(runs: readonly TextRun<Look>[]): TextRun<Look>[][] {
  const whole = runs.map(({ text }) => text).join('')
  const rest = runs.map((run) => ({ ...run }))
  return (whole.match(UNIT) ?? []).map((unit) => {
    const parts: TextRun<Look>[] = []
    for (let missing = unit.length; missing > 0;) {
      const [run] = rest
      const text = run!.text.slice(0, missing)
      if (text !== '') parts.push({ ...run!, text })
      run!.text = run!.text.slice(text.length)
      missing -= text.length
      if (run!.text === '') rest.shift()
    }
    return parts
  })
}

function isDivisible(unit: readonly TextRun<unknown>[]): boolean {
  return unit.length > 1 || Array.from(unit[0]?.text ?? '').length > 1
}

function widthOf(runs: readonly TextRun<unknown>[], measure: MeasureText): number {
  return runs.reduce((sum, { text, lettering }) => sum + measure(text, lettering), 0)
}

function withoutEnd<Look>(runs: readonly TextRun<Look>[]): TextRun<Look>[] {
  const last = runs.at(-1)
  if (!last) return []
  const text = last.text.replace(END, '')
  return text === '' ? withoutEnd(runs.slice(0, -1)) : [...runs.slice(0, -1), { ...last, text }]
}

const END = new RegExp(`${BLANK}+$`, 'u')

function joined<Look>(runs: readonly TextRun<Look>[]): TextRun<Look>[] {
  const longer: TextRun<Look>[] = []
  for (const run of runs) {
    const last = longer.at(-1)
    if (last && last.look === run.look) last.text += run.text
    else longer.push({ ...run })
  }
  return longer
}
