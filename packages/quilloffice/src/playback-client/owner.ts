import { PlaybackComputationError, PlaybackStateError } from '../contracts/errors.ts'
import { failuresOf, joinFailures } from '../contracts/failures.ts'

/** The sole use of an owner, until it is given back. */
export interface Lease<Raw> {
  run<Result>(body: (raw: Raw) => Result): Result
  release(): void
}

/**
 * Holds one object of the kernel, lets one call at a time use it, and frees it once: when it is told to, or after any
 * failure that leaves the object in doubt.
 */
export class Owner<Raw extends { free(): void }> {
  #raw: Raw | null
  #isBusy = false
  #lease: symbol | null = null

  constructor(raw: Raw) {
    this.#raw = raw
  }

  get closed(): boolean {
    return this.#raw === null
  }

  run<Result>(body: (raw: Raw) => Result): Result {
    return this.#run(null, body)
  }

  acquire(): Lease<Raw> {
    if (this.#isBusy || this.#lease) throw new PlaybackStateError('BUSY')
    if (!this.#raw) throw new PlaybackStateError('CLOSED')
    const lease = Symbol('lease')
    this.#lease = lease
    return {
      run: (body) => this.#run(lease, body),
      release: () => {
        if (this.#lease === lease) this.#lease = null
      },
    }
  }

  /** Frees the object, whatever becomes of the farewell. */
  dispose(body: (raw: Raw) => void): void {
    this.run((raw) => {
      const failures = failuresOf(
        () => body(raw),
        () => this.#release(),
      )
      if (failures.length > 0) throw joinFailures('Dispose failed and release failed', failures)
    })
  }

  close(): void {
    if (this.#isBusy || this.#lease) throw new PlaybackStateError('BUSY')
    this.#release()
  }

  #run<Result>(lease: symbol | null, body: (raw: Raw) => Result): Result {
    if (this.#isBusy || this.#lease !== lease) throw new PlaybackStateError('BUSY')
    if (!this.#raw) throw new PlaybackStateError('CLOSED')
    this.#isBusy = true
    try {
      return body(this.#raw)
    } catch (error) {
      if (isCleanRejection(error)) throw error
      throw joinFailures('Playback failed and release failed', [error, ...failuresOf(() => this.#release())])
    } finally {
      this.#isBusy = false
    }
  }

  #release(): void {
    const raw = this.#raw
    this.#raw = null
    this.#lease = null
    raw?.free()
  }
}

/** The kernel has refused a request, and is as well as before. */
export function isCleanRejection(error: unknown): boolean {
  return error instanceof PlaybackComputationError && !error.invalidatesBackend
}

/** Makes something of a new object of the kernel, which goes when that fails. */
export function initialize<Raw extends { free(): void }, Result>(
  raw: Raw,
  body: (owner: Owner<Raw>) => Result,
): Result {
  const owner = new Owner(raw)
  try {
    return body(owner)
  } catch (error) {
    throw joinFailures('Prepare failed and release failed', [error, ...failuresOf(() => owner.close())])
  }
}
