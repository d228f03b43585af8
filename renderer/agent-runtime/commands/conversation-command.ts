/*
 * Defines the records and interfaces by which screens, the command layer and the owner of a
 * conversation talk to each other. A command is a common head plus the fields of its type, and
 * both the union of commands and the type names are derived from ConversationCommandFields, so
 * that table is the place to add one. Screens call the application port with an optional
 * cancellation; the ports of an owner get a context with a deadline as well. Executing answers
 * with an acknowledgement, loading with a snapshot and events, and subscribing with a handle,
 * while its events go to an observer.
 */
import type { PresentationTemplateRef } from '@quillstead/types/presentation-template-ref'
import type { ContentRef } from '@quillstead/types/product-record'
import type { ProjectTaskTarget } from '@quillstead/types/project-task-target'
import type { AttachmentRef } from '@quillstead/types/projection'
import type { ConversationApplicationError } from '../../conversation/domain/errors.ts'
import type { ConversationDomainEvent } from '../../conversation/domain/events.ts'
import type {
  ActivityId,
  ApprovalId,
  ArtifactId,
  ConversationCommandId,
  ConversationId,
  InteractionRequestId,
  ParticipantId,
  RunId,
} from '../../conversation/domain/identifiers.ts'
import type { ActivityKind, ConversationSnapshot } from '../../conversation/domain/snapshot.ts'
import type { ModelSelection } from '../../model-connections/model-records.ts'
import type { Cancellation } from '../../shell/support/cancellation-token.ts'

/**
 * The upper end of what validation accepts for commands, loads and subscriptions alike. A longer
 * timeout is refused, not shortened.
 */
export const MAX_COMMAND_TIMEOUT_MS = 300_000
export const DEFAULT_COMMAND_TIMEOUT_MS = 30_000
/**
 * A load that asks for 501 is refused and doesn't get 500 instead.
 */
export const MAX_LOAD_LIMIT = 500
export const MAX_REQUESTED_SKILL_REFS = 32
/** How many finished commands are remembered, so that a repeated one isn't carried out again. */
export const COMPLETED_COMMAND_MEMORY = 256
/**
 * Counts nested arrays and objects: a value inside 16 arrays can be written, one inside 17 can't.
 */
export const MAX_CANONICAL_DEPTH = 16

/** Something that the user does to a conversation, as a record that stands for itself. */
export type ConversationCommand = {
  /**
   * Builds one record per type and then takes the union of them, which keeps each type name tied
   * to its own fields. That is why testing command.type narrows the rest.
   */
  [Type in ConversationCommandType]: ConversationCommandHead<Type> & ConversationCommandFields[Type]
}[ConversationCommandType]

export type ConversationCommandType = keyof ConversationCommandFields

/**
 * Meant for a single type. Given a union of types, it would no longer tie a name to its fields as
 * the mapped form above does.
 */
export type ConversationCommandOf<Type extends ConversationCommandType> = ConversationCommandHead<Type> &
  ConversationCommandFields[Type]

export interface ConversationCommandHead<Type extends ConversationCommandType> {
  readonly type: Type
  readonly commandId: ConversationCommandId
  /** The type, a colon and the command's id. */
  readonly idempotencyKey: string
  readonly conversationId: ConversationId
  /**
   * Any finite number from 0 up passes validation.
   */
  readonly issuedAt: number
  /**
   * A span in whole milliseconds, from 1 to MAX_COMMAND_TIMEOUT_MS.
   */
  readonly timeoutMs: number
}

export interface ConversationCommandFields {
  'message.send': TurnFields
  'goal.start': TurnFields
  'run.stop': { readonly runId: RunId; readonly reason: string }
  'activity.cancel': { readonly activityId: ActivityId; readonly reason: string }
  'subagent.interrupt': {
    readonly subagentId: string
    readonly reason: string
    /**
     * May be left out, but if it is given it must not be blank. The same goes for taskId and
     * resourceId in the commands below.
     */
    readonly runtimeScopeKey?: string
  }
  'mission.cancel': { readonly missionId: string; readonly reason: string }
  'approval.resolve': {
    readonly approvalId: ApprovalId
    /** "once", "session" or "deny". */
    readonly decision: string
    /**
     * The literal type leaves no other value, so the record itself says which state its sender
     * saw.
     */
    readonly expectedStatus: 'pending'
  }
  'mission.plan.resolve': {
    readonly missionId: string
    readonly taskId?: string
    readonly decision: string
    readonly expectedStatus: 'waiting_approval'
  }
  'interaction.respond': {
    readonly requestId: InteractionRequestId
    readonly response: InteractionResponse
    readonly expectedStatus: 'pending'
  }
  'interaction.cancel': {
    readonly requestId: InteractionRequestId
    /**
     * Must not be blank, like the reasons of the other commands that stop something.
     */
    readonly reason: string
    readonly expectedStatus: 'pending'
  }
  'run.resume': { readonly runId: RunId; readonly expectedAttempt: number; readonly action: 'retry_dependency' }
  'run.retry': {
    readonly runId: RunId
    /**
     * A whole number from 1. Unlike in run.resume, it may go beyond uint32.
     */
    readonly expectedAttempt: number
    readonly model?: string
    /** Another model than that of the failed answer, when the user has changed to it. */
    readonly modelSelection?: ModelSelection
    readonly reasoningEffort?: string
    readonly approvalPolicy?: string
  }
  'activity.open': { readonly activityId: ActivityId }
  'surface.open': { readonly surface: string; readonly resourceId?: string }
}

/** What a message or a goal says, and with what the agent is to work on it. */
export interface TurnFields {
  readonly participantId: ParticipantId
  readonly activityId?: ActivityId
  readonly activityKind: ActivityKind
  /**
   * Required and not blank, in a message as in a goal.
   */
  readonly executionScopeKey: string
  /**
   * May be blank in a message that has attachments, but not in a goal.
   */
  readonly text: string
  readonly attachments: readonly TurnAttachment[]
  readonly model?: string
  readonly modelSelection?: ModelSelection
  readonly modelDescriptor?: Readonly<Record<string, unknown>>
  readonly reasoningEffort?: string
  /**
   * Accepted with a message only; goal.start refuses it.
   */
  readonly projectTaskTarget?: ProjectTaskTarget
  readonly presentationTemplate?: PresentationTemplateRef
  /**
   * The list may be empty, but none of its entries may be blank.
   */
  readonly enabledToolsets: readonly string[]
  /**
   * At most MAX_REQUESTED_SKILL_REFS entries, each a name with its version.
   */
  readonly requestedSkillRefs: readonly string[]
  readonly approvalPolicy?: string
  /**
   * Leave it out if there is none, since an empty text is refused.
   */
  readonly turnSystemContext?: string
  readonly productContext?: Readonly<Record<string, unknown>>
}

/**
 * Content reference and path are both optional, so a reader has to be ready for an attachment with
 * neither.
 */
export interface TurnAttachment {
  readonly artifactId: ArtifactId
  readonly name: string
  readonly contentRef?: ContentRef
  readonly path?: string
  readonly mediaType?: string
  readonly size?: number
  readonly kind: string
}

/** Makes content of attachments, which the agent can read. Answers one reference for each, in their order. */
export interface AttachmentImporter {
  import(
    conversationId: string,
    attachments: readonly TurnAttachment[],
    idempotencyKey: string,
    cancellation: Cancellation,
  ): Promise<AttachmentRef[]>
}

/**
 * The kind decides which field holds the answer. Saying no is a response with confirmed false,
 * whereas interaction.cancel carries a reason and no answer.
 */
export type InteractionResponse =
  | { readonly kind: 'confirm'; readonly confirmed: boolean }
  | { readonly kind: 'single_select'; readonly value: string }
  | { readonly kind: 'multi_select'; readonly values: readonly string[] }
  | { readonly kind: 'text_input'; readonly text: string }

export interface ConversationCommandAck {
  readonly commandId: ConversationCommandId
  /** "duplicate" when the command was carried out before. */
  readonly status: 'accepted' | 'duplicate'
  readonly owner: string
  /** What the owner has begun, by its own name: of a message the run. */
  readonly ownerCommandId: string
  readonly acceptedAt: number
}

export interface ConversationLoadQuery {
  readonly conversationId: ConversationId
  /**
   * A whole number, with 0 as the lowest.
   */
  readonly afterCursor: number
  /**
   * Only "older" makes pageCursor mandatory.
   */
  readonly direction: 'initial' | 'events' | 'older'
  /** Where older history goes on. */
  readonly pageCursor?: string
  readonly limit: number
  readonly timeoutMs: number
}

/**
 * A load query has all of these fields, which is why validateLoadQuery can pass its own query to
 * the check for subscriptions.
 */
export type ConversationSubscribeQuery = Pick<ConversationLoadQuery, 'conversationId' | 'afterCursor' | 'timeoutMs'>

export interface ConversationLoadResult {
  readonly snapshot: ConversationSnapshot
  readonly events: readonly ConversationDomainEvent[]
  readonly cursor: number
  readonly hasMore: boolean
  readonly olderCursor?: string
}

/**
 * Has no call for an ordinary end, only for events and errors.
 */
export interface ConversationEventObserver {
  next(event: ConversationDomainEvent): void
  error(error: ConversationApplicationError): void
}

export interface ConversationSubscription {
  close(): void
}

/** Until when an owner may work, and who tells it to stop before. */
export interface CommandExecutionContext {
  /**
   * A point in time, whereas the timeoutMs of a command is a span.
   */
  readonly deadlineAt: number
  readonly cancellation: Cancellation
}

/**
 * Clock and timers belong to one object, so that a test can replace both and they still agree.
 */
export interface CommandScheduler {
  now(): number
  schedule(delayMs: number, callback: () => void): { cancel(): void }
}

/** The two sides of whoever owns a conversation. */
export interface ConversationCommandPort {
  execute(command: ConversationCommand, context: CommandExecutionContext): Promise<ConversationCommandAck>
}

export interface ConversationReadPort {
  load(query: ConversationLoadQuery, context: CommandExecutionContext): Promise<ConversationLoadResult>
  subscribe(
    query: ConversationSubscribeQuery,
    observer: ConversationEventObserver,
    context: CommandExecutionContext,
  ): Promise<ConversationSubscription>
}

/** What screens call. */
export interface ConversationApplicationPort {
  /**
   * Callers may hand over a cancellation but no deadline; the time they allow stands in the
   * command's or query's timeoutMs.
   */
  execute(command: ConversationCommand, cancellation?: Cancellation): Promise<ConversationCommandAck>
  load(query: ConversationLoadQuery, cancellation?: Cancellation): Promise<ConversationLoadResult>
  subscribe(
    query: ConversationSubscribeQuery,
    observer: ConversationEventObserver,
    cancellation?: Cancellation,
  ): Promise<ConversationSubscription>
}
