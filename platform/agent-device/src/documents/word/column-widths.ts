/** Gives each column of a table as much room as its words need, since not every office program does that itself. */
export function withColumnWidths(html: string): string {
  return html.replace(/<table>.*?<\/table>/gs, (table) => {
    // Whoever writes these lays the table out by hand.
    if (/\s(?:colspan|width|style)=/i.test(table)) return table
    const lengths: number[] = []
    for (const row of table.split('<tr>').slice(1)) {
      for (const [column, cell] of row
        .split(/<t[dh]\b[^>]*>/)
        .slice(1)
        .entries()) {
        lengths[column] = Math.max(lengths[column] ?? SHORTEST, lengthOf(cell))
      }
    }
    const all = lengths.reduce((sum, length) => sum + length, 0)
    const columns = lengths.map((length) => `<col width="${Math.round((length / all) * PAGE_PIXELS)}">`)
    return table.replace('<table>', `<table><colgroup>${columns.join('')}</colgroup>`)
  })
}

/** The width of the text on a page, as pictures and columns are measured. */
export const PAGE_PIXELS = 601

const SHORTEST = 8
const LONGEST = 36

/** Of its longest line. Pictures take what they get, and Chinese letters are twice as wide. */
function lengthOf(cell: string): number {
  if (cell.includes('<img')) return LONGEST
  const lines = cell
    .split(/<br\b/)
    .map((line) => line.replace(/<[^>]*>|^[^<]*>/g, '').replace(/[\u2e80-\uffdc]/g, 'ab'))
  return Math.min(LONGEST, Math.max(...lines.map((line) => line.trim().length)) + 2)
}
