import { MAX_LANE_RECORD_BYTES, MAX_RECORDS_AT_ONCE } from '@quillstead/types/shared-project-limits'
import { connectionError } from '../connection-error.ts'
import type { ExecuteHostedAction } from '../session/local-hosted-bridge.ts'
import type { RecordPipe } from '../ports.ts'

/** What lanes need of the page's client. */
export interface LaneClient {
  execute: ExecuteHostedAction
  /** None when nothing has come for a while. */
  receive(laneHandle: string): Promise<Uint8Array[]>
  /** Throws unless the device lets this login into the project at the moment. */
  requireProject(projectHandle: string): void
}

const MAX_QUEUED = 32

/** Carries records between the page and the home of a project, past everybody who could read them on the way. */
export class RelayLane implements RecordPipe {
  readonly #client: LaneClient
  readonly #projectHandle: string
  readonly #laneHandle: string
  readonly #queue: Uint8Array[] = []
  readonly #received: Uint8Array[] = []
  #isClosed = false
  #isWriting = false
  #isReading = false

  constructor(client: LaneClient, projectHandle: string, laneHandle: string) {
    this.#client = client
    this.#projectHandle = projectHandle
    this.#laneHandle = laneHandle
  }

  trySendRecord(record: Uint8Array): boolean {
    this.#requireOpen()
    if (record.length === 0 || record.length > MAX_LANE_RECORD_BYTES) throw connectionError('recordSize')
    if (this.#queue.length >= MAX_QUEUED) return false
    this.#queue.push(record.slice())
    if (!this.#isWriting) void this.#sendQueued()
    return true
  }

  async receiveRecord(): Promise<Uint8Array> {
    this.#requireOpen()
    if (this.#isReading) throw connectionError('laneBusy')
    this.#isReading = true
    try {
      while (this.#received.length === 0) await this.#receive()
      return this.#received.shift()!
    } catch (error) {
      this.close()
      throw error
    } finally {
      this.#isReading = false
    }
  }

  close(): void {
    if (this.#isClosed) return
    this.#isClosed = true
    for (const record of [...this.#queue.splice(0), ...this.#received.splice(0)]) record.fill(0)
    // The device closes it anyway once the client is gone.
    this.#client.execute({ case: 'closeLane', value: this.#laneHandle }).catch(() => {})
  }

  async #receive(): Promise<void> {
    const records = await this.#client.receive(this.#laneHandle)
    try {
      this.#requireOpen()
      if (records.some(({ length }) => length > MAX_LANE_RECORD_BYTES)) throw connectionError('recordSize')
      this.#received.push(...records)
    } catch (error) {
      for (const record of records) record.fill(0)
      throw error
    }
  }

  /** Whoever sends learns of a failure by the next call. */
  async #sendQueued(): Promise<void> {
    this.#isWriting = true
    try {
      for (;;) {
        const [record, ...moreRecords] = this.#queue.slice(0, MAX_RECORDS_AT_ONCE)
        if (!record) return
        this.#requireOpen()
        const value = { laneHandle: this.#laneHandle, record, moreRecords }
        await this.#client.execute({ case: 'sendRecord', value })
        if (this.#isClosed) return
        for (const sent of this.#queue.splice(0, 1 + moreRecords.length)) sent.fill(0)
      }
    } catch {
      this.close()
    } finally {
      this.#isWriting = false
    }
  }

  #requireOpen(): void {
    this.#client.requireProject(this.#projectHandle)
    if (this.#isClosed) throw connectionError('laneClosed')
  }
}
