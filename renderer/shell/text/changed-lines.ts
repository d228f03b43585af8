import { joinChanges, listChanges, type ListChange } from './list-changes.ts'
import { cellsOf, isBlank, isWord, splitWords, type TextUnits } from './text-units.ts'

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
  return apart.flatMap(({ from, to, put }) => {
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
function isReworded(line: string, next: string, units: TextUnits): boolean {
  const [cells, others] = [cellsOf(line, units), cellsOf(next, units)]
  if (cells && others) {
    const kept = cells.filter((cell, column) => cell === others[column])
    return cells.length === others.length && (kept.some(isWord) || kept.length >= cells.length - 1)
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
