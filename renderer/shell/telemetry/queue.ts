import { utf8Length } from '@quillstead/types/utf8'
import { readStoredRecord } from '../state/stored-record.ts'
import type { TelemetryEvent } from './telemetry-event.ts'

const STORAGE_KEY = 'quillstead.telemetry.queue.v1'
const SCHEMA = 'quillstead.telemetry.queue.v2'
const MAX_EVENTS = 500
const MAX_BYTES = 512 * 1024
const OLDEST_MS = 7 * 24 * 60 * 60 * 1000
const BATCH_EVENTS = 50
const BATCH_BYTES = 256 * 1024

interface QueuedEvent {
  event: TelemetryEvent
  json: string
  bytes: number
}

export interface EventBatch {
  events: TelemetryEvent[]
  /** Of the events as a JSON list. */
  bytes: number
}

/** The events that wait to be sent, oldest first. They survive the end of the page. */
export class TelemetryQueue {
  #loaded: QueuedEvent[] | undefined

  get isEmpty(): boolean {
    return this.#events.length === 0
  }

  add(event: TelemetryEvent): void {
    this.#events.push(toQueued(event))
    this.#prune()
    this.store()
  }

  /** What is sent next. The first event always goes, whatever its size. */
  nextBatch(): EventBatch {
    let bytes = 1
    const next = this.#events.slice(0, BATCH_EVENTS).filter((queued, index) => {
      bytes += queued.bytes + 1
      return index === 0 || bytes <= BATCH_BYTES
    })
    return { events: next.map(({ event }) => event), bytes: listBytes(next) }
  }

  /** Events may have come and gone since the batch was taken. */
  remove({ events }: EventBatch): void {
    const sent = new Set(events.map((event) => event.event_id))
    this.#loaded = this.#events.filter(({ event }) => !sent.has(event.event_id))
    this.store()
  }

  clear(): void {
    this.#loaded = []
    try {
      localStorage.removeItem(STORAGE_KEY)
    } catch {
      // Then nothing was stored either.
    }
  }

  store(): void {
    const head = JSON.stringify({ schema: SCHEMA, persisted_at: new Date().toISOString() }).slice(0, -1)
    try {
      localStorage.setItem(STORAGE_KEY, `${head},"events":[${this.#events.map(({ json }) => json).join()}]}`)
    } catch {
      // The events go on waiting in memory.
    }
  }

  get #events(): QueuedEvent[] {
    if (!this.#loaded) {
      this.#loaded = readStoredEvents().map(toQueued)
      this.#prune()
    }
    return this.#loaded
  }

  #prune(): void {
    const oldest = Date.now() - OLDEST_MS
    const events = this.#events.filter(({ event }) => Date.parse(event.occurred_at) >= oldest).slice(-MAX_EVENTS)
    let bytes = listBytes(events)
    while (bytes > MAX_BYTES) bytes -= (events.shift()?.bytes ?? 0) + 1
    this.#loaded = events
  }
}

function toQueued(event: TelemetryEvent): QueuedEvent {
  const json = JSON.stringify(event)
  return { event, json, bytes: utf8Length(json) }
}

function listBytes(events: readonly QueuedEvent[]): number {
  return events.reduce((total, { bytes }) => total + bytes + 1, 1)
}

/** Earlier releases stored the plain list. */
function readStoredEvents(): TelemetryEvent[] {
  const stored = readStoredRecord(localStorage, STORAGE_KEY)
  const events = stored?.schema === SCHEMA ? stored.events : stored
  return Array.isArray(events) ? events.filter(isEvent) : []
}

function isEvent(value: unknown): value is TelemetryEvent {
  const { event_id, event_name, occurred_at } = Object(value) as Partial<Record<keyof TelemetryEvent, unknown>>
  return [event_id, event_name, occurred_at].every((member) => typeof member === 'string')
}
