import { formatPatch, structuredPatch } from 'diff'

const MAX_MS = 200
const MAX_DIFFERENCE = 32 * 1024

/** What has changed in a text, for the user's eyes. */
export interface Difference {
  /** In the unified form. */
  diff?: string
  /** In place of one that is too long to be shown: how many lines came and went, if that was found out in time. */
  long_diff?: { added?: number; removed?: number }
}

export function differenceOf(before: NamedText, after: NamedText): Difference {
  if (before.text === after.text) return {}
  const options = { context: 3, timeout: MAX_MS }
  const patch = structuredPatch(before.name, after.name, before.text, after.text, undefined, undefined, options)
  if (!patch) return { long_diff: {} }
  const diff = formatPatch(patch)
  if (diff.length <= MAX_DIFFERENCE) return { diff }
  const lines = patch.hunks.flatMap((hunk) => hunk.lines)
  const count = (sign: string) => lines.filter((line) => line.startsWith(sign)).length
  return { long_diff: { added: count('+'), removed: count('-') } }
}

interface NamedText {
  name: string
  text: string
}
