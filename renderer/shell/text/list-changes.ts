import { diffArrays } from 'diff'

/** The parts from `from` to before `to` have given way to these. */
export interface ListChange<Part> {
  from: number
  to: number
  put: readonly Part[]
}

/** What has changed between two lists, in order. With more changes than that, which take long to find, it is one. */
export function listChanges<Part>(
  before: readonly Part[],
  after: readonly Part[],
  maxEditLength = MAX_EDITS,
): ListChange<Part>[] {
  const shorter = Math.min(before.length, after.length)
  let from = 0
  while (from < shorter && before[from] === after[from]) from += 1
  let kept = 0
  while (kept < shorter - from && before[before.length - 1 - kept] === after[after.length - 1 - kept]) kept += 1
  const to = before.length - kept
  const put = after.slice(from, after.length - kept)
  if (from === to && put.length === 0) return []
  if (from === to || put.length === 0) return [{ from, to, put }]
  const parts = diffArrays(before.slice(from, to), put, { maxEditLength })
  if (!parts) return [{ from, to, put }]

  const changes: ListChange<Part>[] = []
  let change: { from: number; to: number; put: Part[] } | undefined
  let place = from
  for (const { added, removed, value } of parts) {
    if (!added) place += value.length
    if (!added && !removed) {
      change = undefined
      continue
    }
    if (!change) changes.push((change = { from: place - (added ? 0 : value.length), to: place, put: [] }))
    if (added) change.put.push(...value)
    change.to = place
  }
  return changes
}

const MAX_EDITS = 2000

/** Makes one of changes between which only such parts stand: there are so many of them that they could be any others. */
export function joinChanges<Part>(
  parts: readonly Part[],
  changes: readonly ListChange<Part>[],
  isAnywhere: (part: Part) => boolean,
): ListChange<Part>[] {
  const joined: ListChange<Part>[] = []
  for (const change of changes) {
    const last = joined.at(-1)
    const between = last && parts.slice(last.to, change.from)
    if (between?.every(isAnywhere)) {
      joined.splice(-1, 1, { from: last!.from, to: change.to, put: [...last!.put, ...between, ...change.put] })
    } else {
      joined.push(change)
    }
  }
  return joined
}

/** Two lists of changes to the same list in one. `resolve` says what becomes of parts that both have changed. */
export function mergeChanges<Part>(
  base: readonly Part[],
  own: readonly ListChange<Part>[],
  others: readonly ListChange<Part>[],
  resolve: (base: readonly Part[], own: readonly Part[], others: readonly Part[], from: number) => readonly Part[],
): Part[] {
  const merged: Part[] = []
  let end = 0
  let [nextOwn, nextOther] = [0, 0]
  while (nextOwn < own.length || nextOther < others.length) {
    const [firstOwn, firstOther] = [own[nextOwn], others[nextOther]]
    // What is added in one place comes before what is replaced there.
    const isOwnFirst = !firstOther || (firstOwn && (firstOwn.from - firstOther.from || firstOwn.to - firstOther.to) < 0)
    const { from, to: firstEnd } = (isOwnFirst ? firstOwn : firstOther)!
    let to = firstEnd
    const isMet = (change: ListChange<Part> | undefined) =>
      change !== undefined && (change.from < to || (change.from === from && change.to === to))
    const [ownStart, otherStart] = [nextOwn, nextOther]
    while (isMet(own[nextOwn]) || isMet(others[nextOther])) {
      const change = isMet(own[nextOwn]) ? own[nextOwn++]! : others[nextOther++]!
      to = Math.max(to, change.to)
    }
    const after = (changes: readonly ListChange<Part>[]) => applyChanges(base, changes, from, to)
    const [mine, theirs] = [own.slice(ownStart, nextOwn), others.slice(otherStart, nextOther)]
    merged.push(...base.slice(end, from))
    if (mine.length === 0 || theirs.length === 0) merged.push(...after([...mine, ...theirs]))
    else merged.push(...resolve(base.slice(from, to), after(mine), after(theirs), from))
    end = to
  }
  merged.push(...base.slice(end))
  return merged
}

function applyChanges<Part>(base: readonly Part[], changes: readonly ListChange<Part>[], start: number, end: number) {
  let place = start
  const parts = changes.flatMap(({ from, to, put }) => {
    const kept = base.slice(place, from)
    place = to
    return [...kept, ...put]
  })
  return [...parts, ...base.slice(place, end)]
}
