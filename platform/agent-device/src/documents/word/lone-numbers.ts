/**
 * To Markdown "5. Januar 2027" is the fifth item of a list. But only numbers that follow each other, or repeat, make one;
 * all others are escaped.
 */
export function withLoneNumbers(markdown: string): string {
  const lines = markdown.split('\n')
  const items = findItems(lines)
  for (const [index, { line, number, list }] of items.entries()) {
    const [before, after] = [items[index - 1], items[index + 1]]
    const hasNeighbour =
      (before?.list === list && [number, number - 1].includes(before.number)) ||
      (after?.list === list && [number, number + 1].includes(after.number))
    if (!hasNeighbour) lines[line] = lines[line]!.replace(/(?<=\d)[.)]/, '\\$&')
  }
  return lines.join('\n')
}

interface Item {
  line: number
  number: number
  /** Items of one list have the same. */
  list: number
}

/** The numbers that begin a line, or a point. */
function findItems(lines: readonly string[]): Item[] {
  const items: Item[] = []
  let fence = ''
  let list = 0
  lines.forEach((text, line) => {
    const [mark = ''] = /^ *(```|~~~)/.exec(text)?.slice(1) ?? []
    if (mark && (fence === '' || fence === mark)) fence = fence ? '' : mark
    if (fence || mark) return
    const [, point, number] = /^ {0,3}([-*+] +)?(\d{1,9})[.)]\s/.exec(text) ?? []
    if (number !== undefined) {
      // Nobody means a list within a point that has no words of its own.
      if (point) list += 1
      items.push({ line, number: Number(number), list })
      if (point) list += 1
    } else if (/^ {0,1}\S/.test(text) && !lines[line - 1]?.trim()) {
      // A new paragraph, which doesn't belong to the item before it.
      list += 1
    }
  })
  return items
}
