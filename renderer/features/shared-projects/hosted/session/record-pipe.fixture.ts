import type { RecordPipe } from '../ports.ts'

/** The near end of a pipe, for tests that are the home themselves. */
export class ScriptedPipe implements RecordPipe {
  /** What was sent and not refused. */
  readonly sent: Uint8Array[] = []
  isFull = false
  isClosed = false
  readonly #waiting: Uint8Array[] = []
  readonly #answer: ((record: Uint8Array) => Uint8Array) | undefined
  #reader: PromiseWithResolvers<Uint8Array> | undefined

  /** With an answer, each record gets one at once. */
  constructor(answer?: (record: Uint8Array) => Uint8Array) {
    this.#answer = answer
  }

  trySendRecord(record: Uint8Array): boolean {
    if (this.isFull) return false
    this.sent.push(record.slice())
    if (this.#answer) this.deliver(this.#answer(record))
    return true
  }

  async receiveRecord(): Promise<Uint8Array> {
    const record = this.#waiting.shift()
    if (record) return record
    this.#reader = Promise.withResolvers()
    return this.#reader.promise
  }

  deliver(record: Uint8Array): void {
    if (!this.#reader) return void this.#waiting.push(record)
    this.#reader.resolve(record)
    this.#reader = undefined
  }

  fail(reason: Error): void {
    this.#reader?.reject(reason)
  }

  close(): void {
    this.isClosed = true
  }
}
