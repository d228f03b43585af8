import { VALUE_MARK } from '../attachments/formula-text.ts'
import { ToolFailure } from '../tools/tool-failure.ts'

export interface Passage {
  old: string
  new: string
  /** Else it must be there only once. */
  all: boolean
}

export const NOTHING_CHANGES = 'Nothing changes by this'

export function replacePassage(text: string, { old, new: replacement, all }: Passage): string {
  // The model never sees how lines end.
  const inEnds = (passage: string): string => (text.includes('\r\n') ? passage.replace(/\r?\n/g, '\r\n') : passage)
  // Some files have both.
  const parts = text.split(text.includes(old) ? old : inEnds(old))
  requireOnce(parts.length - 1, all)
  return parts.join(inEnds(replacement))
}

/** In Markdown tables that show values behind their formulas: what comes in place of a formula takes that of its value, too. */
export function replaceInTables(text: string, passage: Passage): string {
  const replaced = replacePassage(text, passage)
  if (!passage.old.startsWith('=') || passage.new.startsWith('=')) return replaced
  const [start = '', ...parts] = text.split(passage.old)
  return [start, ...parts.map((part) => part.replace(VALUE, ''))].join(passage.new)
}

/** Up to the end of its cell, but for marks how it looks. */
const VALUE = new RegExp(`^${VALUE_MARK}(?:\\\\.|[^|\\\\\\n])*?(?=[*_\`]*\\s*\\|)`)

/** Whether a passage that was found so many times can be replaced. */
export function requireOnce(count: number, all: boolean): void {
  if (count === 0) throw new ToolFailure('This passage is not in the file. Read it again.')
  if (count > 1 && !all) throw new ToolFailure(`This passage is in the file ${count} times`)
}
