/*
 * Plays the home's side of product requests in tests. Each operation is encoded, validated and
 * decoded again, so the test's answer function and `asked` see what arrives in the record and not
 * the object that the caller passed in.
 */
import { create, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { decodeStrict } from '@quillstead/agent-protocol/codec'
import {
  HostedProductReplySchema,
  HostedProductRequestSchema,
} from '@quillstead/agent-protocol/hosted_product_transfer'
import { hostedProjectCodec } from '@quillstead/project-codec/codec'
import { id } from '@quillstead/project-codec/records.fixture'
import type { ProductOperation, ProductRequests, ProductResult } from '../ports.ts'

type SentOperation = ReturnType<typeof readOperation>
export type ScriptedAnswer = NonNullable<MessageInitShape<typeof HostedProductReplySchema>['result']>

/** A home that answers as the test says, and remembers what it was asked. */
export function scriptedHome(answer: (operation: SentOperation) => ScriptedAnswer | Promise<ScriptedAnswer>) {
  const asked: SentOperation[] = []
  const requests: ProductRequests = {
    async request(operation) {
      const sent = readOperation(operation)
      // Noted before the answer is awaited, so a question whose answer fails or stays out still
      // counts as asked.
      asked.push(sent)
      const result = await answer(sent)
      // Building a whole reply lets a test give a partial shape while the caller gets complete
      // messages.
      return create(HostedProductReplySchema, { result }).result as ProductResult
    },
  }
  return { requests, asked, kinds: () => asked.map((operation) => operation.case) }
}

/** What the home reads of a request that it accepts. */
function readOperation(operation: ProductOperation) {
  const request = create(HostedProductRequestSchema, { schemaVersion: 1, requestId: id(99), operation })
  const record = toBinary(HostedProductRequestSchema, request)
  // Throws here for a refused request, before it is noted or answered.
  hostedProjectCodec.validateHostedProductRequest(record)
  return decodeStrict(HostedProductRequestSchema, record).operation
}
