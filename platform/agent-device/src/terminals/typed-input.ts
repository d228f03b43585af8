import { ESCAPE_SEQUENCE } from './escape-sequences.ts'

/** How many characters stand in the line that is being typed, once this has been typed too. */
export function countTyped(before: number, data: Uint8Array): number {
  let count = before
  for (const character of Buffer.from(data).toString().replaceAll(ESCAPE_SEQUENCE, '')) {
    if (ENDS_LINE.has(character)) count = 0
    else if (character === '\x7f' || character === '\b') count = Math.max(0, count - 1)
    else if (character >= ' ') count += 1
  }
  return count
}

/** Enter, and the keys that call a program off, end its input or suspend it. */
const ENDS_LINE = new Set(['\r', '\n', '\x03', '\x04', '\x1a'])
