import { type ConversationEntry, lastingIdOf } from '../../domain/entry.ts'
import { oncePer } from '../../domain/stable-results.ts'
import type { TimelineRow } from '../../projections/timeline-rows.ts'
import type { MeasurableRow } from './row-metrics.ts'

/** A part of a row that is drawn, measured and put away by itself, so that long answers cost no more than short ones. */
export interface TimelineRowUnit {
  readonly id: string
  /** What of the row it shows. */
  readonly blocks: readonly ConversationEntry[]
  readonly blockIndexOffset: number
  /** How many steps of the row come before it. */
  readonly toolStepOffset: number
  readonly segment: 'single' | 'first' | 'middle' | 'last'
  /** The row that it belongs to. */
  readonly response: TimelineRow
  /** In pixels. */
  readonly estimatedHeight: number
}

const MAX_TOOLS_PER_UNIT = 6
const MIN_UNIT_HEIGHT = 104

/** Cuts rows into units again and again. Rows that are the same objects as before give the same units. */
export class TimelineRowUnitProjector {
  #rows: readonly TimelineRow[] = []
  #units: readonly TimelineRowUnit[] = []
  #metricRows: readonly MeasurableRow[] = []
  /** Where the units of the last row begin. */
  #tailStart = 0

  /** The units as the row metrics take them. */
  get metricRows(): readonly MeasurableRow[] {
    return this.#metricRows
  }

  /** `mode` tells whether anything but the last row may have changed. */
  project(rows: readonly TimelineRow[], mode: 'full' | 'tail'): readonly TimelineRowUnit[] {
    const last = rows.at(-1)
    const isTail = mode === 'tail' && last && rows.length === this.#rows.length && last.id === this.#rows.at(-1)!.id
    const kept = isTail ? this.#tailStart : 0
    const units = this.#units.slice(0, kept)
    const metricRows = this.#metricRows.slice(0, kept)
    for (const row of isTail ? [last] : rows) {
      this.#tailStart = units.length
      for (const unit of projectRowUnits(row)) {
        units.push(unit)
        metricRows.push({ id: unit.id, estimatedSize: unit.estimatedHeight })
      }
    }
    this.#rows = rows
    this.#units = units
    this.#metricRows = metricRows
    return units
  }
}

export const projectRowUnits = oncePer((response: TimelineRow): readonly TimelineRowUnit[] => {
  const hasBlocks = response.blocks !== undefined && response.blocks.length > 0
  const parts = splitResponseUnits(hasBlocks ? response.blocks! : [response])
  let blockIndexOffset = 0
  let toolStepOffset = 0
  return parts.map((blocks, index) => {
    const [first] = blocks as [ConversationEntry]
    const infix = first.kind === 'reasoning' ? '::reasoning:' : '::'
    const unit: TimelineRowUnit = {
      id: hasBlocks || first.kind === 'reasoning' ? response.id + infix + lastingIdOf(first) : response.id,
      blocks,
      blockIndexOffset,
      toolStepOffset,
      segment: segmentAt(index, parts.length),
      response,
      estimatedHeight: estimateUnitHeight(blocks),
    }
    blockIndexOffset += blocks.length
    toolStepOffset += blocks.filter(({ kind }) => kind === 'tool').length
    return unit
  })
})

/** Thoughts that follow each other stay together, and steps by the half dozen. */
export function splitResponseUnits(blocks: readonly ConversationEntry[]): ConversationEntry[][] {
  const units: ConversationEntry[][] = []
  for (const block of blocks) {
    const open = units.at(-1)
    if (open && canJoin(open, block)) open.push(block)
    else units.push([block])
  }
  return units
}

function canJoin(unit: readonly ConversationEntry[], { kind, runId, participantId }: ConversationEntry): boolean {
  const [first] = unit as [ConversationEntry]
  if (first.kind !== kind || first.runId !== runId || first.participantId !== participantId) return false
  return kind === 'reasoning' || (kind === 'tool' && unit.length < MAX_TOOLS_PER_UNIT)
}

function segmentAt(index: number, count: number): TimelineRowUnit['segment'] {
  if (count === 1) return 'single'
  if (index === 0) return 'first'
  return index === count - 1 ? 'last' : 'middle'
}

export function estimateUnitHeight(blocks: readonly ConversationEntry[]): number {
  if (blocks.every(({ kind }) => kind === 'reasoning')) return MIN_UNIT_HEIGHT
  return Math.max(
    MIN_UNIT_HEIGHT,
    blocks.reduce((height, block) => height + estimateBlockHeight(block), 0),
  )
}

export function estimateBlockHeight({ kind, text }: ConversationEntry): number {
  switch (kind) {
    case 'reasoning':
      return 42
    case 'tool':
      return 44
    case 'system':
    case 'status':
      return 38
    case 'approval':
    case 'interaction':
      return 152
    case 'message':
    case 'coordination':
      return Math.min(MAX_TEXT_HEIGHT, Math.max(72, 34 + 25 * countLines(text)))
    default:
      return 84
  }
}

const MAX_TEXT_HEIGHT = 2400
const CHARACTERS_PER_LINE = 72
/** More of them don't make the estimate any higher. */
const MAX_COUNTED_LINES = 100

function countLines(text: string): number {
  const filled = Math.ceil(text.length / CHARACTERS_PER_LINE)
  let broken = 1
  for (let at = text.indexOf('\n'); at >= 0 && Math.max(filled, broken) < MAX_COUNTED_LINES; broken++) {
    at = text.indexOf('\n', at + 1)
  }
  return Math.max(filled, broken)
}
