/*
 * Uploads an encoded command in pieces and ends with the home's status for it. Size and encoding
 * are checked before the first request, so a refused envelope leaves nothing to discard. From then
 * on one random transfer id ties begin, pieces, finish and discard together, while the command id
 * read from the envelope decides whether the final status belongs to it.
 */
import type { HostedCommandStatus } from '@quillstead/agent-protocol/hosted_product_command'
import { requestResult } from '../lanes/home-requests.ts'
import type { ProductOperation, ProductRequests } from '../ports.ts'
import { FAILURE, SharedProjectError } from '../shared-errors.ts'
import { sha256Of, uploadPieces } from '../lanes/upload-pieces.ts'
import { ensureCommand } from './command-receipts.ts'
import { executionCommandId, MAX_EXECUTION_ENVELOPE_BYTES } from './execution-envelope.ts'

/** Hands the home a command for work. However often the same envelope comes, the home takes it at most once. */
export async function submitExecution(
  requests: ProductRequests,
  envelope: Uint8Array,
  signal?: AbortSignal,
): Promise<HostedCommandStatus> {
  const isSized = envelope.length > 0 && envelope.length <= MAX_EXECUTION_ENVELOPE_BYTES
  ensureCommand(isSized, 'Shared command exceeds its byte limit')
  // Working on a copy lets the cleanup zero these bytes without wiping the caller's envelope,
  // which may be sent again.
  const bytes = new Uint8Array(envelope)
  const commandId = executionCommandId(bytes)
  const transferId = { value: crypto.randomUUID() }
  const send = async (operation: ProductOperation) => {
    const { case: answered, value } = await requests.request(operation)
    return answered === 'commandProgress' ? value : undefined
  }
  try {
    const encodedDigest = await sha256Of(bytes)
    const begin = { transferId, byteLength: BigInt(bytes.length), encodedDigest }
    await uploadPieces(
      transferId,
      bytes,
      {
        begin: () => send({ case: 'beginCommand', value: begin }),
        write: (piece) => send({ case: 'writeCommand', value: piece }),
        defect: () => new SharedProjectError(FAILURE.invalid, 'Shared command upload is not contiguous'),
      },
      signal,
    )
    return await requestResult(
      requests,
      { case: 'finishCommand', value: { transferId } },
      'commandStatus',
      (status) => status.commandId?.value === commandId,
      'Shared submission reply changed command identity',
    )
  } finally {
    bytes.fill(0)
    // Runs after success as well as failure. Its own rejection is swallowed, as it would otherwise
    // replace the result or the first error.
    await requests.request({ case: 'discardCommand', value: { transferId } }).catch(() => {})
  }
}
