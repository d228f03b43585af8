/*
 * Sends answers to interactions and cancellations of them, both with a status form from
 * withStatus. The two meet in a shared helper that demands the names of command, interaction and
 * run, then has sendCommand match the receipt against them. An answer passes one more check
 * beforehand, because its input may travel as JSON text beside the command.
 */
import type { CancelInteractionCommand, RespondInteractionCommand } from '@quillstead/agent-protocol/runtime'
import { utf8Length } from '@quillstead/types/utf8'
import type { ProductOperation, ProductRequests } from '../ports.ts'
import { ensureCommand, MAX_INLINE_BYTES, sendCommand, withStatus } from './command-receipts.ts'

export interface InteractionAnswer {
  command: RespondInteractionCommand
  /**
   * The run is named beside the command and must come back in the receipt.
   */
  runId: { value: string }
  /** In place of the command's own response. */
  jsonResponse?: string
}

export interface InteractionCancellation {
  command: CancelInteractionCommand
  runId: { value: string }
}

export type SharedInteractionCommands = ReturnType<typeof createInteractionCommands>

/** Answers what running work asks, or refuses to. */
export function createInteractionCommands(requests: ProductRequests) {
  const control = (
    operation: ProductOperation,
    { command: { metadata, interactionId }, runId }: InteractionAnswer | InteractionCancellation,
    revision: bigint,
    signal?: AbortSignal,
  ) => {
    const isNamed = metadata?.commandId?.value && interactionId?.value && runId?.value
    ensureCommand(isNamed, 'Missing original Interaction command identity')
    return sendCommand(requests, {
      operation,
      metadata,
      revision,
      receipt: 'interactionControl',
      // Both names have to match, since a receipt for another interaction of the same run must not
      // settle this one.
      belongs: (receipt) =>
        receipt.runId?.value === runId.value && receipt.interactionId?.value === interactionId?.value,
      defect: 'Shared Interaction receipt changed identity',
      signal,
    })
  }

  return {
    ...withStatus(
      'respondInteraction',
      async (kind, answer: InteractionAnswer, revision: bigint, signal?: AbortSignal) => {
        ensureInput(answer)
        // Spreading carries jsonResponse along with the command and the run, so a field added to
        // the answer type reaches the operation as well.
        const value = { ...answer, expectedContextRevision: revision }
        return control({ case: kind, value }, answer, revision, signal)
      },
    ),
    ...withStatus(
      'cancelInteraction',
      async (kind, cancellation: InteractionCancellation, revision: bigint, signal?: AbortSignal) => {
        const value = { ...cancellation, expectedContextRevision: revision }
        return control({ case: kind, value }, cancellation, revision, signal)
      },
    ),
  }
}

function ensureInput({ command, jsonResponse }: InteractionAnswer): void {
  // Undefined means that the command speaks for itself. An empty string is a given input and fails
  // below, as does text beside a response already set in the command.
  if (jsonResponse === undefined) return
  const fits = jsonResponse !== '' && utf8Length(jsonResponse) <= MAX_INLINE_BYTES && !command.response
  ensureCommand(fits, 'Shared Interaction input is invalid or exceeds its byte limit')
}
