import { diffArrays } from 'diff'

/** `at` is the place of the old line, or of the one before which the new one comes; `to` that of the new line. */
export type LineChange = { is: 'changed' | 'new'; at: number; to: number } | { is: 'gone'; at: number }

/** Where no line has come or gone. In a long text that is known at once. */
export function linesChangedInPlace(before: readonly string[], after: readonly string[]): LineChange[] {
  return before.flatMap((line, at) => (line === after[at] ? [] : [{ is: 'changed', at, to: at }]))
}

/** A line that reads differently is the one that was most like it. */
export function changedLines(before: readonly string[], after: readonly string[]): LineChange[] {
  const changes: LineChange[] = []
  let [old, next] = [0, 0]
  let start = { old, next }
  const settle = (): void => {
    changes.push(...pairUp(before.slice(start.old, old), after.slice(start.next, next), start))
  }
  for (const { added, removed, count } of diffArrays([...before], [...after])) {
    const isSame = !added && !removed
    if (isSame) settle()
    if (!added) old += count
    if (!removed) next += count
    if (isSame) start = { old, next }
  }
  settle()
  return changes
}

function pairUp(
  before: readonly string[],
  after: readonly string[],
  start: { old: number; next: number },
): LineChange[] {
  const pairs = Math.min(before.length, after.length)
  const [gone, come] = [before.length - pairs, after.length - pairs]
  const first = pairsAtStart(before, after, pairs)
  const changed = (from: number, to: number, moved: { old: number; next: number }): LineChange[] =>
    range(from, to).map((pair) => ({
      is: 'changed',
      at: start.old + pair + moved.old,
      to: start.next + pair + moved.next,
    }))
  return [
    ...changed(0, first, { old: 0, next: 0 }),
    ...range(first, first + gone).map((line): LineChange => ({ is: 'gone', at: start.old + line })),
    ...range(first, first + come).map((line): LineChange => ({
      is: 'new',
      at: start.old + first,
      to: start.next + line,
    })),
    ...changed(first, pairs, { old: gone, next: come }),
  ]
}

/** The lines that are left over stand behind so many pairs, and before the others. */
function pairsAtStart(before: readonly string[], after: readonly string[], pairs: number): number {
  let [first, likeness, best] = [pairs, 0, 0]
  for (let pair = pairs - 1; pair >= 0; pair -= 1) {
    likeness += alike(before.at(pair - pairs)!, after.at(pair - pairs)!) - alike(before[pair]!, after[pair]!)
    if (likeness > best) [first, best] = [pair, likeness]
  }
  return first
}

/** From 0 to 1: how much of them is the same at their beginnings and ends. */
function alike(one: string, other: string): number {
  const shorter = Math.min(one.length, other.length)
  let start = 0
  while (start < shorter && one[start] === other[start]) start += 1
  let end = 0
  while (end < shorter - start && one.at(-1 - end) === other.at(-1 - end)) end += 1
  return (start + end) / Math.max(one.length, other.length, 1)
}

function range(from: number, to: number): number[] {
  return Array.from({ length: to - from }, (_, index) => from + index)
}
