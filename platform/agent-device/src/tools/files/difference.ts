import { formatPatch, structuredPatch } from 'diff'
import { linesOf } from '../../files/text-file.ts'

const MAX_MS = 200
const MAX_DIFFERENCE = 32 * 1024

/** What has changed in a text, for the user's eyes. */
export interface Difference {
  /** In the unified form. */
  diff?: string
  /** In place of one that is too long to be shown: how many lines came and went. */
  long_diff?: { added: number; removed: number }
}

export function differenceOf(before: NamedText, after: NamedText): Difference {
  if (before.text === after.text) return {}
  const options = { context: 3, timeout: MAX_MS }
  const patch = structuredPatch(before.name, after.name, before.text, after.text, undefined, undefined, options)
  const diff = patch && formatPatch(patch)
  if (diff !== undefined && diff.length <= MAX_DIFFERENCE) return { diff }
  return { long_diff: { added: countNew(before.text, after.text), removed: countNew(after.text, before.text) } }
}

/** How many lines `text` has that `other` hasn't, wherever they stand. */
function countNew(other: string, text: string): number {
  const known = new Map<string, number>()
  for (const line of linesOf(other)) known.set(line, (known.get(line) ?? 0) + 1)
  return linesOf(text).filter((line) => {
    const left = known.get(line) ?? 0
    known.set(line, left - 1)
    return left <= 0
  }).length
}

interface NamedText {
  name: string
  text: string
}
