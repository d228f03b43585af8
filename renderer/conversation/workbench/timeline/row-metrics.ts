/** What a list of rows knows of each before it is drawn. */
export interface MeasurableRow {
  readonly id: string
  /** In pixels. */
  readonly estimatedSize: number
}

/** The rows that meet a part of the list. */
export interface TimelineWindow {
  readonly startIndex: number
  /** Of the first row behind it. */
  readonly endIndex: number
  readonly totalSize: number
  readonly items: readonly TimelineWindowItem[]
}

export interface TimelineWindowItem {
  readonly index: number
  /** From the top of the list. */
  readonly offset: number
  readonly size: number
}

/** A place in the list that outlives changes of the rows around it. */
export interface TimelineScrollAnchor {
  readonly itemId: string
  /** Where the row stood then. */
  readonly index: number
  readonly offsetWithinItem: number
}

/**
 * Knows the place of every row, however many there are: by its measured height, or else by an estimate. Sums lie in a
 * Fenwick tree, so that neither a change nor a question has to walk through the list.
 */
export class TimelineRowMetrics {
  #items: readonly MeasurableRow[] = []
  #indexes = new Map<string, number>()
  #measuredSizes = new Map<string, number>()
  #sizes: number[] = []
  /** The first slot is unused. */
  #tree: number[] = [0]

  get totalSize(): number {
    return this.prefix(this.#items.length)
  }

  /** Takes the rows as they stand now. Measured heights stay with their ids. Answers whether anything has moved. */
  sync(items: readonly MeasurableRow[]): boolean {
    const known = this.#items
    this.#items = items
    if (items.length === known.length && items.every(({ id }, index) => id === known[index]!.id)) {
      let isChanged = false
      for (const [index, item] of items.entries()) {
        if (item !== known[index] && this.#resize(index, this.#sizeOf(item))) isChanged = true
      }
      return isChanged
    }
    this.#indexes = new Map(items.map(({ id }, index) => [id, index]))
    for (const id of this.#measuredSizes.keys()) if (!this.#indexes.has(id)) this.#measuredSizes.delete(id)
    this.#rebuild()
    return true
  }

  /** Answers whether the row is known and had another height. */
  setMeasuredSize(id: string, height: number): boolean {
    const index = this.#indexes.get(id)
    const size = Math.max(1, Math.ceil(height))
    if (index === undefined || this.#measuredSizes.get(id) === size) return false
    this.#measuredSizes.set(id, size)
    this.#resize(index, size)
    return true
  }

  clearMeasurements(): boolean {
    if (this.#measuredSizes.size === 0) return false
    this.#measuredSizes.clear()
    this.#rebuild()
    return true
  }

  indexOf(id: string): number | undefined {
    return this.#indexes.get(id)
  }

  captureAnchor(scrollTop: number, viewportHeight: number): TimelineScrollAnchor | undefined {
    if (this.#items.length === 0) return undefined
    const index = this.indexAtOffset(this.#clampTop(scrollTop, viewportHeight))
    const offsetWithinItem = Math.max(0, scrollTop - this.prefix(index))
    return { itemId: this.#items[index]!.id, index, offsetWithinItem }
  }

  /** Where the list has to be scrolled to for the place to be at the top again, as long as its row exists. */
  resolveAnchor({ itemId, index, offsetWithinItem }: TimelineScrollAnchor): number | undefined {
    const place = this.#items[index]?.id === itemId ? index : this.#indexes.get(itemId)
    if (place === undefined) return undefined
    return this.prefix(place) + Math.min(offsetWithinItem, Math.max(0, this.#sizes[place]! - 1))
  }

  /** The rows in view, and those within `overscan` pixels around it. */
  buildWindow(scrollTop: number, viewportHeight: number, overscan: number): TimelineWindow {
    const { totalSize } = this
    if (this.#items.length === 0) return { startIndex: 0, endIndex: 0, totalSize, items: [] }
    const top = this.#clampTop(scrollTop, viewportHeight)
    const startIndex = this.indexAtOffset(Math.max(0, top - overscan))
    const end = Math.min(totalSize, top + Math.max(0, viewportHeight) + overscan)
    const endIndex = Math.min(this.#items.length, this.indexAtOffset(end) + 1)
    const items: TimelineWindowItem[] = []
    let offset = this.prefix(startIndex)
    for (let index = startIndex; index < endIndex; index++) {
      const size = this.#sizes[index] ?? 1
      items.push({ index, offset, size })
      offset += size
    }
    return { startIndex, endIndex, totalSize, items }
  }

  itemAt(index: number): TimelineWindowItem {
    return { index, offset: this.prefix(index), size: this.#sizes[index] ?? 1 }
  }

  /** Adds to the size of one row in the sums. */
  add(position: number, delta: number): void {
    for (let slot = position + 1; slot < this.#tree.length; slot += slot & -slot) this.#tree[slot]! += delta
  }

  /** The height of that many rows from the top. */
  prefix(count: number): number {
    let sum = 0
    for (let slot = count; slot > 0; slot -= slot & -slot) sum += this.#tree[slot]!
    return sum
  }

  /** The row that contains the offset. A boundary belongs to the row below it. */
  indexAtOffset(offset: number): number {
    let step = 1
    while (step * 2 < this.#tree.length) step *= 2
    let position = 0
    let sum = 0
    for (; step >= 1; step /= 2) {
      const size = this.#tree[position + step]
      if (size === undefined || sum + size > offset) continue
      position += step
      sum += size
    }
    return Math.min(this.#items.length - 1, position)
  }

  #clampTop(scrollTop: number, viewportHeight: number): number {
    return Math.min(Math.max(0, scrollTop), Math.max(0, this.totalSize - Math.max(0, viewportHeight)))
  }

  #sizeOf({ id, estimatedSize }: MeasurableRow): number {
    return this.#measuredSizes.get(id) ?? Math.max(1, estimatedSize)
  }

  #resize(index: number, size: number): boolean {
    const delta = size - this.#sizes[index]!
    if (delta === 0) return false
    this.#sizes[index] = size
    this.add(index, delta)
    return true
  }

  /** In one pass: each slot hands its sum on to the next that contains it. */
  #rebuild(): void {
    this.#sizes = this.#items.map((item) => this.#sizeOf(item))
    this.#tree = [0, ...this.#sizes]
    for (let slot = 1; slot < this.#tree.length; slot++) {
      const next = slot + (slot & -slot)
      if (next < this.#tree.length) this.#tree[next]! += this.#tree[slot]!
    }
  }
}
