import { Change, diff } from '@codemirror/merge'

/**
 * What differs between two texts, found line by line first: whoever has added a line at the top and one at the bottom
 * sees two changes, and the lines between them as they are. Within changed lines it is single characters.
 */
export function lineChanges(a: string, b: string): readonly Change[] {
  const linesOfA = splitLines(a)
  const linesOfB = splitLines(b)
  const letters = new Map<string, string>()
  const spell = (lines: string[]) => lines.map((line) => letterFor(line, letters)).join('')
  const [spelledA, spelledB] = [spell(linesOfA), spell(linesOfB)]
  if (letters.size > MAX_LETTERS) return diff(a, b, LIMITS)

  const placesInA = startsOf(linesOfA)
  const placesInB = startsOf(linesOfB)
  return diff(spelledA, spelledB, LIMITS).flatMap((lines) => {
    const [fromA, toA] = [placesInA[lines.fromA]!, placesInA[lines.toA]!]
    const [fromB, toB] = [placesInB[lines.fromB]!, placesInB[lines.toB]!]
    if (fromA === toA || fromB === toB) return new Change(fromA, toA, fromB, toB)
    return diff(a.slice(fromA, toA), b.slice(fromB, toB), LIMITS).map(
      (part) => new Change(fromA + part.fromA, fromA + part.toA, fromB + part.fromB, fromB + part.toB),
    )
  })
}

/** Very different texts would otherwise hold up the page. */
const LIMITS = { scanLimit: 500, timeout: 200 }

/** Letters beyond have two halves, which the comparison could tear apart. */
const MAX_LETTERS = 0xd800

/** The same one for the same line. */
function letterFor(line: string, letters: Map<string, string>): string {
  const known = letters.get(line)
  if (known !== undefined) return known
  const letter = String.fromCharCode(letters.size)
  letters.set(line, letter)
  return letter
}

/** Each with its end. */
function splitLines(text: string): string[] {
  return text.match(/[^\n]*\n|[^\n]+/g) ?? []
}

/** Of each line, and of what would follow the last one. */
function startsOf(lines: string[]): number[] {
  let place = 0
  return [0, ...lines.map((line) => (place += line.length))]
}
