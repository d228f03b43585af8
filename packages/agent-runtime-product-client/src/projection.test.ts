/*
 * Runs the projection decoders on encoded replies and compares either the whole record or the name
 * of the field that was refused. The snapshots get a valid checksum after their fields are
 * altered, so a refusal comes from the check under test and not from the checksum, except where
 * the checksum itself is the subject. The cases go from a lone projection to a window around it
 * and then to a bootstrap that adds the conversation and its content. Many broken inputs have two
 * faults on purpose, which fixes the order of the checks.
 */
import { createHash } from 'node:crypto'
import { create } from '@bufbuild/protobuf'
import { Sha256Schema } from '@quillstead/agent-protocol/common'
import {
  GetConversationProjectionResponseSchema,
  GetConversationReadBootstrapResponseSchema,
  GetConversationResponseSchema,
} from '@quillstead/agent-protocol/runtime'
import * as fc from 'fast-check'
import { describe, expect, it, test } from 'vitest'
import { encodeAgentLedgerCursor } from './ledger-cursor.ts'
import { content, contentRecord, encode, id, TIME, TIME_TEXT, uuid } from './messages.fixture.ts'
import { checkedSnapshot, HEAD, SNAPSHOT, windowReply, withChecksum } from './projection.fixture.ts'
import * as projections from './projection.ts'
import { AgentRuntimeProductProtocolError } from './scalars.ts'

/** The field for which a reply is refused. Any other failure, or none, fails the test. */
async function refusal(decoding: Promise<unknown>): Promise<string> {
  // Success and failure both become a value here. A reply that was wrongly accepted gives a plain
  // Error, which is not a protocol error and is therefore thrown below.
  const error = await decoding.then(
    () => new Error('Nothing was refused'),
    (error: unknown) => error,
  )
  if (error instanceof AgentRuntimeProductProtocolError) return error.details.field
  throw error
}

/**
 * Conversation 3 and epoch 4 are those of the shared head cursor, so only the sequence varies
 * between expectations.
 */
function cursorText(sequence: number): string {
  return encodeAgentLedgerCursor({
    conversation_id: uuid(3),
    home_epoch: '4',
    after_conversation_seq: sequence.toString(),
  })
}

describe('a projection', () => {
  // A default parameter steps in for undefined, so null is the way to ask for a reply without a
  // cursor.
  const reply = (snapshot: object | undefined, snapshotCursor: object | null = HEAD) =>
    encode(GetConversationProjectionResponseSchema, { snapshot, snapshotCursor: snapshotCursor ?? undefined })
  const decode = projections.decodeProjectionWithChecksum

  it('has all its lists', async () => {
    const snapshot = checkedSnapshot({ contentManifest: [content(5)] })
    expect(await decode(reply(snapshot))).toStrictEqual({
      schema_version: 'quillstead.product.agent.v1',
      projection_schema_version: 'quillstead.conversation-projection-snapshot.v3',
      snapshot_id: uuid(1),
      tenant_id: uuid(2),
      conversation_id: uuid(3),
      home_epoch: '4',
      through_conversation_seq: '9',
      snapshot_cursor: cursorText(9),
      messages: [],
      tool_timeline: [],
      context_compactions: [],
      pending_interactions: [],
      activities: [],
      runs: [],
      active_runs: [],
      artifacts: [],
      stream_outputs: [],
      content_manifest: [contentRecord(5)],
      checksum: Buffer.from(snapshot.checksum!.value).toString('hex'),
      created_at: TIME_TEXT,
    })
  })

  it('of an earlier release counts as a current one', async () => {
    // The checksum is taken over the legacy name, and the decoder puts the current name in only
    // after checking it.
    const legacy = checkedSnapshot({ schemaVersion: 'tavel.conversation-projection-snapshot.v2' })
    expect((await decode(reply(legacy))).projection_schema_version).toBe(SNAPSHOT.schemaVersion)
  })

  it('may have fields of a later release, which its checksum covers', async () => {
    const later = checkedSnapshot()
    // Field 100 is added after the checksum was taken, so the first decoding fails. Taking the
    // checksum again with the unknown field in place makes the same snapshot pass, which shows
    // that unknown bytes are neither dropped nor ignored.
    later.$unknown = [{ no: 100, wireType: 0, data: Uint8Array.of(1) }]
    expect(await refusal(decode(reply(later)))).toBe('snapshot checksum')
    expect(await decode(reply(withChecksum(later)))).toHaveProperty('snapshot_id', uuid(1))
  })

  it('may come in pieces', async () => {
    // Protobuf merges a message field that occurs twice, so two replies put end to end are one
    // valid reply. The second piece repeats epoch 4 and changes nothing, yet the snapshot's
    // encoding is now spread over two places and both count for the checksum.
    const pieces = Buffer.concat([reply(checkedSnapshot()), reply({ homeEpoch: 4n }, null)])
    expect(await decode(pieces)).toEqual(await decode(reply(checkedSnapshot())))
  })

  // Each row is a change to the snapshot, a change to the cursor and the field refused. The row
  // with an empty activity and an empty schema name shows that activities are read before the
  // schema name is judged. The last row sets both sequences to 0, so they agree and only the rule
  // that a sequence is positive can refuse them.
  test.each([
    [{}, { conversationId: undefined }, 'projection cursor conversation'],
    [{ conversationId: { value: 'c' } }, {}, 'projection conversation'],
    [{}, { conversationId: id(8) }, 'projection cursor authority'],
    [{}, { homeEpoch: 5n }, 'projection cursor authority'],
    [{}, { afterConversationSeq: 8n }, 'projection cursor authority'],
    [{ activities: [{}], schemaVersion: '' }, {}, 'activity_id'],
    [{ schemaVersion: 'quillstead.conversation-projection-snapshot.v2' }, {}, 'projection schema'],
    [{ throughConversationSeq: 0n }, { afterConversationSeq: 0n }, 'through_conversation_seq'],
  ])('with %o behind %o is refused', async (part, cursor, field) => {
    expect(await refusal(decode(reply(checkedSnapshot(part), { ...HEAD, ...cursor })))).toBe(field)
  })

  it('is refused without its snapshot, its cursor or its own checksum', async () => {
    const snapshot = checkedSnapshot()
    const short = create(Sha256Schema, { value: new Uint8Array(31) })
    expect(await refusal(decode(reply(undefined)))).toBe('projection snapshot')
    expect(await refusal(decode(reply(snapshot, null)))).toBe('projection cursor')
    // The parts are put in after the checksum was taken. Epoch 5 also disagrees with the cursor's
    // 4, but the checksum is checked first and names the refusal. The short value has 31 bytes,
    // one fewer than a SHA-256 digest.
    for (const part of [{ checksum: undefined }, { checksum: short }, { homeEpoch: 5n }]) {
      expect(await refusal(decode(reply({ ...snapshot, ...part })))).toBe('snapshot checksum')
    }
  })
})

describe('a projection window', () => {
  // The part replaces fields of the window around the snapshot, so the snapshot's checksum stays
  // valid.
  const decode = (part: object) => projections.decodeProjectionWindowWithChecksum(windowReply(checkedSnapshot(), part))
  const olderCursor = { conversationId: id(3), beforeConversationSeq: 5n }

  it('says where older history goes on', async () => {
    const window = await decode({ hasOlder: true, olderCursor })
    expect(window).toMatchObject({
      projection: { snapshot_id: uuid(1) },
      authority_snapshot_id: uuid(1),
      head_cursor: cursorText(9),
      has_older: true,
    })
    // The test pins only the base64url alphabet, without padding, because clients are not meant to
    // look inside this cursor.
    expect(window.older_cursor).toMatch(/^[\w-]+$/)
    // Without older history the key is missing altogether, not present with an undefined value.
    expect(await decode({})).not.toHaveProperty('older_cursor')
  })

  // The first row lacks both projection and head cursor and is refused for the projection, which
  // is asked for first. The flag and the older cursor must come together, so either one alone is
  // refused.
  test.each([
    [{ projection: undefined, headCursor: undefined }, 'projection window'],
    [{ headCursor: undefined }, 'projection window head cursor'],
    [{ hasOlder: true }, 'projection window older cursor'],
    [{ olderCursor }, 'projection window older cursor'],
    [{ authoritySnapshotId: {} }, 'projection window authority_snapshot_id'],
    [{ authoritySnapshotId: id(7) }, 'projection window authority'],
  ])('with %o is refused', async (part, field) => {
    expect(await refusal(decode(part))).toBe(field)
  })
})

/** Refers to the texts 1 to 8 in the order in which a bootstrap carries them, and twice to the second. */
const FULL = {
  messages: [
    {
      messageId: id(20),
      role: 2,
      contentRef: textRef(1),
      status: 2,
      committedAt: TIME,
      reasoningSummaries: [2, 2].map((number) => ({
        outputId: id(21),
        nextFrameIndex: 1n,
        contentRef: textRef(number),
      })),
      attachmentRefs: [{ contentRef: textRef(99), displayName: 'notes.txt' }],
      importedProjectionRef: textRef(3),
    },
  ],
  activities: [
    {
      activityId: id(22),
      kind: 4,
      status: 2,
      rootActivityId: id(22),
      policySnapshotRef: 'policy',
      startedAt: TIME,
      delegationOrigin: { delegationId: id(23), parentInvocationId: id(24), objectiveRef: textRef(4) },
      coordinationOrigin: { mailboxMessageId: id(25), sourceConversationId: id(26), payloadRef: textRef(5) },
    },
  ],
  toolTimeline: [
    {
      invocationId: id(27),
      runId: id(28),
      toolCallId: 'call',
      toolRef: 'file.read@1',
      status: 2,
      requestRef: textRef(6),
      requestedConversationSeq: 4n,
      requestedAt: TIME,
    },
  ],
  pendingInteractions: [
    {
      interactionId: id(29),
      runId: id(28),
      kind: 1,
      promptRef: textRef(7),
      responseSchema: { schemaKey: 'approval' },
      requestedAt: TIME,
    },
  ],
  streamOutputs: [
    {
      outputId: id(30),
      nextFrameIndex: 1n,
      runId: id(28),
      channel: 1,
      contentRef: textRef(8),
      firstConversationSeq: 3n,
      occurredAt: TIME,
    },
  ],
}

function text(number: number): Uint8Array {
  return new TextEncoder().encode(`Text ${number}`)
}

/**
 * The length and digest replace those of the generic reference, so that the reference fits its
 * text. For number 1 the text is "Text 1", which gives a byte length of 6.
 */
function textRef(number: number) {
  const bytes = text(number)
  const sha256 = { value: new Uint8Array(createHash('sha256').update(bytes).digest()) }
  return { ...content(number), byteLength: BigInt(bytes.length), sha256 }
}

describe('a bootstrap', () => {
  const conversation = {
    tenantId: id(2),
    conversationId: id(3),
    kind: 1,
    lifecycle: 1,
    homeEpoch: 4n,
    executionOwnerParticipantId: id(6),
    createdAt: TIME,
    updatedAt: TIME,
  }
  // The default of 10 puts the ledger one step past the snapshot's 9, as happens when events
  // arrive after a snapshot was taken.
  const conversationReply = (part: object = {}, sequence = 10n) => ({
    conversation: { ...conversation, ...part },
    latestCursor: { ...HEAD, homeEpoch: 4n, afterConversationSeq: sequence },
  })
  // An empty list is truthy, so it is passed on as content with no items, while undefined leaves
  // the key out.
  const parts = (reply = conversationReply(), hydrated?: Uint8Array[]) => ({
    conversation: encode(GetConversationResponseSchema, reply),
    projectionWindow: windowReply(checkedSnapshot(FULL)),
    ...(hydrated && { content: hydrated }),
  })
  const decode = projections.decodeConversationReadBootstrapPartsWithChecksum
  // Text 2 stands twice because two reasoning summaries refer to it, and content is matched by
  // position without merging repeats. The attachment's text 99 is missing because attachments are
  // not brought along.
  const CONTENT = [1, 2, 2, 3, 4, 5, 6, 7, 8].map(text)

  it('knows that the ledger has gone on', async () => {
    const bootstrap = await decode(parts())
    expect(bootstrap).toMatchObject({
      conversation: { conversation_id: uuid(3) },
      projection: { through_conversation_seq: '9' },
      head_cursor: cursorText(9),
      observed_head_cursor: cursorText(10),
    })
    expect(bootstrap).not.toHaveProperty('hydrated_content')
  })

  it('is the same as one reply and as a frame', async () => {
    const { conversation, projectionWindow } = parts()
    // Four bytes, highest first, with the upper two fixed at zero, so this helper is right only
    // for parts below 65536 bytes. A part of 300 bytes gives 0, 0, 1, 44.
    const length = (bytes: Uint8Array) => Buffer.of(0, 0, bytes.length >> 8, bytes.length & 255)
    const frame = Buffer.concat([
      Buffer.from('QSRB\0\0\0\x01'),
      ...[conversation, projectionWindow].flatMap((part) => [length(part), part]),
    ])
    // The window is built from the same values as in the parts, so the three ways of delivery have
    // to end in identical records.
    const window = { projection: checkedSnapshot(FULL), headCursor: HEAD, authoritySnapshotId: id(1) }
    const reply = encode(GetConversationReadBootstrapResponseSchema, { conversation: conversationReply(), window })
    const expected = await decode(parts())
    expect(await projections.decodeConversationReadBootstrapWithChecksum(frame)).toStrictEqual(expected)
    expect(await projections.decodeConversationReadBootstrapRpcWithChecksum(reply)).toStrictEqual(expected)
  })

  it('brings the content that the projection refers to', async () => {
    const { hydrated_content } = await decode(parts(undefined, CONTENT))
    expect(hydrated_content?.map(({ bytes }) => bytes)).toEqual(CONTENT)
    expect(hydrated_content?.map(({ reference }) => reference.content_id)).toEqual(
      [1, 2, 2, 3, 4, 5, 6, 7, 8].map(uuid),
    )
  })

  // The texts 0 and 8 are both 6 bytes long, while text 1000 has 9. In the length case the first
  // item has a wrong hash but the right length, and the last a wrong length, so the expected
  // refusal proves that every length is checked before a hash is compared. Reversing the list
  // keeps all lengths at 6 and leaves only the hashes to fail.
  test.each([
    ['another tenant', conversationReply({ tenantId: id(7) }), undefined, 'authority'],
    ['a ledger behind the projection', conversationReply({}, 8n), undefined, 'authority'],
    ['too little content', undefined, [], 'content count'],
    ['content of another length', undefined, CONTENT.with(0, text(0)).with(8, text(1000)), 'content length'],
    ['other content', undefined, CONTENT.toReversed(), 'content hash'],
  ])('of %s is refused', async (_, reply, hydrated, field) => {
    expect(await refusal(decode(parts(reply, hydrated)))).toBe(`Conversation bootstrap ${field}`)
  })
})

describe('a broken window', () => {
  const decode = projections.decodeProjectionWindowWithChecksum
  const reply = windowReply(checkedSnapshot(FULL))
  // These are the only failures that count as a refusal: the decoder's own error, two messages
  // about a bad encoding, and invalid UTF-8. Anything else, such as a TypeError from reading a
  // missing field, is thrown again and fails the test.
  const REFUSALS = [
    /^AgentRuntimeProductProtocolError: /,
    /^Error: (The bytes are no encoding of|illegal tag)/,
    /^TypeError.*: The encoded data was not valid for encoding utf-8$/,
  ]

  async function decoded(bytes: Uint8Array) {
    try {
      return await decode(bytes)
    } catch (error) {
      if (REFUSALS.some((refusal) => refusal.test(String(error)))) return undefined
      throw error
    }
  }

  it('is refused wherever it is cut', async () => {
    // Starts at length 0, so the empty reply is covered, and stops one byte short of the whole.
    for (let length = 0; length < reply.length; length++) {
      expect(await decoded(reply.subarray(0, length))).toBeUndefined()
    }
  })

  it('is refused with any byte altered, unless it still says the same', async () => {
    const whole = await decode(reply)
    for (let index = 0; index < reply.length; index++) {
      const altered = reply.slice()
      // Flips one bit in a fresh copy, and which bit moves on with the index: byte 0 gets bit 0,
      // byte 9 gets bit 1.
      altered[index]! ^= 1 << (index % 8)
      // A refusal gives undefined and is replaced by the whole, so it passes. An altered reply
      // that does decode has to equal the original.
      expect((await decoded(altered)) ?? whole).toEqual(whole)
    }
  })

  it('is refused in random bytes', async () => {
    const bytes = fc.uint8Array({ maxLength: 1000 })
    const isRefused = async (random: Uint8Array) => (await decoded(random)) === undefined
    await fc.assert(fc.property(bytes, isRefused), { seed: 1, numRuns: 1000 })
  })
})
