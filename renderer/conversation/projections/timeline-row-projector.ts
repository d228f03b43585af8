import type { ConversationEntry } from '../domain/entry.ts'
import {
  endNoticeOf,
  isVisibleAlone,
  mergeAssistantResponse,
  projectTimelineRows,
  timelineGroupKey,
  type TimelineRow,
  type TimelineRowOptions,
} from './timeline-rows.ts'

/** Makes rows of entries again and again. While an answer grows, only its own row is made anew. */
export class TimelineRowProjector {
  #entries: readonly ConversationEntry[] = []
  #rows: readonly TimelineRow[] = []
  #isTailEligible = false
  #projectionMode: 'full' | 'tail' = 'full'

  /** Whether the last projection has replaced nothing but the last row. */
  get lastProjectionMode(): 'full' | 'tail' {
    return this.#projectionMode
  }

  project(entries: readonly ConversationEntry[], options: TimelineRowOptions = {}): readonly TimelineRow[] {
    const isPlain = options.stoppingRunId === undefined && !options.recallingEntryIds?.length
    const tail = isPlain && this.#isTailEligible ? this.#projectTail(entries) : undefined
    this.#projectionMode = tail ? 'tail' : 'full'
    this.#rows = tail ? [...this.#rows.slice(0, -1), tail] : projectTimelineRows(entries, options)
    this.#entries = entries
    this.#isTailEligible = isPlain
    return this.#rows
  }

  /** The new last row, provided that everything before it stays as it is. */
  #projectTail(entries: readonly ConversationEntry[]): TimelineRow | undefined {
    const last = entries.length - 1
    const [entry, before, row] = [entries[last], this.#entries[last], this.#rows.at(-1)]
    if (!entry || !before || !row || entries.length !== this.#entries.length) return undefined
    if (entry === before || entry.id !== before.id) return undefined
    if (row !== before && !row.blocks?.includes(before)) return undefined

    // All parts of an answer are new objects whenever one of them grows.
    const key = timelineGroupKey(entry)
    let start = last
    if (key !== undefined) while (start > 0 && timelineGroupKey(entries[start - 1]!) === key) start--
    for (let index = 0; index < start; index++) if (entries[index] !== this.#entries[index]) return undefined
    for (let index = start; index <= last; index++) {
      const [now, then] = [entries[index]!, this.#entries[index]!]
      // What a notice tells concerns other rows, too.
      if (timelineGroupKey(then) !== key || now.systemNotice || then.systemNotice) return undefined
    }
    if (key === undefined) return isVisibleAlone(entry) ? entry : undefined
    const merged = mergeAssistantResponse(key, 1, entries.slice(start))
    // Its place among the rows of the same group stays.
    return merged && !endNoticeOf(merged) ? { ...merged, id: row.id } : undefined
  }
}
