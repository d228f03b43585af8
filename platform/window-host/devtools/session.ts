import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

/** One attached target of the page engine, or the engine itself. */
export interface DevtoolsSession {
  /** Rejects with a `DevtoolsError`, also when the target goes away before it answers. */
  send<M extends keyof Commands>(method: M, ...params: Commands[M]['paramsType']): Promise<Commands[M]['returnType']>
  on<E extends keyof Events>(event: E, listener: (...detail: Events[E]) => void): () => void
  /** Settles when the target or the engine is gone. */
  readonly closed: Promise<void>
}

export class DevtoolsError extends Error {
  override name = 'DevtoolsError'
  readonly code: number | 'CLOSED'

  constructor(message: string, code: number | 'CLOSED') {
    super(message)
    this.code = code
  }
}
