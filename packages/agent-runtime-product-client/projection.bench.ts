/*
 * Measures how long it takes to decode a large projection together with its checksum, next to a
 * plain `fromBinary` of the same bytes. The difference between the two is what the client adds to
 * the decoding. The reply is made up of 4000 messages and 6000 tool invocations with regular,
 * numbered contents.
 */
import { fromBinary } from '@bufbuild/protobuf'
import { GetConversationProjectionResponseSchema } from '@quillstead/agent-protocol/runtime'
import type { Measure } from '../../scripts/bench/harness.ts'
import { content, encode, id, TIME } from './src/messages.fixture.ts'
import { checkedSnapshot, HEAD } from './src/projection.fixture.ts'
import { decodeProjectionWithChecksum } from './src/projection.ts'

/** A long conversation as the agent runtime sends it, beside the decoding that nobody can do without. */
export default async function (measure: Measure) {
  // Encoded once and ahead of the measurement, so that neither side's time includes building the
  // reply.
  const reply = projectionReply()
  await measure({
    name: 'Projection of 10,000 elements',
    // Awaited, so that the run ends only when the decoding has; the result itself is dropped.
    run: async () => void (await decodeProjectionWithChecksum(reply)),
    peer: {
      name: 'the bare protobuf decode',
      run: () => void fromBinary(GetConversationProjectionResponseSchema, reply),
    },
    limit: { ratio: 1.5 },
  })
}

function projectionReply(): Uint8Array {
  // Messages are numbered from 10,000 and invocations from 20,000, so the two ranges never meet.
  const snapshot = checkedSnapshot({
    messages: Array.from({ length: 4000 }, (_, index) => message(10_000 + index)),
    toolTimeline: Array.from({ length: 6000 }, (_, index) => invocation(20_000 + index)),
  })
  return encode(GetConversationProjectionResponseSchema, { snapshot, snapshotCursor: HEAD })
}

function message(number: number) {
  return {
    messageId: id(number),
    participantId: id(4),
    role: 2,
    contentRef: content(number),
    reasoningSummaries: [
      { outputId: id(number), nextFrameIndex: 9n, nextByteOffset: 700n, completed: true, contentRef: content(number) },
    ],
    status: 2,
    sourceRunId: id(5),
    committedAt: TIME,
    assistantOutputId: id(number),
    assistantNextFrameIndex: 40n,
    assistantNextByteOffset: 3000n,
    assistantOutputCompleted: true,
  }
}

/**
 * The remainder by 4000 ties every invocation to a message that exists: 20,000 and 24,000 both
 * belong to message 10,000. The first 2000 messages thus have two invocations and the rest one.
 * Whoever changes the number of messages has to change the divisor too.
 */
function invocation(number: number) {
  return {
    invocationId: id(number),
    messageId: id(10_000 + (number % 4000)),
    runId: id(5),
    toolCallId: `call_${number}`,
    toolRef: 'workspace.file.read@1',
    status: 4,
    requestRef: content(number),
    resultRef: content(number),
    requestedConversationSeq: BigInt(number),
    requestedAt: TIME,
    startedAt: TIME,
    finishedAt: TIME,
  }
}
