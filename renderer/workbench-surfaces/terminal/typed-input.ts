/** How many characters stand in the line that is being typed, once this has been typed too. */
export function countTypedInput(before: number, data: string): number {
  if (data === '' || isTerminalReply(data)) return before
  let count = before
  for (const character of data.replaceAll(ESCAPE_SEQUENCE, '')) {
    if (ENDS_LINE.has(character)) count = 0
    else if (character === '\x7f' || character === '\b') count = Math.max(0, count - 1)
    else if (character >= ' ') count += 1
  }
  return count
}

/** Whether nobody has typed this: the emulator answers programs that ask where the cursor is, or what it can do. */
export function isTerminalReply(data: string): boolean {
  return REPLIES.test(data)
}

/** Enter, and the keys that call a program off, end its input or suspend it. */
const ENDS_LINE = new Set(['\r', '\n', '\x03', '\x04', '\x1a'])

// oxlint-disable-next-line no-control-regex -- These sequences consist of control characters.
const ESCAPE_SEQUENCE = /\x1b(?:\[[\x30-\x3f]*[\x20-\x2f]*[\x40-\x7e]|[^])/gu

const REPLIES =
  // oxlint-disable-next-line no-control-regex -- As above.
  /^(?:\x1b\[[\x20-\x3f]*[IORcntxy]|\x1b\][^\x00-\x08\x0a-\x1f]*(?:\x07|\x1b\\)|\x1bP[^\x00-\x08\x0a-\x1f]*\x1b\\)+$/u
