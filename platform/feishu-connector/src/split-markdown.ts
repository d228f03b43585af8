/**
 * Cuts a text into pieces of at most so many characters, between paragraphs if it can. A block of code that goes on in
 * the next piece is closed and opened again.
 */
export function splitMarkdown(markdown: string, maxLength: number): string[] {
  const pieces: string[] = []
  let rest = markdown.trim()
  while (rest.length > maxLength) {
    const cut = placeToCut(rest, maxLength - CLOSED_FENCE_LENGTH)
    const piece = rest.slice(0, cut)
    const fence = openFence(piece)
    rest = rest.slice(cut)
    if (fence === null) {
      pieces.push(piece.trimEnd())
      rest = rest.replace(/^\s*\n/, '')
    } else {
      pieces.push(`${piece.replace(/\n$/, '')}\n${fence.marks}`)
      rest = `${fence.line}\n${rest.replace(/^\n/, '')}`
    }
  }
  return [...pieces, rest]
}

/** The closing marks and a line break. Longer fences don't happen. */
const CLOSED_FENCE_LENGTH = 10

/** Pieces shouldn't become much smaller only to end at a better place. */
function placeToCut(text: string, maxLength: number): number {
  const start = text.slice(0, maxLength)
  for (const end of ['\n\n', '\n', ' ']) {
    const place = start.lastIndexOf(end)
    if (place > maxLength / 2) return place + end.length
  }
  // Never through the middle of a character.
  return /[\uD800-\uDBFF]$/.test(start) ? maxLength - 1 : maxLength
}

function openFence(text: string): { line: string; marks: string } | null {
  let open: { line: string; marks: string } | null = null
  for (const line of text.split('\n')) {
    const [, marks, info] = /^ {0,3}(`{3,}|~{3,})(.*)$/.exec(line) ?? []
    if (marks === undefined) continue
    if (!open) open = { line, marks }
    else if (marks.startsWith(open.marks) && !info!.trim()) open = null
  }
  return open
}
