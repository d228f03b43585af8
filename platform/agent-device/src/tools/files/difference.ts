import { createTwoFilesPatch } from 'diff'

const MAX_MS = 200
const MAX_DIFFERENCE = 32 * 1024

/** For the user's eyes, in the unified form; nothing when it would be too long or take too long. */
export function differenceOf(before: NamedText, after: NamedText): { diff?: string } {
  const options = { context: 3, timeout: MAX_MS }
  const diff = createTwoFilesPatch(before.name, after.name, before.text, after.text, undefined, undefined, options)
  return diff === undefined || diff.length > MAX_DIFFERENCE ? {} : { diff }
}

interface NamedText {
  name: string
  text: string
}
