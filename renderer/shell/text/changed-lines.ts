import { joinChanges, listChanges, type ListChange } from './list-changes.ts'
import { cellsOf, isBlank, isEmptyRow, isWord, splitWords, type TextUnits } from './text-units.ts'

/** What has changed between the lines of two texts. A line that has only been reworded is a change of its own. */
export function changedLines(
  lines: readonly string[],
  after: readonly string[],
  units: TextUnits,
  maxEdits?: number,
): ListChange<string>[] {
  const changes = listChanges(lines, after, maxEdits)
  const isAnywhere = (line: string) => (units === 'words' ? isBlank(line) : !isWord(line))
  const apart = units === 'lines' ? changes : joinChanges(lines, changes, isAnywhere)
  const found = apart.flatMap(({ from, to, put }) => {
    const count = countReworded(lines.slice(from, to), put, units)
    const reworded = put.slice(0, count).map((line, at) => ({ from: from + at, to: from + at + 1, put: [line] }))
    const rest = { from: from + count, to, put: put.slice(count) }
    // Where many lines have changed, those between them come along.
    const isChange = (change: ListChange<string>) =>
      change.from === change.to
        ? change.put.length > 0
        : change.to > change.from + 1 || change.put.length !== 1 || change.put[0] !== lines[change.from]
    return [...reworded, rest].filter(isChange)
  })
  return found.map((change, at) => belowEmptyRows(lines, change, found[at + 1]?.from, units))
}

/** New rows of a table that are empty stand below the others, from which nobody can tell them. */
function belowEmptyRows(
  lines: readonly string[],
  change: ListChange<string>,
  end = lines.length,
  units: TextUnits,
): ListChange<string> {
  const { from, to, put } = change
  const [row = ''] = put
  if (from !== to || !isEmptyRow(row, units) || put.some((other) => other !== row)) return change
  let place = from
  while (place < end && lines[place] === row) place += 1
  return { from: place, to: place, put }
}

/** How many of these lines still stand in their order. */
function countReworded(old: readonly string[], next: readonly string[], units: TextUnits): number {
  const count = Math.min(old.length, next.length)
  const isKept = (line: string, at: number) => isReworded(line, next[at]!, units)
  if (typeof units === 'object') return old.slice(0, count).every(isKept) || haveNewColumn(old, next, units) ? count : 0
  if (old.length !== next.length) return 0
  return units === 'lines' || count === 1 || (old.every(isKept) && !areWordsMoved(old, next)) ? count : 0
}

/** Whether something is left of the line. Of a row only one cell may have changed, whatever it held. */
export function isReworded(line: string, next: string, units: TextUnits): boolean {
  const [cells, others] = [cellsOf(line, units), cellsOf(next, units)]
  if (cells && others) {
    const same = cells.filter((cell, column) => cell === others[column])
    const isGrown = (cell: string, column: number) => isWord(cell) && others[column]?.startsWith(cell)
    const isKept = same.length >= cells.length - 1 || cells.some(isGrown) || isEmptyRow(line, units)
    return cells.length === others.length && isKept
  }
  const words = wordsOf(line)
  return words.size === 0 || !words.isDisjointFrom(wordsOf(next))
}

/** Or lack one, all of them. */
function haveNewColumn(old: readonly string[], next: readonly string[], units: TextUnits): boolean {
  const widthOf = (row: string) => cellsOf(row, units)!.length
  const growths = new Set(old.map((row, at) => widthOf(next[at] ?? '') - widthOf(row)))
  return old.length === next.length && growths.size === 1
}

/** To the next line, or to the one before. */
function areWordsMoved(old: readonly string[], next: readonly string[]): boolean {
  const [before, after] = [old.map(wordsOf), next.map(wordsOf)]
  const added = after.map((words, at) => words.difference(before[at]!))
  return before.some((words, at) => {
    const removed = words.difference(after[at]!)
    return [added[at - 1], added[at + 1]].some((others) => others && !removed.isDisjointFrom(others))
  })
}

function wordsOf(line: string): Set<string> {
  return new Set(isBlank(line) ? [] : splitWords(line).filter(isWord))
}
