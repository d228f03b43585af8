/*
 * Checks a command to cancel a run or to give it further text, and sends it through one shared
 * path that accepts only a receipt naming the same run. Both members hand their command and the
 * expected context revision to `control`, and text first passes `inlineText`, so a message that
 * doesn't qualify is refused before any request is made.
 */
import { RunControlKind } from '@quillstead/agent-protocol/run_records'
import {
  type CancelRunCommand,
  type EnqueueRunControlCommand,
  EnqueueRunControlCommandSchema,
} from '@quillstead/agent-protocol/runtime'
import { utf8Length } from '@quillstead/types/utf8'
import type { ProductOperation, ProductRequests } from '../ports.ts'
import { ensureCommand, MAX_INLINE_BYTES, ownFields, sendCommand, withStatus } from './command-receipts.ts'

/** Stops running work, and tells it more. */
export function createRunCommands(requests: ProductRequests) {
  const control = (
    operation: ProductOperation,
    { metadata, runId }: CancelRunCommand | EnqueueRunControlCommand,
    revision: bigint,
    signal?: AbortSignal,
  ) => {
    // Both identities must be there before sending: the run's is compared with the receipt below,
    // and without it there would be nothing to match.
    ensureCommand(metadata?.commandId?.value && runId?.value, 'Missing original Run command identity')
    return sendCommand(requests, {
      operation,
      metadata,
      revision,
      receipt: 'runControl',
      belongs: (receipt) => receipt.runId?.value === runId.value,
      defect: 'Shared Run control receipt changed identity',
      signal,
    })
  }

  return {
    ...withStatus('cancelRun', async (kind, command: CancelRunCommand, revision: bigint, signal?: AbortSignal) =>
      control({ case: kind, value: { command, expectedContextRevision: revision } }, command, revision, signal),
    ),
    ...withStatus(
      'enqueueRunControl',
      async (kind, given: EnqueueRunControlCommand, revision: bigint, signal?: AbortSignal) => {
        const command = inlineText(given)
        return control({ case: kind, value: { command, expectedContextRevision: revision } }, command, revision, signal)
      },
    ),
  }
}

/**
 * Throws unless the command is plain text of a known kind, with a message, a participant and no
 * attachments; other content can't go this way.
 */
function inlineText(command: EnqueueRunControlCommand): EnqueueRunControlCommand {
  const { messageId, participantId, kind, attachmentRefs, content } = command
  // The limit counts UTF-8 bytes, not characters: "é" has length 1 but takes 2 bytes.
  const isText = content.case === 'text' && content.value !== '' && utf8Length(content.value) <= MAX_INLINE_BYTES
  const isKnown = kind === RunControlKind.STEERING || kind === RunControlKind.FOLLOW_UP
  const isWhole = messageId?.value && participantId?.value && isKnown && attachmentRefs.length === 0
  ensureCommand(isText && isWhole, 'Shared control requires bounded inline text')
  return ownFields(EnqueueRunControlCommandSchema, command)
}
