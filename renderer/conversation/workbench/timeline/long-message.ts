const MAX_LINES = 8
const MAX_CHARACTERS = 420

/** Whether a message of the user is folded at first. */
export function isLongUserMessage(text: string): boolean {
  const trimmed = text.trim()
  return trimmed.length > MAX_CHARACTERS || trimmed.split(/\r\n|\r|\n/, MAX_LINES + 1).length > MAX_LINES
}
