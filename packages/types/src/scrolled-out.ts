/** So many lines a terminal in a panel keeps above its screen. */
export const TERMINAL_SCROLLBACK = 10_000
/** With the highest screen. */
const MAX_LINES = TERMINAL_SCROLLBACK + 1000

/** A stretch of output that nobody could see any more once the rest is drawn. */
export interface ScrolledOut {
  start: number
  end: number
  /** Drawn in its place, they leave the colours of the rest as they are. */
  colours: Uint8Array
}

/**
 * A program that prints without end is far ahead of whoever draws it. Only lines of text can be left out: a sequence
 * that does more than colour or clear a line has to reach the terminal, and so do the lines around it.
 */
export function findScrolledOut(output: Uint8Array): ScrolledOut {
  const nothing = { start: 0, end: 0, colours: new Uint8Array() }
  if (output.length < MAX_LINES * LINE_BREAK.length) return nothing
  const text = new TextDecoder('latin1').decode(output)
  // What began earlier, such as half a sequence, ends with its line.
  const start = text.indexOf(LINE_BREAK) + LINE_BREAK.length
  const lines = text.slice(start)
  const other = lines.search(OTHER_SEQUENCE)
  let end = other === -1 ? lines.length : other
  for (let line = 0; line <= MAX_LINES; line += 1) end = lines.lastIndexOf(LINE_BREAK, end - 1)
  if (end <= 0) return nothing
  end += LINE_BREAK.length
  // Of equal ones the last decides.
  const colours = new Set<string>()
  for (const [colour] of lines.slice(0, end).matchAll(COLOUR)) {
    colours.delete(colour)
    colours.add(colour)
  }
  return { start, end: start + end, colours: new TextEncoder().encode([...colours].join('')) }
}

const LINE_BREAK = '\r\n'
// oxlint-disable-next-line no-control-regex
const COLOUR = /\x1b\[[\d;:]*m/g
// oxlint-disable-next-line no-control-regex
const OTHER_SEQUENCE = /[\x0e\x0f]|\x1b(?!\[[\d;:]*[mK])/
