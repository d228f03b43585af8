/*
 * Publishes proposals and finds out what became of them. `publish` uploads the encoded proposal,
 * asks the home to publish that upload, and reads the receipt which the answer has opened;
 * `recoverReceipt` and `resolvePublication` start from publisher and command instead. All three
 * read through `readReceipt`, which checks the bytes before they're decoded, and then compare the
 * receipt with what was asked for. An answer that doesn't fit ends in `exchange.invalid`, which
 * closes the channel for every other transfer on it too.
 */
import { toBinary } from '@bufbuild/protobuf'
import { decodeStrict, sameBytes } from '@quillstead/agent-protocol/codec'
import {
  type WorkspacePublicationProposal,
  WorkspacePublicationProposalSchema,
  type WorkspacePublicationReceipt,
  WorkspacePublicationReceiptSchema,
  WorkspacePublicationSource,
} from '@quillstead/agent-protocol/hosted_workspace_publication'
import { HostedUploadKind } from '@quillstead/agent-protocol/hosted_workspace_transfer'
import { MAX_PUBLICATION_RECEIPT_BYTES } from '@quillstead/types/shared-project-limits'
import { FAILURE, WorkspaceTransferError } from '../shared-errors.ts'
import {
  LONG_DEADLINE_MS,
  type OpenedRead,
  type TransferOptions,
  type WorkspaceExchange,
} from './workspace-exchange.ts'
import type { WorkspaceTransferResult } from './workspace-transfer-channel.ts'
import { sourceOfBytes, upload } from './workspace-upload.ts'

/** What the home has made of a publication. */
export interface ReceiptResult {
  /** The receipt as it came. */
  canonicalBytes: Uint8Array
  receipt: WorkspacePublicationReceipt
}

export type PublicationResolution = { kind: 'receipt'; result: ReceiptResult } | { kind: 'not_accepted' }

export interface PublishOptions extends TransferOptions {
  /**
   * With an identifier of its own, a caller can repeat `publish` after a failure and go on with
   * the same upload.
   */
  uploadId?: string
  receiptReadId?: string
}

/**
 * Counts the first request too, so one call sends `publish` at most four times.
 */
const MAX_ATTEMPTS = 4

/**
 * Throws for a proposal with another home binding or an execution as its source. That is a local
 * mistake, so the channel stays open.
 */
export function publicationDigest({ codec, binding }: WorkspaceExchange, proposal: WorkspacePublicationProposal) {
  const isOwn = sameBytes(proposal.canonicalHomeBinding, binding)
  if (!isOwn || proposal.sourceKind === WorkspacePublicationSource.EXECUTION) {
    throw new WorkspaceTransferError(FAILURE.invalid, 'Publication does not belong to this member workspace')
  }
  return codec.workspacePublicationDigest(toBinary(WorkspacePublicationProposalSchema, proposal))
}

export async function publish(
  exchange: WorkspaceExchange,
  proposal: WorkspacePublicationProposal,
  options: PublishOptions = {},
): Promise<ReceiptResult> {
  // Comes first, so that a proposal that doesn't belong here is refused before anything is
  // uploaded.
  const digest = publicationDigest(exchange, proposal)
  const encoded = toBinary(WorkspacePublicationProposalSchema, proposal)
  const { signal, uploadId: transferId, receiptReadId = crypto.randomUUID() } = options
  const { PUBLICATION } = HostedUploadKind
  // The caller's `progress` isn't handed on, so the upload of the proposal goes unreported.
  const uploadId = await upload(exchange, sourceOfBytes(encoded), PUBLICATION, digest, { signal, transferId })
  const reply = await sendPublication(exchange, uploadId, receiptReadId, options)
  const opened = exchange.checkOpened(reply, receiptReadId, MAX_PUBLICATION_RECEIPT_BYTES)
  // From here on the publication has happened: nobody gives up reading what came of it.
  const result = await readReceipt(exchange, opened)
  // Compares all bytes of the request, not just its identifiers: the same command with other
  // content doesn't pass.
  if (!sameBytes(result.receipt.canonicalRequest, encoded)) {
    exchange.invalid('Publication receipt belongs to another proposal')
  }
  // Reached only once the receipt has been checked. After an earlier failure in publishing, the
  // home may still hold both under the same identifiers for another try.
  exchange.letGo(uploadId)
  exchange.letGo(receiptReadId)
  return result
}

/** Reads what became of an earlier publication. */
export async function recoverReceipt(
  exchange: WorkspaceExchange,
  publisherId: string,
  commandId: string,
  options?: TransferOptions,
): Promise<ReceiptResult> {
  const transferId = crypto.randomUUID()
  const source = { case: 'receipt' as const, value: publicationRef(publisherId, commandId) }
  try {
    const opened = await exchange.open(transferId, source, MAX_PUBLICATION_RECEIPT_BYTES, options)
    const result = await readReceipt(exchange, opened, options)
    // The digest only shows that the bytes arrived as announced. Whose publication they describe
    // has to be compared separately.
    if (!belongsTo(result, publisherId, commandId, exchange.binding)) {
      exchange.invalid('Recovered receipt does not match its original command')
    }
    return result
  } finally {
    exchange.letGo(transferId)
  }
}

/** Tells what became of a publication. One that hasn't arrived by now never will. */
export async function resolvePublication(
  exchange: WorkspaceExchange,
  publisherId: string,
  commandId: string,
  requestDigest: Uint8Array,
  options?: TransferOptions,
): Promise<PublicationResolution> {
  // Refused before anything is sent, so a wrong argument doesn't cost the connection.
  if (requestDigest.length !== 32 || requestDigest.every((byte) => byte === 0)) {
    throw new WorkspaceTransferError(FAILURE.invalid, 'Invalid original publication digest')
  }
  // A copy, because the caller may change or wipe its array while the answer is awaited, and the
  // answer is compared with it.
  const digest = requestDigest.slice()
  const receiptReadId = crypto.randomUUID()
  const publication = publicationRef(publisherId, commandId)
  const value = { publication, requestDigest: { value: digest }, receiptReadId: { value: receiptReadId } }
  const message = 'Publication resolution belongs to another original command'
  try {
    // The home either refuses the publication for good or opens its receipt. `checkOpened` rejects
    // any other kind of answer.
    const reply = await exchange.ask({ case: 'resolvePublication', value }, options)
    if (reply.case === 'publicationNotAccepted') {
      const refused = reply.value
      const isSame =
        refused.publication?.publisherId?.value === publisherId && refused.publication.commandId?.value === commandId
      // A missing digest becomes an empty array, which can't equal the 32 bytes that were asked
      // about.
      if (!isSame || !sameBytes(refused.requestDigest?.value ?? NOTHING, digest)) exchange.invalid(message)
      return { kind: 'not_accepted' }
    }
    const opened = exchange.checkOpened(reply, receiptReadId, MAX_PUBLICATION_RECEIPT_BYTES)
    const result = await readReceipt(exchange, opened, options)
    const isSame = belongsTo(result, publisherId, commandId, exchange.binding)
    // Publisher and command may match while the request was a different one. The digest tells them
    // apart.
    if (!isSame || !sameBytes(result.receipt.requestDigest!.value, digest)) {
      exchange.invalid('Resolved receipt belongs to another original command')
    }
    return { kind: 'receipt', result }
  } finally {
    // Wipes the copy, not the caller's array. It has to wait until here, since the request and
    // both comparisons use it.
    digest.fill(0)
    exchange.letGo(receiptReadId)
  }
}

export function proposalOf({ receipt }: ReceiptResult): WorkspacePublicationProposal {
  return decodeStrict(WorkspacePublicationProposalSchema, receipt.canonicalRequest)
}

const NOTHING = new Uint8Array()

async function sendPublication(
  exchange: WorkspaceExchange,
  uploadId: string,
  receiptReadId: string,
  options: TransferOptions,
): Promise<WorkspaceTransferResult> {
  // Each attempt names the same upload and receipt, so a repeat asks about the same publication
  // and doesn't start another.
  const value = { uploadId: { value: uploadId }, receiptReadId: { value: receiptReadId } }
  for (let attempt = 1; ; attempt++) {
    try {
      return await exchange.ask({ case: 'publish', value }, options, LONG_DEADLINE_MS)
    } catch (error) {
      const isLate = error instanceof WorkspaceTransferError && error.code === FAILURE.tryAgain
      // Only `tryAgain` is repeated, and at once. Any other error, an abort between two attempts
      // included, goes straight to the caller, as does the fourth `tryAgain`.
      if (!isLate || attempt === MAX_ATTEMPTS) throw error
    }
  }
}

async function readReceipt(
  exchange: WorkspaceExchange,
  opened: OpenedRead,
  options?: TransferOptions,
): Promise<ReceiptResult> {
  const canonicalBytes = await exchange.readWhole(opened, MAX_PUBLICATION_RECEIPT_BYTES, options)
  // Takes the digest and length announced when the receipt was opened, so bytes that differ from
  // the announcement fail in the block below.
  const hasher = exchange.codec.createWorkspaceContentHasher(opened.digest, opened.byteLength)
  try {
    hasher.push(canonicalBytes)
    hasher.finish()
    exchange.codec.validateWorkspacePublicationReceipt(canonicalBytes)
  } catch {
    exchange.invalid('Publication receipt failed integrity validation')
  } finally {
    hasher.free()
  }
  return { canonicalBytes, receipt: decodeStrict(WorkspacePublicationReceiptSchema, canonicalBytes) }
}

function belongsTo(result: ReceiptResult, publisherId: string, commandId: string, binding: Uint8Array): boolean {
  // Takes the identity from the proposal inside the receipt, the one that was actually published,
  // and not from the identifiers of the transfer.
  const { principalId, commandId: command, canonicalHomeBinding } = proposalOf(result)
  const isSame = principalId?.value === publisherId && command?.value === commandId
  return isSame && sameBytes(canonicalHomeBinding, binding)
}

function publicationRef(publisherId: string, commandId: string) {
  return { publisherId: { value: publisherId }, commandId: { value: commandId } }
}
