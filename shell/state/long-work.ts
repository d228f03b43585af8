/** Work that may take long goes on in slices, so that the shell answers everybody else meanwhile. */
import { setImmediate as nextTurn } from 'node:timers/promises'

/** Await its answer between steps: once the work has gone on for some milliseconds, everything else goes first. */
export type Pause = () => Promise<void> | undefined

export function createPause(sliceMs = 10): Pause {
  let since = performance.now()
  return () => {
    if (performance.now() - since < sliceMs) return undefined
    return nextTurn().then(() => {
      since = performance.now()
    })
  }
}

/** Sorts like `toSorted`: what compares as equal keeps its order. */
export async function sortInSlices<Item>(
  items: readonly Item[],
  compare: (a: Item, b: Item) => number,
): Promise<Item[]> {
  const pause = createPause()
  let runs: Item[][] = []
  for (let start = 0; start < items.length; start += RUN) {
    runs.push(items.slice(start, start + RUN).sort(compare))
    await pause()
  }
  while (runs.length > 1) {
    const merged: Item[][] = []
    for (let index = 0; index < runs.length; index += 2) {
      merged.push(await merge(runs[index] ?? [], runs[index + 1] ?? [], compare, pause))
    }
    runs = merged
  }
  return runs[0] ?? []
}

const RUN = 2048

async function merge<Item>(
  left: Item[],
  right: Item[],
  compare: (a: Item, b: Item) => number,
  pause: Pause,
): Promise<Item[]> {
  const merged: Item[] = []
  let [fromLeft, fromRight] = [0, 0]
  while (fromLeft < left.length && fromRight < right.length) {
    const isLeftNext = compare(left[fromLeft] as Item, right[fromRight] as Item) <= 0
    merged.push((isLeftNext ? left[fromLeft++] : right[fromRight++]) as Item)
    if (merged.length % RUN === 0) await pause()
  }
  return merged.concat(left.slice(fromLeft), right.slice(fromRight))
}
