import { toBinary } from '@bufbuild/protobuf'
import { decodeStrict, sameBytes } from '@quillstead/agent-protocol/codec'
import {
  type SharedExecutionEnvelope,
  SharedExecutionEnvelopeSchema,
} from '@quillstead/agent-protocol/hosted_product_command'
import type {
  EditAndResubmitMessageCommand,
  RetryRunCommand,
  SubmitMessageCommand,
} from '@quillstead/agent-protocol/runtime'
import { ensureCommand } from './command-receipts.ts'

export const MAX_EXECUTION_ENVELOPE_BYTES = 256 * 1024

export type ExecutionCommand = SubmitMessageCommand | EditAndResubmitMessageCommand | RetryRunCommand

/** The one command for which an envelope is there. */
export function executionEnvelopeCommand({ startRun, action }: SharedExecutionEnvelope): ExecutionCommand {
  ensureCommand(!startRun || !action.case, 'Multiple execution commands')
  const command = startRun ? startRun.submission : action.value?.command
  ensureCommand(command, 'Missing original execution command')
  return command
}

/** The identifier of the envelope's command. The home keeps these very bytes, so there must be but one way to write them. */
export function executionCommandId(bytes: Uint8Array): string {
  const envelope = decodeStrict(SharedExecutionEnvelopeSchema, bytes)
  const commandId = executionEnvelopeCommand(envelope).metadata?.commandId?.value
  const isCanonical = sameBytes(toBinary(SharedExecutionEnvelopeSchema, envelope), bytes)
  ensureCommand(commandId && isCanonical, 'Shared command must use its original canonical envelope')
  return commandId
}
