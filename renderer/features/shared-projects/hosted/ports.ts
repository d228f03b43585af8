/** How the parts of the way to a shared project's home meet. */
import type { MessageInitShape } from '@bufbuild/protobuf'
import type { HostedProductReply, HostedProductRequestSchema } from '@quillstead/agent-protocol/hosted_product_transfer'

export type RelayLanePurpose = 'control' | 'ledger' | 'content'

/** Carries records to the home and back. It has one reader at a time. */
export interface RecordPipe {
  /** False while too many records wait: the same one must be offered again. Throws once the pipe is closed. */
  trySendRecord(record: Uint8Array): boolean
  /** The record belongs to the caller, who overwrites it after use. */
  receiveRecord(): Promise<Uint8Array>
  close(): void
}

/** One shared project as this device has it open. */
export interface ProjectPort {
  openRelayLane(purpose: RelayLanePurpose): Promise<RecordPipe>
  /** Whether the device still lets this login into the project. */
  isAuthorityReady(): boolean
  localReplicas(): readonly LocalReplica[]
  close(): void
}

/** A copy of the project's files that this device keeps. */
export interface LocalReplica {
  readonly consentId: string
  /** On the member's own device, or on the home. */
  readonly placement: 1 | 2
  readonly availableRevision: bigint
  readonly phase: 'current' | 'synchronizing' | 'paused'
}

/** Takes bytes strictly in order, which are overwritten once `write` has resolved. After a failure it is aborted. */
export interface ByteSink {
  write(offset: bigint, bytes: Uint8Array): Promise<void>
  commit(): Promise<void>
  abort(): Promise<void>
}

/** A content that can be read anywhere, any number of times. */
export interface ContentSource {
  readonly byteLength: bigint
  /** Exactly as many bytes as were asked for. */
  read(offset: bigint, length: number): Promise<Uint8Array>
}

export interface RequestOptions {
  signal?: AbortSignal
  timeoutMs?: number
}

export type ProductOperation = NonNullable<MessageInitShape<typeof HostedProductRequestSchema>['operation']>
export type ProductResult = Exclude<HostedProductReply['result'], { case: undefined } | { case: 'failure' }>

/** Asks about conversations: the home, or what this device has kept of a project that is no longer shared. */
export interface ProductRequests {
  /** Rejects with a `SharedProjectError` when the answer is a failure. */
  request(operation: ProductOperation, options?: RequestOptions): Promise<ProductResult>
}
