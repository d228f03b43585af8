/**
 * While a table is being written, every word may change what its columns need. From its first whole row on they stay as
 * wide as they are, until they are let go.
 */
export function holdColumns(block: Element): void {
  const table = block.querySelector('table')
  const columns = table?.tHead?.rows[0]?.cells
  // The second row begins when the first one is whole.
  if (!table || !columns || table.style.tableLayout || (table.tBodies[0]?.rows.length ?? 0) < 2) return
  const { width } = table.getBoundingClientRect()
  if (width === 0) return
  const shares = [...columns].map((cell) => cell.getBoundingClientRect().width / width)
  // One that is wider than the text scrolls.
  if (width > table.parentElement!.clientWidth + 1) table.style.minWidth = `${width}px`
  table.style.tableLayout = 'fixed'
  shares.forEach((share, index) => (columns[index]!.style.width = `${100 * share}%`))
}

export function letColumnsGo(block: Element): void {
  const table = block.querySelector('table')
  if (!table?.style.tableLayout) return
  table.style.tableLayout = table.style.minWidth = ''
  for (const cell of table.tHead?.rows[0]?.cells ?? []) cell.style.width = ''
}
