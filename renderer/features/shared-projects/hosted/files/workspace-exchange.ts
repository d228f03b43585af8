import type { HostedProjectCodec } from '@quillstead/project-codec/codec'
import { WORKSPACE_CHUNK_BYTES } from '@quillstead/types/shared-project-limits'
import type {
  WorkspaceTransferChannel,
  WorkspaceTransferOperation,
  WorkspaceTransferResult,
} from './workspace-transfer-channel.ts'

export interface TransferOptions {
  /** Looked at between two requests: to give one up would end the connection, which others use too. */
  signal?: AbortSignal
  progress?: (done: bigint, total: bigint) => void
}

/** Something that the home has opened for reading. */
export interface OpenedRead {
  transferId: string
  byteLength: bigint
  digest: Uint8Array
}

export type ReadSource = Extract<WorkspaceTransferOperation, { case: 'openRead' }>['value']['source']
type ResultOf<Case> = Extract<WorkspaceTransferResult, { case: Case }>['value']

/** For requests after which the home reads or writes much before it answers. */
export const LONG_DEADLINE_MS = 900_000
const MAX_TOGETHER = 8

/** What all transfers of files have in common: questions whose answers must fit, and reading piece by piece. */
export class WorkspaceExchange {
  readonly codec: HostedProjectCodec
  readonly binding: Uint8Array
  readonly #channel: WorkspaceTransferChannel

  constructor(codec: HostedProjectCodec, binding: Uint8Array, channel: WorkspaceTransferChannel) {
    this.codec = codec
    this.binding = binding
    this.#channel = channel
  }

  /** A home that answers wrongly can't be trusted with anything else. */
  invalid(message: string): never {
    const error = new Error(message)
    this.#channel.close(error)
    throw error
  }

  async ask(
    operation: WorkspaceTransferOperation,
    { signal }: TransferOptions = {},
    timeoutMs?: number,
  ): Promise<WorkspaceTransferResult> {
    signal?.throwIfAborted()
    return this.#channel.request(operation, { timeoutMs })
  }

  async expect<Case extends WorkspaceTransferResult['case']>(
    kind: Case,
    message: string,
    operation: WorkspaceTransferOperation,
    options?: TransferOptions,
    timeoutMs?: number,
  ): Promise<ResultOf<Case>> {
    const result = await this.ask(operation, options, timeoutMs)
    return result.case === kind ? (result.value as ResultOf<Case>) : this.invalid(message)
  }

  async open(
    transferId: string,
    source: ReadSource,
    limit: number,
    options?: TransferOptions,
    timeoutMs?: number,
  ): Promise<OpenedRead> {
    const operation = { case: 'openRead' as const, value: { transferId: { value: transferId }, source } }
    return this.checkOpened(await this.ask(operation, options, timeoutMs), transferId, limit)
  }

  checkOpened(result: WorkspaceTransferResult, transferId: string, limit: number): OpenedRead {
    const opened = result.case === 'opened' && result.value.transferId?.value === transferId ? result.value : undefined
    if (!opened?.digest || opened.byteLength > limit) return this.invalid('Unexpected workspace read handle')
    return { transferId, byteLength: opened.byteLength, digest: opened.digest.value }
  }

  async closeTransfer(transferId: string): Promise<void> {
    const message = 'Unexpected workspace close acknowledgement'
    const closed = await this.expect('closed', message, { case: 'close', value: { transferId: { value: transferId } } })
    if (closed.transferId?.value !== transferId) this.invalid(message)
  }

  /** Nobody waits for it, and the home lets go of it by itself when the connection ends. */
  letGo(transferId: string): void {
    this.closeTransfer(transferId).catch(() => {})
  }

  /** Hands on the pieces in their order. Each is overwritten once `take` has resolved. */
  async readPieces(
    transferId: string,
    filePath: string,
    byteLength: bigint,
    take: (offset: bigint, piece: Uint8Array) => Promise<void> | void,
    options: TransferOptions = {},
  ): Promise<void> {
    for (const group of groupsOf(0n, byteLength)) {
      const pieces = await Promise.all(
        group.map(({ offset, length }) => this.readPiece(transferId, filePath, byteLength, offset, length, options)),
      )
      for (const [index, piece] of pieces.entries()) {
        options.signal?.throwIfAborted()
        const { offset, length } = group[index]!
        await take(offset, piece)
        piece.fill(0)
        options.progress?.(offset + BigInt(length), byteLength)
      }
    }
  }

  async readPiece(
    transferId: string,
    filePath: string,
    byteLength: bigint,
    offset: bigint,
    length: number,
    options?: TransferOptions,
    message = 'Workspace chunk does not match the requested range',
  ): Promise<Uint8Array> {
    const value = { transferId: { value: transferId }, filePath, offset }
    const chunk = await this.expect('chunk', message, { case: 'read', value }, options)
    const isSamePlace = chunk.transferId?.value === transferId && chunk.filePath === filePath && chunk.offset === offset
    if (!isSamePlace || chunk.byteLength !== byteLength || chunk.content.length !== length) this.invalid(message)
    return chunk.content
  }

  /** Reads the opened tree or receipt itself. */
  async readWhole({ transferId, byteLength }: Omit<OpenedRead, 'digest'>, limit: number, options?: TransferOptions) {
    if (byteLength < 0n || byteLength > limit) this.invalid('Workspace metadata exceeds its limit')
    const whole = new Uint8Array(Number(byteLength))
    const take = (offset: bigint, piece: Uint8Array) => whole.set(piece, Number(offset))
    await this.readPieces(transferId, '', byteLength, take, { signal: options?.signal })
    return whole
  }
}

export interface PieceRange {
  offset: bigint
  length: number
}

/** The pieces from there on, and which of them are under way together. */
export function* groupsOf(start: bigint, byteLength: bigint): Generator<PieceRange[]> {
  let group: PieceRange[] = []
  for (let offset = start; offset < byteLength; offset += BigInt(WORKSPACE_CHUNK_BYTES)) {
    group.push({ offset, length: pieceLength(offset, byteLength) })
    if (group.length < MAX_TOGETHER) continue
    yield group
    group = []
  }
  if (group.length > 0) yield group
}

export function pieceLength(offset: bigint, byteLength: bigint): number {
  return Number(byteLength - offset < WORKSPACE_CHUNK_BYTES ? byteLength - offset : WORKSPACE_CHUNK_BYTES)
}
