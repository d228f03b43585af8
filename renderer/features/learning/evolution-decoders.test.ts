/*
 * Pins down where decoding and sending draw the line between valid and refused input. The tables
 * for dreams and learned things start from one valid object and lay a change over it, so a row
 * names only what differs. The last test uses a runtime that is ready and an invoke that fails
 * loudly, to prove that bad arguments stop before the device.
 */
import { expect, test } from 'vitest'
import { createEvolutionClient } from './evolution-client.ts'
import { decodeClaim, decodeDreamRecord, decodeLearningGraphNode } from './evolution-decoders.ts'
import { decodeRejection } from './evolution-receipts.ts'
import { DEFAULT_AGENT_ID } from './evolution-records.ts'
import { timeIn } from './evolution-scalars.ts'

const ID = '11111111-1111-4111-8111-111111111111'
const id = { value: ID }
const time = { seconds: 1n, nanos: 0 }
/**
 * The last second a Date can hold: times 1000 it is 8.64e15 milliseconds, the largest time value.
 */
const LAST_DAY = 8_640_000_000_000n

// Minus one second plus 999 whole milliseconds is -1 ms, and the rest of the nanos is dropped. In
// the fourth row 2n ** 53n / 1000n is 9_007_199_254_740n seconds; with 992 ms that makes exactly 2
// ** 53, one more than the largest safe integer.
test.each([
  [{ seconds: -1n, nanos: 999_999_999 }, '1969-12-31T23:59:59.999Z'],
  [{ seconds: LAST_DAY, nanos: 0 }, '+275760-09-13T00:00:00.000Z'],
  [{ seconds: LAST_DAY, nanos: 1_000_000 }, /^at is invalid$/],
  [{ seconds: 2n ** 53n / 1000n, nanos: 992_000_000 }, /^at is outside the safe Date range$/],
  [{ seconds: 0n, nanos: 1_000_000_000 }, /^at nanos are invalid$/],
])('the time %o', (timestamp, expected) => {
  if (typeof expected === 'string') expect(timeIn(timestamp, 'at')).toBe(expected)
  else expect(() => timeIn(timestamp, 'at')).toThrow(expected)
})

// The unchanged dream is completed and healthy. State 5 is refused for its health because healthOf
// demands 'needs-attention' there, while the first row shows that a pending dream with retries
// must be recovering.
test.each<[change: object, refusal?: string]>([
  [{ state: 1, health: 2, retryCount: 2, completedAt: undefined, nextActionAt: time }],
  [{ state: 2, completedAt: undefined }],
  [{ completedAt: undefined }, 'Dream record completion state is inconsistent'],
  [{ state: 2, completedAt: undefined, nextActionAt: time }, 'Dream record next action state is inconsistent'],
  [{ state: 5, completedAt: undefined }, 'Dream record health is inconsistent'],
  [{ state: 6 }, 'Dream record state is unknown'],
])('a dream with %o', (change, refusal) => {
  const counts = { retryCount: 0, manualRequestGeneration: 0, sourceRunIds: [id], proposalIds: [] }
  const dream = { dreamJobId: id, state: 3, health: 1, ...counts, createdAt: time, completedAt: time, ...change }
  if (refusal) expect(() => decodeDreamRecord(dream)).toThrow(refusal)
  else expect(decodeDreamRecord(dream)).toMatchObject({ sourceRunIds: [ID], manualRequestGeneration: 0 })
})

// The base node is an experience learned at second 1. Use at that same second is accepted and use
// at second 0 is not; 3 successes and 2 failures don't fit into 4 uses. A skill passes with one
// subject, but not with a draft beside it.
test.each<[change: object, isAccepted: boolean]>([
  [{ lastUsedAt: time }, true],
  [{ lastUsedAt: { seconds: 0n, nanos: 0 } }, false],
  [{ memoryId: undefined }, false],
  [{ uses: 4n, successes: 3n, failures: 2n }, false],
  [{ kind: 2, memoryId: undefined, memoryVersionId: undefined, skillId: id }, true],
  [{ kind: 2, memoryId: undefined, memoryVersionId: undefined, skillId: id, studioRevisionDraftId: id }, false],
  [{ kind: 3, memoryId: undefined, memoryVersionId: undefined, skillId: id }, false],
])('something learned with %o: %s', (change, isAccepted) => {
  const payloadRef = { contentId: id, mediaType: 'a/b', byteLength: 1n, sha256: { value: new Uint8Array(32) } }
  const counts = { uses: 0n, successes: 0n, failures: 0n }
  const node = {
    nodeId: 'a',
    kind: 1,
    state: 2,
    payloadRef,
    memoryId: id,
    memoryVersionId: id,
    ...counts,
    learnedAt: time,
  }
  const decode = () => decodeLearningGraphNode({ ...node, ...change })
  if (isAccepted) expect(decode().claimDetail).toBeNull()
  else expect(decode).toThrow('Learning Graph node is internally inconsistent')
})

test('a claim that can’t be used has nothing but its state', () => {
  const unusable = { state: 'contract-invalid', origin: null, claim: '', outcome: '', conditions: [], evidence: [] }
  // The evidence here could not be decoded, so this passes only because a claim that isn't ready
  // is never read beyond its state.
  expect(decodeClaim({ state: 3, claim: 'Secret', evidence: [1] })).toEqual(unusable)
  expect(decodeClaim(null)).toMatchObject({ state: 'content-unavailable' })
})

test('a receipt for another decision is refused', () => {
  const receipt = {
    tenantId: id,
    rejectedBy: id,
    agentId: id,
    proposalId: id,
    evaluationId: id,
    reasonCode: 'user.not_adopted',
    idempotencyKey: 'k',
    rejectedAt: time,
  }
  // Either side can be bent: change alters the receipt, expected alters what the caller asked for.
  // With neither, the two agree.
  const decode = (change: object, expected: object = {}) =>
    decodeRejection(
      { disposition: 2, receipt: { ...receipt, ...change } },
      { agentId: ID, proposalId: ID, idempotencyKey: 'k', ...expected },
    )
  expect(decode({})).toMatchObject({ disposition: 'duplicate' })
  expect(() => decode({ idempotencyKey: 'l' })).toThrow('Evolution receipt crossed its decision boundary')
  expect(() => decode({}, { principalId: DEFAULT_AGENT_ID })).toThrow('crossed its decision boundary')
  expect(() => decode({ reasonCode: 'other' })).toThrow('Evolution rejection has an unexpected reason')
})

test('nothing is sent that can’t be right', async () => {
  // Used for both calls to the device, so an argument that slipped through would fail with this
  // message instead of the expected one.
  const unasked = () => Promise.reject(new Error('This was sent'))
  const client = createEvolutionClient({
    invoke: unasked,
    runtime: {
      // Ready with a null status skips the wait, so invoke is the next thing a request would
      // reach.
      getSnapshot: () => ({ state: 'ready', reason: '', status: null }),
      ensureControlPlaneReadyForRead: unasked,
    },
  })
  await expect(client.inspectAgentEvolution(ID, { graphLimit: 501 })).rejects.toThrow('graphLimit')
  await expect(client.listAgentInstincts({ limit: 501 })).rejects.toThrow('limit')
  const instinct = { targetAgentId: ID, instinctId: ID, revision: 1n }
  // The cast gets a word past the compiler that the type forbids, so that the check at run time is
  // reached.
  await expect(client.setAgentInstinctLifecycle(instinct, 'gone' as 'enabled')).rejects.toThrow(
    'Instinct lifecycle is invalid',
  )
})
