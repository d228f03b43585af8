/*
 * Brings a content to the home without sending again what is already there. The answer to
 * `beginUpload` tells how many bytes the home has; the rest is read and written in groups of
 * pieces, and `finish` has the home confirm the whole. Each answer must name the same upload and
 * length, or the channel is closed. An upload under the caller's identifier survives a failure and
 * can be continued, while one named here is let go.
 */
import { HostedUploadKind } from '@quillstead/agent-protocol/hosted_workspace_transfer'
import type { ContentSource } from '../ports.ts'
import { FAILURE, WorkspaceTransferError } from '../shared-errors.ts'
import {
  groupsOf,
  LONG_DEADLINE_MS,
  type PieceRange,
  type TransferOptions,
  type WorkspaceExchange,
} from './workspace-exchange.ts'
import type { WorkspaceTransferOperation } from './workspace-transfer-channel.ts'

export interface UploadOptions extends TransferOptions {
  /** Whoever keeps it can go on with the upload later. */
  transferId?: string
}

/** Brings a content to the home, which tells how much of it is there already. Gives the upload's identifier. */
export async function upload(
  exchange: WorkspaceExchange,
  source: ContentSource,
  kind: HostedUploadKind,
  digest: Uint8Array,
  options: UploadOptions = {},
): Promise<string> {
  const transferId = options.transferId ?? crypto.randomUUID()
  try {
    await send(exchange, source, kind, digest, transferId, options)
    return transferId
  } catch (error) {
    // Nobody else knows of it.
    if (!options.transferId) exchange.letGo(transferId)
    throw error
  }
}

export function sourceOfBytes(bytes: Uint8Array): ContentSource {
  return {
    byteLength: BigInt(bytes.length),
    // Must be a copy: `send` overwrites the pieces with zeros, and `publish` still compares the
    // original bytes with the receipt.
    read: (offset, length) => Promise.resolve(bytes.slice(Number(offset), Number(offset) + length)),
  }
}

async function send(
  exchange: WorkspaceExchange,
  source: ContentSource,
  kind: HostedUploadKind,
  digest: Uint8Array,
  transferId: string,
  options: UploadOptions,
): Promise<void> {
  const { byteLength } = source
  const id = { value: transferId }
  const ask = async (operation: WorkspaceTransferOperation, timeoutMs?: number) => {
    const message = 'Upload acknowledgement identity changed'
    const progress = await exchange.expect('progress', message, operation, options, timeoutMs)
    const isSame = progress.transferId?.value === transferId && progress.byteLength === byteLength
    return isSame && progress.written <= byteLength ? progress : exchange.invalid(message)
  }

  const begin = { transferId: id, kind, digest: { value: digest }, byteLength }
  const { written, complete } = await ask({ case: 'beginUpload', value: begin }, LONG_DEADLINE_MS)
  options.progress?.(written, byteLength)
  // The home has this content already, so the source isn't read at all.
  if (complete) return
  // Pieces count from `written`, not from multiples of the chunk size: with 100 of 250 bytes
  // there, the first one starts at 100.
  for (const group of groupsOf(written, byteLength)) {
    const pieces = await readGroup(source, group)
    try {
      const answers = await Promise.all(
        group.map(({ offset }, index) =>
          ask({ case: 'write', value: { transferId: id, offset, content: pieces[index]! } }),
        ),
      )
      for (const [index, answer] of answers.entries()) {
        const { offset, length } = group[index]!
        // The writes of a group are under way together, but each answer must cover its own piece:
        // for 50 bytes at offset 100 it has to say at least 150.
        if (answer.written < offset + BigInt(length)) exchange.invalid('Upload acknowledgement omitted accepted bytes')
        options.progress?.(answer.written, byteLength)
      }
    } finally {
      for (const piece of pieces) piece.fill(0)
    }
  }
  // Having written every byte isn't enough. Only a `complete` answer to this request counts as
  // success.
  const finished = await ask({ case: 'finish', value: { transferId: id } }, LONG_DEADLINE_MS)
  if (!finished.complete) exchange.invalid('Upload was not durably completed')
}

async function readGroup(source: ContentSource, group: readonly PieceRange[]): Promise<Uint8Array[]> {
  const pieces = await Promise.all(group.map(({ offset, length }) => source.read(offset, length)))
  // A piece of another length means that the source has changed since its length was taken. The
  // fault is local, so this throws without closing the channel.
  if (pieces.every((piece, index) => piece.length === group[index]!.length)) return pieces
  for (const piece of pieces) piece.fill(0)
  throw new WorkspaceTransferError(FAILURE.invalid, 'Local candidate changed during upload')
}
