import type { ApprovalId, ArtifactId } from '../domain/identifiers.ts'
import type { ConversationApproval, ConversationArtifact, ConversationTimelineItem } from '../domain/snapshot.ts'
import type { LedgerMessage } from './ledger-message.ts'
import { keepSame } from './same-value.ts'

/**
 * A map that remembers what was written into it last. What comes out equal to what an earlier snapshot had becomes the
 * same object again.
 */
export class WriteTrackingMap<Key, Value extends object> extends Map<Key, Value> {
  readonly #earlier: ReadonlyMap<Key, Value> | undefined
  #writes: [Key, Value][] = []

  constructor(earlier?: ReadonlyMap<Key, Value>) {
    super()
    this.#earlier = earlier
  }

  override set(key: Key, value: Value): this {
    const kept = keepSame(this.#earlier?.get(key), value)
    this.#writes.push([key, kept])
    return super.set(key, kept)
  }

  /** Since the last time. Whoever takes them may keep them: later ones go into another list. */
  takeWrites(): readonly [Key, Value][] {
    const writes = this.#writes
    this.#writes = []
    return writes
  }
}

export type ApprovalMap = WriteTrackingMap<ApprovalId, ConversationApproval>
export type ArtifactMap = WriteTrackingMap<ArtifactId, ConversationArtifact>

interface CachedMessage {
  message: LedgerMessage
  approvals: readonly [ApprovalId, ConversationApproval][]
  artifacts: readonly [ArtifactId, ConversationArtifact][]
  items: readonly ConversationTimelineItem[]
}

/**
 * What each message has become in the last snapshot. Messages are changed in place, so whoever changes one says from which
 * message on nothing counts any more.
 */
export class RuntimeMessageProjectionCache {
  readonly #messages: CachedMessage[] = []
  #context: readonly unknown[] = []

  /** What all messages are made with: when any of it is another, none of them counts. */
  useContext(...context: unknown[]): void {
    if (context.some((part, index) => part !== this.#context[index])) this.invalidateFrom(0)
    this.#context = context
  }

  invalidateFrom(index = 0): void {
    this.#messages.length = Math.min(this.#messages.length, Math.max(0, index))
  }

  /** Later messages may build on this one's files: with it they are made anew, too. */
  project(
    index: number,
    message: LedgerMessage,
    approvals: ApprovalMap,
    artifacts: ArtifactMap,
    ordered: ConversationTimelineItem[],
    build: () => void,
  ): void {
    const cached = this.#messages[index]
    if (cached?.message === message) {
      for (const [id, approval] of cached.approvals) approvals.set(id, approval)
      for (const [id, artifact] of cached.artifacts) artifacts.set(id, artifact)
      for (const item of cached.items) ordered.push(item)
      approvals.takeWrites()
      artifacts.takeWrites()
      return
    }
    this.invalidateFrom(index)
    const start = ordered.length
    build()
    this.#messages[index] = {
      message,
      approvals: approvals.takeWrites(),
      artifacts: artifacts.takeWrites(),
      items: ordered.slice(start),
    }
  }
}
