import type { SkillImportOperation } from '../service/skill-import-operation.ts'

/** What a request about a skill can run into. */
export class SkillInstallationError extends Error {
  override readonly name = 'SkillInstallationError'
  readonly code: SkillInstallationErrorCode

  constructor(code: SkillInstallationErrorCode, options?: ErrorOptions) {
    super(`Skill installation ${code}`, options)
    this.code = code
  }
}

export type SkillInstallationErrorCode =
  /** An answer contradicts what is known. */
  | 'invalid'
  /** Whoever asked has gone. */
  | 'retired'
  /** Another request is still running. */
  | 'operation_pending'
  /** It can't be done as things stand. */
  | 'not_recoverable'

/** Fails when two observations of the same command can't both be true. An operation that has ended never changes. */
export function assertSameSkillOperation(known: SkillImportOperation | undefined, next: SkillImportOperation): void {
  if (known?.commandId !== next.commandId) return
  const hasSameRequest =
    known.requestDigest === next.requestDigest &&
    known.surface === next.surface &&
    known.disposition === next.disposition &&
    known.acceptedAt === next.acceptedAt
  const hasSameOutcome =
    known.status === 'accepted' || JSON.stringify(outcomeOf(known)) === JSON.stringify(outcomeOf(next))
  if (!hasSameRequest || !hasSameOutcome) throw new SkillInstallationError('invalid')
}

function outcomeOf(operation: SkillImportOperation): unknown[] {
  const { status } = operation
  if (status === 'accepted') return [status]
  if (status === 'conflict') return [status, operation.completedAt]
  const { skillId, skillVersionId, pointerVersion, createdVersion } = operation.receipt
  return [status, operation.completedAt, skillId, skillVersionId, pointerVersion, createdVersion]
}

/** One request at a time. What comes of one counts only until its owner closes. */
export interface SingleRequest {
  isRunning(): boolean
  /** `ask` answers what is to be done with the answer. Rejects only when nothing can be asked now. */
  run(ask: (signal: AbortSignal) => Promise<() => void>, fail: (error: unknown) => void): Promise<void>
  close(): void
}

export function createSingleRequest(): SingleRequest {
  const closing = new AbortController()
  let running = false

  return {
    isRunning: () => running,
    async run(ask, fail) {
      if (closing.signal.aborted) throw new SkillInstallationError('retired')
      if (running) throw new SkillInstallationError('operation_pending')
      running = true
      let conclude: () => void
      try {
        conclude = await ask(closing.signal)
      } catch (error) {
        conclude = () => fail(error)
      }
      running = false
      if (closing.signal.aborted) return
      try {
        conclude()
      } catch (error) {
        fail(error)
      }
    },
    close: () => closing.abort(),
  }
}

/** A state that others follow until it ends. */
export interface FollowedState<State> {
  current(): State
  publish(change: Partial<State>): void
  /** The listener is told how things are at once. */
  subscribe(listener: (state: State) => void): () => void
  close(): void
}

export function createFollowedState<State extends object>(initial: State): FollowedState<State> {
  const listeners = new Set<(state: State) => void>()
  let current = initial
  let isOpen = true
  return {
    current: () => current,
    publish(change) {
      if (!isOpen) return
      current = { ...current, ...change }
      for (const listener of listeners) listener(current)
    },
    subscribe(listener) {
      listener(current)
      if (isOpen) listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    close() {
      isOpen = false
      listeners.clear()
    },
  }
}
