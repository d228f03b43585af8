/*
 * Turns the agent's questions into parts of its message, and later writes into them the answer or
 * how else they ended. A live event goes through `request`, which checks it and calls `install`; a
 * stored question enters at `install` directly. There the prompt is read and decoded, and the
 * question is put both into the message and into a map by its id, where `close` finds it. A
 * question must therefore be installed before it can be closed, and `reset` makes all of them
 * unknown again.
 */
import { membersOrNone } from '@quillstead/types/json-object'
import type { ProductLedgerRecord } from '@quillstead/types/ledger-records'
import type { ContentRef } from '@quillstead/types/product-record'
import { LOST_DOCUMENT, LOST_TEXT } from './content-reader.ts'
import { decodeApprovalDescriptor } from './approval-descriptor.ts'
import { keyOf } from './event-data.ts'
import {
  applyStructuredInteractionAnswer,
  decodeInteractionKind,
  decodeInteractionPrompt,
  decodeStructuredInteractionResponse,
  type InteractionPrompt,
} from './interaction-documents.ts'
import type { ChatInteraction } from './ledger-message.ts'
import { ledgerText } from './ledger-texts.ts'
import type { EventData, InteractionProjection, LedgerProjectionHost } from './projection-types.ts'
import { addStreamItem, messageAt, orderBehind } from './stream-items.ts'
import { contentRefOf, enumWordOf, identifierOf, timestampOf } from './wire-readers.ts'

export interface InteractionRequest {
  interactionId: string
  runId: string
  /** The word or its name in the protocol. */
  kind: string
  promptRef: ContentRef
  responseSchema?: string
  requestedAt: string
  expiresAt?: string
  /** Its place in the ledger. Stored projections don't tell. */
  order?: number
}

type Host = Pick<LedgerProjectionHost, 'messages' | 'ensureAssistantMessage' | 'runMessageIndex' | 'contentReader'>

/** Shows in answers what the agent asks, and what became of it. */
export class InteractionProjector implements InteractionProjection {
  readonly #host: Host
  /**
   * Holds the same object as the message's part, so what `close` changes shows in the message
   * without a search for the part.
   */
  readonly #interactions = new Map<string, { runId: string; interaction: ChatInteraction }>()

  constructor(host: Host) {
    this.#host = host
  }

  async request(record: ProductLedgerRecord, data: EventData, signal: AbortSignal): Promise<number | undefined> {
    const interactionId = identifierOf(data.interaction_id)
    // Without a question id or a run there is no message to ask in, so the event is passed over. A
    // missing prompt reference below is an error instead.
    if (!interactionId || !record.run_id) return undefined
    const promptRef = contentRefOf(data.prompt_ref)
    if (!promptRef) throw new Error('Agent Runtime Interaction is missing its immutable prompt reference')
    return this.install(
      {
        interactionId,
        runId: record.run_id,
        kind: enumWordOf(data.kind),
        promptRef,
        responseSchema: keyOf(data.response_schema, 'schema_key'),
        requestedAt: record.occurred_at,
        expiresAt: timestampOf(data.expires_at),
        order: Number(record.conversation_seq),
      },
      signal,
    )
  }

  /** Of a stored projection, once everything else of it stands in the messages: the question finds its place by time. */
  async install(request: InteractionRequest, signal: AbortSignal): Promise<number> {
    const kind = decodeInteractionKind(request.kind)
    // The only wait in this method. Everything after it runs without a break, so the message's
    // index can't go stale between finding the message and adding the part.
    const written = await this.#host.contentReader.readTextContent(request.promptRef, signal)
    const prompt = written === LOST_TEXT ? LOST_QUESTION : written
    const interaction: ChatInteraction = {
      interaction_id: request.interactionId,
      ...(kind === 'approval' ? approvalFields(prompt) : promptFields(decodeInteractionPrompt(prompt), kind)),
      timeout: 0,
      remaining_time: 0,
      allow_skip: false,
      status: 'pending',
      selectedOptions: [],
      context: {
        prompt_ref: request.promptRef,
        response_schema: request.responseSchema,
        expires_at: request.expiresAt,
        runtime_owner: 'rust_agent_v1',
      },
    }
    const messageIndex = this.#host.ensureAssistantMessage(undefined, request.runId, request.requestedAt)
    const message = messageAt(this.#host.messages, messageIndex)
    // A live event brings its own place. A stored question gets one by its time: among parts of
    // orders 5, 9 and 12 at matching times, one asked at time 10 comes between 9 and 12.
    const order = request.order ?? orderBehind(message, request.requestedAt)
    addStreamItem(message, { type: 'interaction', timestamp: request.requestedAt, order, interaction })
    this.#interactions.set(request.interactionId, { runId: request.runId, interaction })
    return messageIndex
  }

  async close(
    data: EventData,
    status: 'submitted' | 'timeout' | 'cancelled',
    signal: AbortSignal,
  ): Promise<number | undefined> {
    const known = this.#interactions.get(identifierOf(data.interaction_id) ?? '')
    // The map can still know a question whose message is gone, so both are checked before an
    // answer is read.
    if (!known || this.#host.runMessageIndex(known.runId) === undefined) return undefined
    // The answer comes before the status: if reading or decoding it throws, the question isn't
    // marked as submitted.
    if (status === 'submitted') await this.#takeAnswer(known.interaction, membersOrNone(data.response), signal)
    known.interaction.status = status
    // Older messages may have come in front meanwhile.
    return this.#host.runMessageIndex(known.runId)
  }

  reset(): void {
    this.#interactions.clear()
  }

  async #takeAnswer(interaction: ChatInteraction, response: EventData, signal: AbortSignal): Promise<void> {
    // The type that was fixed when the question was installed picks the way to read, not the shape
    // of the response. An approval answered with content thus fails in `decidedOption`.
    switch (interaction.interaction_type) {
      case 'approval':
      case 'confirm':
        interaction.selectedOptions = [decidedOption(response.approval)]
        return
      // What the user has signed in with is nobody's business here.
      case 'authorize':
        return
      default: {
        const reference = contentRefOf(response.content)
        if (!reference) {
          throw new Error('Agent Runtime structured Interaction response is missing its Content reference')
        }
        const answer = await this.#host.contentReader.readJsonContent(reference, signal)
        // A lost answer is no error: `close` still marks the question as submitted, with
        // `selectedOptions` left empty.
        if (answer === LOST_DOCUMENT) return
        applyStructuredInteractionAnswer(interaction, decodeStructuredInteractionResponse(interaction, answer))
      }
    }
  }
}

/** It can still be turned down. */
const LOST_QUESTION = JSON.stringify({ kind: 'text_input', title: LOST_TEXT })

type QuestionFields = Pick<
  ChatInteraction,
  | 'interaction_type'
  | 'title'
  | 'description'
  | 'approval_operation'
  | 'approval_session_reusable'
  | 'approval_leave'
  | 'options'
  | 'allow_cancel'
  | 'allow_other'
  | 'min_selections'
  | 'max_selections'
  | 'text_input_config'
>

function approvalFields(prompt: string): QuestionFields {
  const { title, description, operation, purpose, sessionReusable, leave } = decodeApprovalDescriptor(prompt)
  // Spreading a falsy value adds nothing, so absent details leave no member behind. A prompt with
  // the command 'ls' gives the detail 'ls' in the mode 'code'. The purpose is kept inside the
  // operation and appears only together with one.
  return {
    interaction_type: 'approval',
    title,
    ...(description && { description }),
    ...(operation && {
      approval_operation: {
        ...(operation.tool && { tool: operation.tool }),
        detail: operation.detail,
        detail_mode: operation.detailMode,
        ...(purpose && { purpose }),
      },
    }),
    ...(sessionReusable && { approval_session_reusable: true }),
    ...(leave && { approval_leave: leave }),
    options: decisionOptions(),
    allow_cancel: false,
    allow_other: false,
  }
}

function promptFields(prompt: InteractionPrompt, kind: ReturnType<typeof decodeInteractionKind>): QuestionFields {
  const { title, description, placeholder, required, minSelections, maxSelections } = prompt
  // The request's kind decides only whether this is a sign-in; otherwise the prompt's own kind
  // becomes the type. A credential request with a 'text_input' prompt becomes 'authorize' and
  // still gets a `text_input_config`, because that check looks at `prompt.kind`.
  const isSignIn = kind === 'credential' || kind === 'oauth'
  return {
    interaction_type: isSignIn ? 'authorize' : prompt.kind,
    title,
    ...(description && { description }),
    options: prompt.kind === 'confirm' ? decisionOptions() : prompt.options.map(chatOption),
    allow_cancel: true,
    allow_other: prompt.allowOther,
    ...(prompt.kind === 'multi_select' && { min_selections: minSelections, max_selections: maxSelections }),
    ...(prompt.kind === 'text_input' && {
      text_input_config: {
        ...(placeholder && { placeholder }),
        max_length: 20_000,
        min_length: required ? 1 : 0,
        multiline: true,
        rows: 4,
        required,
      },
    }),
  }
}

function chatOption({ value, label, description }: InteractionPrompt['options'][number]) {
  return { id: value, value, label, ...(description && { description }) }
}

/**
 * The ids must match what `decidedOption` returns, or an answer would point at no option. Labels
 * are looked up when the question is made and stay as they are if the page's language changes
 * later.
 */
function decisionOptions(): ChatInteraction['options'] {
  return [
    { id: 'yes', value: 'yes', label: ledgerText('questions.confirm') },
    { id: 'no', value: 'no', label: ledgerText('questions.decline') },
  ]
}

/**
 * Approval for once and for the session both become 'yes', so `selectedOptions` doesn't tell them
 * apart. A missing or unknown decision throws and never counts as a refusal.
 */
function decidedOption(decision: unknown): string {
  switch (enumWordOf(decision)) {
    case 'APPROVAL_DECISION_APPROVE':
    case 'APPROVAL_DECISION_APPROVE_SESSION':
      return 'yes'
    case 'APPROVAL_DECISION_DENY':
      return 'no'
    default:
      throw new Error('Agent Runtime Approval or Confirmation response violates the closed product contract')
  }
}
