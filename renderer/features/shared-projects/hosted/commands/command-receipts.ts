import { type DescMessage, type MessageShape, toBinary } from '@bufbuild/protobuf'
import { decodeStrict } from '@quillstead/agent-protocol/codec'
import type { CommandAck, CommandMetadata } from '@quillstead/agent-protocol/runtime'
import { requestResult, type ResultValue } from '../lanes/home-requests.ts'
import type { ProductOperation, ProductRequests } from '../ports.ts'
import { FAILURE, SharedProjectError } from '../shared-errors.ts'

/** What texts may have that travel inside a command. */
export const MAX_INLINE_BYTES = 32 * 1024

type ReceiptCase = 'runControl' | 'interactionControl' | 'conversationControl'

interface SentCommand<Case extends ReceiptCase> {
  /** One that ends in "Status" asks what became of the command, which may still be under way. */
  operation: ProductOperation
  metadata: CommandMetadata | undefined
  revision: bigint
  receipt: Case
  /** Whether the receipt names what the command was about. */
  belongs: (receipt: ResultValue<Case>) => boolean
  defect: string
  signal?: AbortSignal
}

/** Sends a command and gives back its receipt, which the home repeats for whoever sends the same command again. */
export function sendCommand<Case extends ReceiptCase>(
  requests: ProductRequests,
  { operation, metadata, revision, receipt: expected, belongs, defect, signal }: SentCommand<Case>,
): Promise<ResultValue<Case>> {
  const commandId = metadata?.commandId?.value
  const isStatus = operation.case?.endsWith('Status') ?? false
  const isReceipt = (receipt: ResultValue<Case>) =>
    receipt.commandId?.value === commandId &&
    receipt.contextRevision === revision &&
    isAcknowledged(receipt.ack, commandId, isStatus) &&
    belongs(receipt)
  return requestResult(requests, operation, expected, isReceipt, defect, signal)
}

/** Sends a command about a conversation as a whole. */
export function controlConversation(
  requests: ProductRequests,
  operation: ProductOperation,
  metadata: CommandMetadata | undefined,
  revision: bigint,
  defects: { unnamed: string; changed: string },
  signal?: AbortSignal,
): Promise<ResultValue<'conversationControl'>> {
  const conversationId = metadata?.conversationGuard?.conversationId?.value
  ensureCommand(metadata?.commandId?.value && conversationId && revision >= 1n, defects.unnamed)
  return sendCommand(requests, {
    operation,
    metadata,
    revision,
    receipt: 'conversationControl',
    belongs: (receipt) => receipt.conversationId?.value === conversationId,
    defect: defects.changed,
    signal,
  })
}

/** Both forms of a command: the one that sends it, and the one that asks what became of it. */
export function withStatus<Kind extends string, Args extends unknown[], Receipt>(
  kind: Kind,
  send: (kind: Kind | `${Kind}Status`, ...args: Args) => Promise<Receipt>,
): Record<Kind | `${Kind}Status`, (...args: Args) => Promise<Receipt>> {
  const status = `${kind}Status` as const
  return {
    [kind]: async (...args: Args) => send(kind, ...args),
    [status]: async (...args: Args) => send(status, ...args),
  } as Record<Kind | typeof status, (...args: Args) => Promise<Receipt>>
}

/** Refuses a command before it is sent. */
export function ensureCommand(condition: unknown, defect: string): asserts condition {
  if (!condition) throw new SharedProjectError(FAILURE.invalid, defect)
}

/** The home takes no fields that the protocol doesn't know. */
export function ownFields<Schema extends DescMessage>(
  schema: Schema,
  command: MessageShape<Schema>,
): MessageShape<Schema> {
  return decodeStrict(schema, toBinary(schema, command))
}

function isAcknowledged(ack: CommandAck | undefined, commandId: string | undefined, isStatus: boolean): boolean {
  return ack ? ack.commandId?.value === commandId : isStatus
}
