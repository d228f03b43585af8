/*
 * Turns what a member wants done into encoded commands, and hands such bytes to the connection.
 * Each builder goes through `command`, which draws the command id, makes a guard from the
 * conversation as it was seen, and lets the builder encode its message around both.
 * `dispatchCommand` needs only the kind, the id, the bytes and a revision, so a command can be
 * sent again without the objects it was made from. The kind decides with which schema the bytes
 * are read, so builder and dispatch must agree on it.
 */
import { create, fromBinary, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { CancelReason, ConversationTitleOrigin } from '@quillstead/agent-protocol/conversation_records'
import {
  HostedCommandAdmissionState,
  SharedExecutionEnvelopeSchema,
} from '@quillstead/agent-protocol/hosted_product_command'
import {
  CancelHostedInteractionSchema,
  RespondHostedInteractionSchema,
} from '@quillstead/agent-protocol/hosted_product_control'
import {
  ActiveRunArchivePolicy,
  ArchiveConversationCommandSchema,
  CancelRunCommandSchema,
  type CommandMetadataSchema,
  CreateConversationCommandSchema,
  SetConversationTitleCommandSchema,
} from '@quillstead/agent-protocol/runtime'
import type { InteractionResponse } from '@quillstead/agent-protocol/tool_records'
import type { ProductProjection, ProjectedInteraction } from '@quillstead/types/projection'
import type { ConversationCommandRecord } from '../drafts/shared-command-records.ts'
import type { SharedProjectConnection } from '../hosted/session/shared-project-connection.ts'

/** What a member wants done in a conversation, as the home gets it, any number of times. */
export interface SharedCommand {
  readonly kind: ConversationCommandRecord['kind']
  readonly commandId: string
  readonly conversationId: string
  /**
   * The encoded message already contains the command id and the guard. Sending the same bytes
   * again therefore repeats the same command, whereas calling a builder again makes a new one.
   */
  readonly bytes: Uint8Array<ArrayBuffer>
}

export type CommandConnection = Pick<
  SharedProjectConnection,
  'commands' | 'createConversation' | 'cancelRun' | 'respondInteraction' | 'cancelInteraction'
>

/** The conversation as the member has it before their eyes. */
export type SeenConversation = Pick<ProductProjection, 'conversation_id' | 'home_epoch' | 'through_conversation_seq'>

export interface RetrySource {
  runId: string
  messageId: string
  attempt: number
}

/**
 * The id of the conversation is drawn here, so the caller knows it before the home has answered.
 * With no epoch or sequence seen yet, the guard names the conversation alone.
 */
export function createConversation(): SharedCommand {
  const conversationId = crypto.randomUUID()
  return command('create_conversation', { conversation_id: conversationId }, (metadata) =>
    toBinary(
      CreateConversationCommandSchema,
      create(CreateConversationCommandSchema, { metadata, conversationId: { value: conversationId } }),
    ),
  )
}

/**
 * The message id is drawn once and encoded with the text, so sending the command again doesn't
 * make a second message of it.
 */
export function sendMessage(seen: SeenConversation, text: string): SharedCommand {
  return command('start_execution', seen, (metadata) => {
    const submission = {
      metadata,
      messageId: { value: crypto.randomUUID() },
      content: { case: 'text' as const, value: text },
    }
    return envelope({ startRun: { submission } })
  })
}

/**
 * Shares its kind with `sendMessage` but fills another action of the envelope, and so carries no
 * text of its own. The attempt is the one the member saw, which lets the home notice that another
 * has been made since.
 */
export function retryRun(seen: SeenConversation, { runId, messageId, attempt }: RetrySource): SharedCommand {
  return command('start_execution', seen, (metadata) => {
    const source = {
      sourceRunId: { value: runId },
      sourceMessageId: { value: messageId },
      expectedAttemptNumber: attempt,
    }
    return envelope({ action: { case: 'retryRun', value: { command: { ...source, metadata } } } })
  })
}

export function stopRun(seen: SeenConversation, runId: string): SharedCommand {
  const stop = { runId: { value: runId }, reason: CancelReason.USER_REQUESTED }
  return command('cancel_run', seen, (metadata) =>
    toBinary(CancelRunCommandSchema, create(CancelRunCommandSchema, { ...stop, metadata })),
  )
}

/** The answer is a decision, or a document in JSON. */
export function answerQuestion(
  seen: SeenConversation,
  { run_id, interaction_id }: ProjectedInteraction,
  answer: InteractionResponse['response'] | string,
): SharedCommand {
  return command('respond_interaction', seen, (metadata) => {
    const isDocument = typeof answer === 'string'
    const response = {
      metadata,
      interactionId: { value: interaction_id },
      ...(!isDocument && { response: { response: answer } }),
    }
    // A document goes beside the command as `jsonResponse`, a decision inside it as `response`.
    // Spreading `false` adds nothing, so just one of the two is set.
    const value = { command: response, runId: { value: run_id }, ...(isDocument && { jsonResponse: answer }) }
    return toBinary(RespondHostedInteractionSchema, create(RespondHostedInteractionSchema, value))
  })
}

/**
 * Cancels the question itself with a command of its own kind. To answer a confirmation with no is
 * a different thing, and goes through `answerQuestion`.
 */
export function declineQuestion(
  seen: SeenConversation,
  { run_id, interaction_id }: ProjectedInteraction,
): SharedCommand {
  return command('cancel_interaction', seen, (metadata) => {
    const refusal = { metadata, interactionId: { value: interaction_id }, reason: CancelReason.USER_REQUESTED }
    const value = { command: refusal, runId: { value: run_id } }
    return toBinary(CancelHostedInteractionSchema, create(CancelHostedInteractionSchema, value))
  })
}

export function renameConversation(seen: SeenConversation, title: string): SharedCommand {
  return command('set_conversation_title', seen, (metadata) => {
    const naming = { metadata, title, origin: ConversationTitleOrigin.USER }
    return toBinary(SetConversationTitleCommandSchema, create(SetConversationTitleCommandSchema, naming))
  })
}

export function archiveConversation(seen: SeenConversation): SharedCommand {
  return command('archive_conversation', seen, (metadata) => {
    const archiving = { metadata, activeRunPolicy: ActiveRunArchivePolicy.REJECT }
    return toBinary(ArchiveConversationCommandSchema, create(ArchiveConversationCommandSchema, archiving))
  })
}

/** Resolves with the home's receipt. False when it will never do it. */
export async function dispatchCommand(
  connection: CommandConnection,
  { kind, commandId, bytes }: Pick<SharedCommand, 'kind' | 'commandId' | 'bytes'>,
  revision: bigint,
): Promise<boolean> {
  const { commands } = connection
  switch (kind) {
    case 'create_conversation':
      await connection.createConversation(fromBinary(CreateConversationCommandSchema, bytes))
      return true
    case 'start_execution': {
      // The envelope goes out as it is, without decoding. Submitting doesn't settle the matter
      // yet, so the decision is awaited under the command id, which must be the one inside the
      // bytes.
      await commands.submitExecution(bytes)
      const { state } = await commands.waitForAdmission(commandId)
      if (state === HostedCommandAdmissionState.ACCEPTED) return true
      if (state === HostedCommandAdmissionState.NOT_ACCEPTED) return false
      // Neither accepted nor refused is thrown instead of returned as false, because false means
      // that the command will never be carried out.
      throw new Error('The home has not decided yet')
    }
    case 'cancel_run':
      await connection.cancelRun(fromBinary(CancelRunCommandSchema, bytes))
      return true
    case 'respond_interaction': {
      const { command: response, runId, jsonResponse } = fromBinary(RespondHostedInteractionSchema, bytes)
      // `answerQuestion` sets both the command and the run id, so the assertions hold for bytes
      // encoded there.
      await connection.respondInteraction({ command: response!, runId: runId!, jsonResponse })
      return true
    }
    case 'cancel_interaction': {
      const { command: refusal, runId } = fromBinary(CancelHostedInteractionSchema, bytes)
      await connection.cancelInteraction({ command: refusal!, runId: runId! })
      return true
    }
    case 'set_conversation_title':
      // Besides archiving, this is the only kind that uses `revision`; the others rely on what
      // their bytes contain.
      await commands.setConversationTitle(fromBinary(SetConversationTitleCommandSchema, bytes), revision)
      return true
    case 'archive_conversation':
      await commands.archiveConversation(fromBinary(ArchiveConversationCommandSchema, bytes), revision)
      return true
    default:
      throw new Error(`Nobody here sends ${kind}`)
  }
}

/** The message that a command would send. */
export function messageOf({ kind, bytes }: Pick<SharedCommand, 'kind' | 'bytes'>): string | undefined {
  // Other kinds are encoded with other schemas, so their bytes must not be read as an envelope. A
  // retry is an envelope, but has no `startRun`, and ends as undefined below.
  if (kind !== 'start_execution') return undefined
  const content = fromBinary(SharedExecutionEnvelopeSchema, bytes).startRun?.submission?.content
  return content?.case === 'text' ? content.value : undefined
}

type Metadata = MessageInitShape<typeof CommandMetadataSchema>

/**
 * Only the conversation id is required of `seen`, for the sake of a conversation that is just
 * being created.
 */
function command(
  kind: SharedCommand['kind'],
  seen: Partial<SeenConversation> & { conversation_id: string },
  encode: (metadata: Metadata) => Uint8Array,
): SharedCommand {
  const commandId = crypto.randomUUID()
  const { conversation_id: conversationId, home_epoch, through_conversation_seq: seq } = seen
  // The guard ties the command to the state the member was looking at. With epoch `1` and sequence
  // `7` it expects `1n` and `7n`; a value that is missing is left out, and then nothing is
  // expected of it. `BigInt` throws on text that isn't a whole number.
  const conversationGuard = {
    conversationId: { value: conversationId },
    ...(home_epoch && { expectedHomeEpoch: BigInt(home_epoch) }),
    ...(seq && { expectedConversationSeq: BigInt(seq) }),
  }
  const bytes = encode({ commandId: { value: commandId }, conversationGuard })
  // Copied into a buffer of its own, which gives the bytes the `ArrayBuffer` type that
  // `SharedCommand` asks for.
  return { kind, commandId, conversationId, bytes: Uint8Array.from(bytes) }
}

function envelope(value: MessageInitShape<typeof SharedExecutionEnvelopeSchema>): Uint8Array {
  return toBinary(SharedExecutionEnvelopeSchema, create(SharedExecutionEnvelopeSchema, value))
}
