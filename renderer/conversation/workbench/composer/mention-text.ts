/** An "@" begins a mention where no word comes before it. The mention ends with the first space. */
const MENTION = /(?<=^|\s)@([^\s@]*)$/

/** What the user has typed after the "@" of the mention that they are writing. */
export function mentionQueryAt(text: string, cursor: number): string | undefined {
  return MENTION.exec(beforeCursor(text, cursor))?.[1]
}

/** Takes away the mention that ends at the cursor. */
export function stripMentionToken(text: string, cursor: number): { draft: string; cursor: number } {
  const start = MENTION.exec(beforeCursor(text, cursor))?.index
  if (start === undefined) return { draft: text, cursor }
  return { draft: text.slice(0, start) + text.slice(cursor), cursor: start }
}

function beforeCursor(text: string, cursor: number): string {
  return text.slice(0, Math.max(0, cursor))
}
