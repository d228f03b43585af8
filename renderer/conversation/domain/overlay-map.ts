const MAX_OVERLAY_ENTRIES = 64

/**
 * A map that is copied with each change, at the cost of a few entries: what changes lies over a base that all its
 * versions share. One word more in an answer must not copy a conversation of thousands of items.
 */
export class PersistentOverlayMap<Key, Value> implements ReadonlyMap<Key, Value> {
  readonly base: ReadonlyMap<Key, Value>
  readonly overlay: ReadonlyMap<Key, Value>
  readonly size: number

  private constructor(base: ReadonlyMap<Key, Value>, overlay: ReadonlyMap<Key, Value>, size: number) {
    this.base = base
    this.overlay = overlay
    this.size = size
  }

  /** Answers a map with that entry; the same map when it has it already. */
  static set<Key, Value>(map: ReadonlyMap<Key, Value>, key: Key, value: Value): ReadonlyMap<Key, Value> {
    const isKnown = map.has(key)
    if (isKnown && map.get(key) === value) return map
    const size = map.size + (isKnown ? 0 : 1)
    if (!(map instanceof PersistentOverlayMap)) return new PersistentOverlayMap(map, new Map([[key, value]]), size)
    const { base, overlay } = map as PersistentOverlayMap<Key, Value>
    if (!overlay.has(key) && overlay.size >= MAX_OVERLAY_ENTRIES) {
      return new PersistentOverlayMap(new Map(map), new Map([[key, value]]), size)
    }
    return new PersistentOverlayMap(base, new Map(overlay).set(key, value), size)
  }

  /** Names what has another value than in an earlier version, or is new. Costs little while both share their base. */
  static changedKeys<Key, Value>(map: ReadonlyMap<Key, Value>, earlier: ReadonlyMap<Key, Value>): Key[] {
    if (map === earlier) return []
    const [now, before] = [layersOf(map), layersOf(earlier)]
    const keys = now.base === before.base ? new Set([...now.overlay.keys(), ...before.overlay.keys()]) : map.keys()
    return [...keys].filter((key) => map.has(key) && (map.get(key) !== earlier.get(key) || !earlier.has(key)))
  }

  get(key: Key): Value | undefined {
    return this.overlay.has(key) ? this.overlay.get(key) : this.base.get(key)
  }

  has(key: Key): boolean {
    return this.overlay.has(key) || this.base.has(key)
  }

  /** A key keeps its place when its value is replaced. */
  *entries(): MapIterator<[Key, Value]> {
    for (const [key, value] of this.base) {
      yield [key, this.overlay.has(key) ? (this.overlay.get(key) as Value) : value]
    }
    for (const entry of this.overlay) if (!this.base.has(entry[0])) yield entry
  }

  *keys(): MapIterator<Key> {
    for (const [key] of this.entries()) yield key
  }

  *values(): MapIterator<Value> {
    for (const [, value] of this.entries()) yield value
  }

  forEach(callback: (value: Value, key: Key, map: ReadonlyMap<Key, Value>) => void): void {
    for (const [key, value] of this.entries()) callback(value, key, this)
  }

  [Symbol.iterator](): MapIterator<[Key, Value]> {
    return this.entries()
  }
}

function layersOf<Key, Value>(
  map: ReadonlyMap<Key, Value>,
): Pick<PersistentOverlayMap<Key, Value>, 'base' | 'overlay'> {
  return map instanceof PersistentOverlayMap ? map : { base: map, overlay: new Map() }
}
