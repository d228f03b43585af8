import { everyMember, withoutAbsent } from '@quillstead/agent-runtime-product-client/product-record'
import { confirmsPendingOutbound } from '../../conversation/projections/pending-outbound.ts'
import type { ConversationEntry, PendingOutbound } from '../../conversation/domain/entry.ts'
import { type ConversationId, RunId } from '../../conversation/domain/identifiers.ts'
import type { ShownExtras } from '../../conversation/domain/message-extras.ts'
import type { TimelineAttachment } from '../../conversation/domain/snapshot.ts'
import type { ConversationCommand, ConversationCommandOf, TurnAttachment } from '../commands/conversation-command.ts'
import type { RecalledDraft } from '../session/turn-recall.ts'
import type { PendingCommandStore } from './pending-command-store.ts'

/** A command that says something in the user's name. */
export type TurnCommand = ConversationCommandOf<'message.send'> | ConversationCommandOf<'goal.start'>

/** A message on its way, with the command by which it can be sent again. */
export interface PendingOutboundEntry extends PendingOutbound {
  readonly commandId: string
  readonly command: TurnCommand
}

/** By any of these a message is known. */
export interface OutboundReference {
  readonly turnId?: string
  readonly runId?: string
  readonly clientMessageId?: string
}

export function isTurnCommand(command: ConversationCommand): command is TurnCommand {
  return command.type === 'message.send' || command.type === 'goal.start'
}

export function createPendingOutboundEntry(command: TurnCommand): PendingOutboundEntry {
  const { commandId, issuedAt, text, attachments, activityKind, projectTaskTarget, presentationTemplate } = command
  const entry = withoutAbsent<ConversationEntry>({
    id: `pending-user:${commandId}`,
    localSubmission: true,
    messageId: commandId,
    turnId: commandId,
    clientMessageId: commandId,
    kind: 'message',
    status: 'pending',
    text,
    participantName: '',
    participantKind: 'user',
    // By it the user sends the message again, until its run has a name of its own.
    runId: RunId(commandId),
    runAttempt: 1,
    approvalChoices: [],
    artifacts: [],
    attachments: attachments.length > 0 ? attachments.map(timelineAttachment) : undefined,
    ...everyMember<ShownExtras>()({
      projectTaskTarget: projectTaskTarget && { ...projectTaskTarget },
      presentationTemplate: presentationTemplate && { ...presentationTemplate },
      requestedSkillRefs: command.requestedSkillRefs.length > 0 ? [...command.requestedSkillRefs] : undefined,
    }),
    activityKind,
    occurredAt: issuedAt,
    updatedAt: issuedAt,
  })
  return { commandId, command, entry }
}

/** What the message says, so that the user can change it. */
export function draftOf({ text, attachments, projectTaskTarget, presentationTemplate, ...command }: TurnCommand) {
  return everyMember<RecalledDraft>()({
    text,
    attachments: attachments.map(({ artifactId, name, mediaType = '', size = 0, contentRef, path }) =>
      withoutAbsent({ id: artifactId, name, mediaType, size, status: 'ready', contentRef, previewUrl: path }),
    ),
    projectTaskTarget,
    presentationTemplate,
    requestedSkillRefs: [...command.requestedSkillRefs],
  })
}

export interface PendingOutboxOptions {
  conversationId: ConversationId
  /** Without it messages are kept for as long as the conversation is open. */
  store?: PendingCommandStore<PendingOutboundEntry>
  onCleanupFailure: (error: unknown) => void
}

/** The messages of one conversation that the agent hasn't confirmed yet, in the order in which they were sent. */
export class PendingOutbox {
  readonly #options: PendingOutboxOptions
  readonly #entries = new Map<string, PendingOutboundEntry>()

  constructor(options: PendingOutboxOptions) {
    this.#options = options
  }

  get size(): number {
    return this.#entries.size
  }

  list(): Iterable<PendingOutboundEntry> {
    return this.#entries.values()
  }

  get(commandId: string): PendingOutboundEntry | undefined {
    return this.#entries.get(commandId)
  }

  put(pending: PendingOutboundEntry): void {
    this.#entries.set(pending.commandId, pending)
  }

  /** Does nothing for a message that has been confirmed meanwhile. */
  update(commandId: string, changes: Pick<ConversationEntry, 'status' | 'updatedAt' | 'runId'>): void {
    const pending = this.#entries.get(commandId)
    if (pending) this.put({ ...pending, entry: { ...pending.entry, ...changes } })
  }

  async save(commandId: string): Promise<void> {
    const pending = this.#entries.get(commandId)
    if (pending) await this.#options.store?.save(commandId, pending)
  }

  /** Brings back what an earlier page has left. Nobody knows any more whether it was sent. */
  async restore(isWanted: () => boolean): Promise<void> {
    const stored = (await this.#options.store?.load()) ?? []
    if (!isWanted()) return
    // The store has an order of its own.
    for (const pending of stored.toSorted((one, other) => one.command.issuedAt - other.command.issuedAt)) {
      const isOfHere = pending.command.conversationId === this.#options.conversationId
      if (!isOfHere || this.#entries.has(pending.commandId)) continue
      this.put({ ...pending, entry: { ...pending.entry, status: 'failed' } })
    }
  }

  dropConfirmed(entries: readonly ConversationEntry[]): void {
    this.#drop((pending) => entries.some((entry) => confirmsPendingOutbound(entry, pending)))
  }

  discard(reference: OutboundReference): void {
    const isNamed = (name: keyof OutboundReference, { entry }: PendingOutboundEntry) =>
      !!reference[name] && reference[name] === entry[name]
    this.#drop(
      (pending) => isNamed('turnId', pending) || isNamed('runId', pending) || isNamed('clientMessageId', pending),
    )
  }

  /** Stored messages stay stored. */
  clear(): void {
    this.#entries.clear()
  }

  #drop(isDone: (pending: PendingOutboundEntry) => boolean): void {
    const { store, onCleanupFailure } = this.#options
    for (const [commandId, pending] of this.#entries) {
      if (!isDone(pending)) continue
      this.#entries.delete(commandId)
      store?.remove(commandId).catch(onCleanupFailure)
    }
  }
}

function timelineAttachment(attachment: TurnAttachment): TimelineAttachment {
  const { name, contentRef, path, mediaType, size, kind } = attachment
  const fields = { name, contentRef, path, mediaType, size, kind: kind === 'image' ? kind : 'file' } as const
  return withoutAbsent<TimelineAttachment>(fields)
}
