import { projectAddressKey, type HostedProjectReference } from '../cloud/project-reference.ts'
import { connectionError } from '../connection-error.ts'

export interface PooledConnection {
  close(reason: unknown): void
}

/** A connection, until its holder releases it. Only the first release counts. */
export interface ConnectionLease<Connection> {
  readonly port: Connection
  release(): void
}

/** The signal aborts when nobody wants the connection any more. One that comes nevertheless is closed. */
export type ConnectProject<Connection> = (
  reference: Readonly<HostedProjectReference>,
  signal: AbortSignal,
) => Promise<Connection>

interface Entry<Connection> {
  readonly life: AbortController
  references: number
  readonly opening: Promise<Connection>
  port: Connection | undefined
}

/** Lets all who show a shared project use one connection, which lives until the last of them has released it. */
export class ProjectConnectionPool<Connection extends PooledConnection> {
  readonly #connect: ConnectProject<Connection>
  readonly #capacity: number
  readonly #entries = new Map<string, Entry<Connection>>()
  #failure: { reason: unknown } | undefined

  constructor(connect: ConnectProject<Connection>, capacity = 16) {
    if (!Number.isInteger(capacity) || capacity < 1 || capacity > 64) throw new Error('项目连接数量无效')
    this.#connect = connect
    this.#capacity = capacity
  }

  async acquire(reference: HostedProjectReference, signal?: AbortSignal): Promise<ConnectionLease<Connection>> {
    if (this.#failure) throw this.#failure.reason
    if (signal?.aborted) throw cancellationOf(signal)
    const key = projectAddressKey(reference)
    const entry = this.#entries.get(key) ?? this.#open(key, reference)
    const lease = new AbortController()
    entry.references += 1

    const release = () => {
      if (lease.signal.aborted) return
      lease.abort()
      entry.references -= 1
      if (entry.references === 0 && this.#entries.get(key) === entry) this.#drop(key, connectionError('released'))
    }
    try {
      const port = await firstOf(entry, signal, lease.signal)
      if (lease.signal.aborted || entry.life.signal.aborted) throw this.#closedReason()
      return { port, release }
    } catch (error) {
      release()
      throw error
    }
  }

  /** Whoever holds the connection learns of its end. The next one gets a new one. */
  invalidate(reference: HostedProjectReference, reason: unknown = connectionError('lostForAll')): void {
    this.#drop(projectAddressKey(reference), reason)
  }

  /** For good. */
  close(reason: unknown = connectionError('loginOver')): void {
    if (this.#failure) return
    this.#failure = { reason }
    for (const key of this.#entries.keys()) this.#drop(key, reason)
  }

  #open(key: string, reference: HostedProjectReference): Entry<Connection> {
    if (this.#entries.size >= this.#capacity) throw connectionError('tooMany')
    const entry: Entry<Connection> = {
      life: new AbortController(),
      references: 0,
      // In a later turn, so that whoever gives up at once costs nothing.
      opening: Promise.resolve().then(() => this.#connectEntry(key, entry, Object.freeze({ ...reference }))),
      port: undefined,
    }
    // Everybody who waits for it hears of its failure. There may be nobody left.
    entry.opening.catch(() => {})
    this.#entries.set(key, entry)
    return entry
  }

  async #connectEntry(
    key: string,
    entry: Entry<Connection>,
    reference: Readonly<HostedProjectReference>,
  ): Promise<Connection> {
    const { signal } = entry.life
    try {
      signal.throwIfAborted()
      const port = await this.#connect(reference, signal)
      if (signal.aborted) {
        const reason = this.#closedReason()
        port.close(reason)
        throw reason
      }
      entry.port = port
      return port
    } catch (error) {
      if (this.#entries.get(key) === entry) this.#entries.delete(key)
      throw error
    }
  }

  #drop(key: string, reason: unknown): void {
    const entry = this.#entries.get(key)
    if (!entry) return
    this.#entries.delete(key)
    entry.life.abort(reason)
    entry.port?.close(reason)
  }

  #closedReason(): unknown {
    return this.#failure ? this.#failure.reason : connectionError('closed')
  }
}

/** The connection, unless its caller gives up before, or the entry ends. */
function firstOf<Connection>(
  { opening, life }: Entry<Connection>,
  caller: AbortSignal | undefined,
  done: AbortSignal,
): Promise<Connection> {
  const { promise, resolve, reject } = Promise.withResolvers<Connection>()
  const once = { once: true, signal: done }
  caller?.addEventListener('abort', () => reject(cancellationOf(caller)), once)
  life.signal.addEventListener('abort', () => reject(life.signal.reason), once)
  opening.then(resolve, reject)
  return promise
}

/** What the caller gave as the reason, and not what the browser puts in its place. */
function cancellationOf({ reason }: AbortSignal): unknown {
  const isDefault = reason instanceof DOMException && reason.name === 'AbortError'
  return isDefault ? connectionError('cancelled', { cause: reason }) : reason
}
