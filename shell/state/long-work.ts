/** Work that may take long goes on in slices, so that the shell answers everybody else meanwhile. */
import { setImmediate as nextTurn } from 'node:timers/promises'

/** Await its answer between steps: once all such work has gone on for some milliseconds, everybody else goes first. */
export function pause(): Promise<void> | undefined {
  if (sliceStartedAt === undefined) {
    sliceStartedAt = performance.now()
    setImmediate(() => {
      sliceStartedAt = undefined
    })
    return undefined
  }
  return performance.now() - sliceStartedAt < SLICE_MS ? undefined : nextTurn()
}

const SLICE_MS = 5
let sliceStartedAt: number | undefined

/** Sorts like `toSorted`: what compares as equal keeps its order. */
export async function sortInSlices<Item>(
  items: readonly Item[],
  compare: (a: Item, b: Item) => number,
): Promise<Item[]> {
  let runs: Item[][] = []
  for (let start = 0; start < items.length; start += RUN) {
    runs.push(items.slice(start, start + RUN).sort(compare))
    await pause()
  }
  while (runs.length > 1) {
    const merged: Item[][] = []
    for (let index = 0; index < runs.length; index += 2) {
      merged.push(await merge(runs[index] ?? [], runs[index + 1] ?? [], compare))
    }
    runs = merged
  }
  return runs[0] ?? []
}

const RUN = 2048

async function merge<Item>(left: Item[], right: Item[], compare: (a: Item, b: Item) => number): Promise<Item[]> {
  const merged: Item[] = []
  let [fromLeft, fromRight] = [0, 0]
  while (fromLeft < left.length && fromRight < right.length) {
    const isLeftNext = compare(left[fromLeft] as Item, right[fromRight] as Item) <= 0
    merged.push((isLeftNext ? left[fromLeft++] : right[fromRight++]) as Item)
    if (merged.length % RUN === 0) await pause()
  }
  return merged.concat(left.slice(fromLeft), right.slice(fromRight))
}
