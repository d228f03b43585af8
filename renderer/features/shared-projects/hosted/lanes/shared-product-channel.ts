/*
 * Supplies the general request channel with the product messages: how an operation becomes a
 * record, how a reply yields its identifier and result, and which replies are failures. Pairing,
 * queueing, deadlines and closing are left to the base class, which calls these functions as
 * requests and replies pass.
 */
import { create, toBinary } from '@bufbuild/protobuf'
import { decodeReply } from '@quillstead/agent-protocol/codec'
import {
  type HostedProductReply,
  HostedProductReplySchema,
  HostedProductRequestSchema,
} from '@quillstead/agent-protocol/hosted_product_transfer'
import type { HostedProjectCodec } from '@quillstead/project-codec/codec'
import type { ProductOperation, ProductRequests, ProductResult, RecordPipe } from '../ports.ts'
import { FAILURE, SharedProjectError } from '../shared-errors.ts'
import { SharedRequestChannel } from './shared-request-channel.ts'

export type ProductCheck = Pick<HostedProjectCodec, 'validateHostedProductRequest' | 'validateHostedProductReply'>

/** Asks a shared project's home about its conversations. */
export class SharedProductChannel
  extends SharedRequestChannel<ProductOperation, HostedProductReply['result'], ProductResult>
  implements ProductRequests
{
  constructor(pipe: RecordPipe, codec: ProductCheck) {
    super(pipe, {
      encode: (requestId, operation) =>
        toBinary(
          HostedProductRequestSchema,
          create(HostedProductRequestSchema, { schemaVersion: 1, requestId: { value: requestId }, operation }),
        ),
      check: (record) => codec.validateHostedProductRequest(record),
      decode(record) {
        const { requestId, result } = decodeReply(HostedProductReplySchema, record)
        // Without an identifier no question can be found for the reply. An error thrown while
        // decoding closes the whole channel.
        if (!requestId) throw new SharedProjectError(FAILURE.invalid, 'Missing shared reply identity')
        codec.validateHostedProductReply(record, requestId.value)
        return { id: requestId.value, result }
      },
      // A failure reply rejects its own request and leaves the channel open.
      failure: (reply) => (reply.case === 'failure' ? new SharedProjectError(reply.value.code) : undefined),
      // Also used for a single record that is too large.
      capacity: () => new SharedProjectError(FAILURE.tooMuch, 'Shared project request queue is full'),
      detachedReadCancellation: false,
    })
  }
}
