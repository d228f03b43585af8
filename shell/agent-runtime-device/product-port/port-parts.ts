import { create, type DescMessage, type MessageInitShape, type MessageShape, toBinary } from '@bufbuild/protobuf'
import type { DeviceProductControlPlane } from '@quillstead/native-device-host/control-plane/product-control-plane'
import { receivedBytes, type RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'
import type { PlainMessage } from '@quillstead/types/plain-message'
import type { WireActor } from './contract/authority.ts'
import type { ProductMapping } from './contract/readiness.ts'

/** What every operation of a product port gets first. */
export interface PortParts {
  readonly actor: WireActor
  readonly deviceId: string
  readonly runtime: RuntimeServiceClient
  readonly controlPlane: CommandControlPlane
  /** Loaded when a reply or a project task target first needs it. */
  mapping(): Promise<ProductMapping>
  /** Told of each private conversation that the device has created. */
  committed(conversationId: string): void
}

export type CommandControlPlane = Pick<
  DeviceProductControlPlane,
  Extract<keyof DeviceProductControlPlane, `prepare${string}` | `acknowledge${string}`>
>

/** How a caller ends a read that takes too long. */
export interface ReadOptions {
  signal?: AbortSignal
  deadlineMs?: number
}

/** A reply as the mapping takes it. The client remembers the bytes in which it came. */
export function replyBytes<Schema extends DescMessage>(
  schema: Schema,
  reply: PlainMessage<MessageShape<Schema>>,
): Uint8Array {
  return receivedBytes(reply as object) ?? toBinary(schema, create(schema, reply as MessageInitShape<Schema>))
}
