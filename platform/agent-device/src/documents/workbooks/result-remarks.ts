/*
 * Turns a result into the text that is shown for it, and holds fixed wording for remarks about
 * formulas and cells.
 */
import { dateText, durationText } from '@quillstead/office-package/cell-dates'
import type { Result } from './calculation.ts'
import { isDateLook } from './result-looks.ts'

export const HOW_TO_SPELL_FORMULAS = 'They have English names, commas, and numbers as 1.5.'

export const STAYED_TEXT = 'Sums pass over these, which stayed text (write 1200.50 and 2026-01-31)'

export function resultText(result: Result, look = ''): string {
  if ('error' in result) return result.error
  if (typeof result.value === 'boolean') return result.value ? 'TRUE' : 'FALSE'
  // A look that begins with "[", such as [h]:mm, counts hours, so it gives a duration instead of a
  // date.
  return typeof result.value === 'number' && isDateLook(look)
    ? (look.startsWith('[') ? durationText : dateText)(result.value)
    : String(result.value)
}
