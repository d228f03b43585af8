import { MAX_REQUEST_BYTES } from '@quillstead/types/shared-project-limits'
import type { RecordPipe, RequestOptions } from '../ports.ts'

/** How one kind of requests and replies is written. */
export interface RequestWire<Operation, Reply> {
  encode(requestId: string, operation: Operation): Uint8Array
  /** Throws unless the home would understand the record. */
  check(record: Uint8Array): void
  decode(record: Uint8Array): { id: string; result: Reply }
  /** What a failure stands for. Without an answer, the reply is a result. */
  failure(reply: Reply): Error | undefined
  /** For a request that finds no room. */
  capacity(): Error
  /** Whether whoever gives up waiting ends that request alone, and not the whole channel. */
  readonly detachedReadCancellation: boolean
}

const MAX_PENDING = 32
const MAX_OUTSTANDING_BYTES = 1024 * 1024
const MAX_IN_FLIGHT = 8
const DEFAULT_TIMEOUT_MS = 30_000
const MAX_TIMEOUT_MS = 900_000
const FULL_PIPE_PAUSE_MS = 10

interface PendingRequest<Result> {
  readonly id: string
  readonly record: Uint8Array
  readonly deadline: ReturnType<typeof setTimeout>
  readonly resolve: (result: Result) => void
  readonly reject: (reason: Error) => void
  isSent: boolean
  /** Nobody waits any more, but the home will still answer. */
  isCancelled: boolean
}

/**
 * Makes questions and answers of the records that a pipe carries. Whatever goes wrong with the records themselves closes
 * it for good, and the pipe with it: no later answer could be trusted to belong to its question. A `Reply` may be a
 * failure, a `Result` is none.
 */
export class SharedRequestChannel<Operation, Reply, Result extends Reply> {
  readonly #end = Promise.withResolvers<void>()
  /** Resolves once the channel is closed. */
  readonly stopped = this.#end.promise
  readonly #pipe: RecordPipe
  readonly #wire: RequestWire<Operation, Reply>
  /** All that haven't been answered, by their identifiers. */
  readonly #pending = new Map<string, PendingRequest<Result>>()
  /** Those of them that haven't been sent. */
  #queue: PendingRequest<Result>[] = []
  #outstandingBytes = 0
  #inFlight = 0
  #isWriting = false
  #failure: Error | undefined

  constructor(pipe: RecordPipe, wire: RequestWire<Operation, Reply>) {
    this.#pipe = pipe
    this.#wire = wire
    void this.#readReplies()
  }

  async request(operation: Operation, options: RequestOptions = {}): Promise<Result> {
    const { signal, timeoutMs = DEFAULT_TIMEOUT_MS } = options
    if (this.#failure) throw this.#failure
    if (signal?.aborted) throw cancellation(signal)
    const id = crypto.randomUUID()
    const record = this.#wire.encode(id, operation)
    if (!this.#hasRoom(record)) throw this.#wire.capacity()
    this.#wire.check(record)
    if (!Number.isSafeInteger(timeoutMs) || timeoutMs < 1 || timeoutMs > MAX_TIMEOUT_MS) {
      throw new Error('Invalid shared request deadline')
    }

    const { promise, resolve, reject } = Promise.withResolvers<Result>()
    const deadline = setTimeout(() => this.close(new Error('Shared request timed out')), timeoutMs)
    const request = { id, record, deadline, resolve, reject, isSent: false, isCancelled: false }
    const abort = () => this.#cancel(request, signal!)
    signal?.addEventListener('abort', abort, { once: true })
    this.#pending.set(id, request)
    this.#queue.push(request)
    this.#outstandingBytes += record.length
    void this.#sendRequests()
    return promise.finally(() => signal?.removeEventListener('abort', abort))
  }

  close(reason: Error = new Error('Shared connection closed')): void {
    if (this.#failure) return
    this.#failure = reason
    for (const { deadline, reject } of this.#pending.values()) {
      clearTimeout(deadline)
      reject(reason)
    }
    this.#pending.clear()
    this.#queue = []
    this.#outstandingBytes = 0
    this.#inFlight = 0
    this.#pipe.close()
    this.#end.resolve()
  }

  #hasRoom({ length }: Uint8Array): boolean {
    const fits = length <= MAX_REQUEST_BYTES && this.#outstandingBytes + length <= MAX_OUTSTANDING_BYTES
    return fits && this.#pending.size < MAX_PENDING
  }

  #cancel(request: PendingRequest<Result>, signal: AbortSignal): void {
    if (!this.#pending.has(request.id)) return
    if (!this.#wire.detachedReadCancellation) return this.close(new Error('Shared request cancelled'))
    request.reject(cancellation(signal))
    request.isCancelled = true
    if (request.isSent) return
    this.#queue = this.#queue.filter((queued) => queued !== request)
    this.#forget(request)
  }

  #forget({ id, deadline, record }: PendingRequest<Result>): void {
    clearTimeout(deadline)
    this.#pending.delete(id)
    this.#outstandingBytes -= record.length
  }

  async #sendRequests(): Promise<void> {
    if (this.#isWriting) return
    this.#isWriting = true
    try {
      while (this.#queue.length > 0 && this.#inFlight < MAX_IN_FLIGHT) {
        const request = this.#queue[0]!
        if (this.#pipe.trySendRecord(request.record)) {
          request.isSent = true
          this.#queue.shift()
          this.#inFlight++
        } else {
          await new Promise((resolve) => setTimeout(resolve, FULL_PIPE_PAUSE_MS))
        }
      }
    } catch (error) {
      this.close(error instanceof Error ? error : new Error('Shared write failed'))
    } finally {
      this.#isWriting = false
    }
  }

  async #readReplies(): Promise<void> {
    try {
      for (;;) {
        const record = await this.#pipe.receiveRecord()
        if (this.#failure) return
        this.#take(record)
      }
    } catch (error) {
      this.close(error instanceof Error ? error : new Error('Shared read failed'))
    }
  }

  #take(record: Uint8Array): void {
    if (record.length === 0 || record.length > MAX_REQUEST_BYTES) throw new Error('Invalid shared reply size')
    const { id, result } = this.#wire.decode(record)
    const request = this.#pending.get(id)
    if (!request?.isSent) throw new Error('Shared reply does not belong to a pending request')
    this.#forget(request)
    this.#inFlight--
    if (!request.isCancelled) {
      const failure = this.#wire.failure(result)
      if (failure) request.reject(failure)
      else request.resolve(result as Result)
    }
    void this.#sendRequests()
  }
}

function cancellation({ reason }: AbortSignal): Error {
  return reason ?? new Error('Shared request cancelled')
}
