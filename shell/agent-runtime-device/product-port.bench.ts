/*
 * Measures three heavy paths of the device's port, each beside a peer that does the bare work, so
 * that the limit applies to what the port adds. The cases run one after another and so do not
 * compete for the processor. Test data is built before each measurement, and the handlers answer
 * in memory, which keeps preparation and the network out of the figures.
 */
import { create, fromBinary, toBinary } from '@bufbuild/protobuf'
import type { DeviceHandlers } from '@quillstead/agent-device/src/handlers'
import { inMemoryClient } from '@quillstead/agent-device/src/in-memory-client.fixture'
import { LedgerRecordSchema } from '@quillstead/agent-protocol/records'
import { SubmitMessageCommandSchema } from '@quillstead/agent-protocol/runtime'
import { decodeRecord } from '@quillstead/agent-runtime-product-client/ledger-records'
import { encode, uuid } from '@quillstead/agent-runtime-product-client/messages.fixture'
import { receivedBytes } from '@quillstead/native-device-host/runtime/runtime-service-client'
import type { Measure } from '../../scripts/bench/harness.ts'
import { DeviceConversationProvisioningReconciler } from './conversation-provisioning-reconciler.ts'
import { decodePreparedCommand } from './product-port/contract/prepared-commands.ts'
import {
  ACK,
  CONVERSATION,
  conversationReply,
  createTestPort,
  CURSOR_TEXT,
  ledgerRecord,
} from './product-port/port.fixture.ts'

export default async function (measure: Measure) {
  await largestCommand(measure)
  await manyRecords(measure)
  await manyConversations(measure)
}

async function largestCommand(measure: Measure): Promise<void> {
  // The size of the whole encoded message, not of the text alone.
  const limit = 4 * 1024 * 1024
  const withText = (length: number) =>
    toBinary(
      SubmitMessageCommandSchema,
      create(SubmitMessageCommandSchema, { content: { case: 'text', value: 'x'.repeat(length) } }),
    )
  // Encoding a text of the full limit shows the overhead, which is then taken off the text. With 5
  // bytes of overhead the first message has 4,194,309 bytes, so the text gets 8,388,608 -
  // 4,194,309 = 4,194,299 and the message comes to exactly 4,194,304. This works because the
  // length prefix takes as many bytes for both texts.
  const bytes = withText(limit * 2 - withText(limit).length)
  const prepared = { method: 'submitMessage', commandBase64: Buffer.from(bytes).toString('base64') }
  await measure({
    name: `A prepared command of ${bytes.length} bytes`,
    run: () => void decodePreparedCommand(prepared, 'submitMessage', SubmitMessageCommandSchema),
    peer: { name: 'the bare protobuf decode', run: () => void fromBinary(SubmitMessageCommandSchema, bytes) },
    limit: { added: 20 },
  })
}

async function manyRecords(measure: Measure): Promise<void> {
  // Encoded once and yielded 50,000 times, so the cost of encoding stays out of both sides.
  const record = encode(LedgerRecordSchema, ledgerRecord(1n))
  const handlers: DeviceHandlers = {
    async *subscribeConversationRecords() {
      for (let sent = 0; sent < 50_000; sent++) yield record
    },
  }
  const port = createTestPort(handlers)
  const client = inMemoryClient(handlers)
  await measure({
    name: 'A stream of 50,000 records',
    rounds: 5,
    async run() {
      // Draining the stream is the whole work; the records are dropped as they come.
      for await (const _ of port.subscribeRecords(CONVERSATION, CURSOR_TEXT)) continue
    },
    peer: {
      name: "the client's stream, decoded",
      async run() {
        // The peer decodes each record too. Without that, the ratio would charge the port for
        // decoding that any reader needs.
        for await (const message of client.subscribeConversationRecords({})) decodeRecord(receivedBytes(message)!)
      },
    },
    limit: { ratio: 1.2 },
  })
}

/** Each start of the device offers them all to the cloud. */
async function manyConversations(measure: Measure): Promise<void> {
  // Gives 5,000 different ids, from uuid(1000) to uuid(5999).
  const ids = Array.from({ length: 5000 }, (_, index) => uuid(1000 + index))
  const port = createTestPort({
    getConversation: ({ conversationId }) =>
      conversationReply({ conversationId }, { latestCursor: { conversationId, homeEpoch: 1n } }),
    recoverConversationCreation: () => ACK,
  })
  await measure({
    name: 'Offering 5,000 conversations to the cloud',
    rounds: 3,
    async run() {
      // The loop below gets nothing to await from enqueue, so the wrapped port reports when the
      // last conversation is through.
      const settled = Promise.withResolvers<void>()
      let left = ids.length
      const productPort = {
        listConversations: async () => ({ conversations: [] }),
        async reconcileDesktopConversationProvisioning(conversationId: string) {
          const result = await port.reconcileDesktopConversationProvisioning(conversationId)
          // Counts only calls that succeeded: a rejected one leaves the count as it is, and the
          // round waits on. The counter belongs to one run and starts at 5,000 again in the next.
          if (--left === 0) settled.resolve()
          return result
        },
      }
      // A new reconciler for each round, so that nothing it remembers of the same ids shortens the
      // next.
      const reconciler = new DeviceConversationProvisioningReconciler({ productPort, schedule: setTimeout })
      for (const conversationId of ids) reconciler.enqueue(conversationId)
      await settled.promise
    },
    peer: {
      name: 'the same calls alone',
      async run() {
        // One call at a time, without a queue or scheduling.
        for (const conversationId of ids) await port.reconcileDesktopConversationProvisioning(conversationId)
      },
    },
    limit: { ratio: 1.1 },
  })
}
