/*
 * Checks how grants of device resources and executor consents are prepared, confirmed and listed,
 * against a device that gives one fixed answer. The builders encode a valid review into bytes, and
 * a test changes one part of it at a time, so that a refusal can be traced to that part.
 * Confirming takes the result of an earlier prepare and holds the device's new answer against it.
 */
import { create, type DescMessage, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { HostedExecutionPolicySchema } from '@quillstead/agent-protocol/hosted_execution'
import { LocalDeviceResourceReviewSchema } from '@quillstead/agent-protocol/local_device_resource'
import {
  HostedExecutorConsentReceiptSchema,
  LocalExecutorConsentReviewSchema,
} from '@quillstead/agent-protocol/local_executor_consent'
import { HostedProjectExecuteResponseSchema } from '@quillstead/agent-protocol/local_hosted_client'
import { timestampFromMs } from '@quillstead/agent-protocol/timestamp'
import { digest, id, SAMPLE_SCOPE } from '@quillstead/project-codec/records.fixture'
import { expect, test, vi } from 'vitest'
import { LocalDeviceResources, ProjectDeviceResources } from '../lending/local-device-resources.ts'
import { ProjectExecutorConsents } from '../copies/local-executor-consents.ts'
import type { HostedAction } from './local-hosted-bridge.ts'

type Fields<Schema extends DescMessage> = Exclude<MessageInitShape<Schema>, { $typeName: string }>
const encode = <Schema extends DescMessage>(schema: Schema, fields: Fields<Schema>) =>
  toBinary(schema, create(schema, fields as MessageInitShape<Schema>))

const DAY = 86_400_000
const at = timestampFromMs
/**
 * This check lets everything through. The last test swaps in one that starts to throw.
 */
const project = { projectHandle: id(50).value, requireCurrent: vi.fn() }

/** The device, which answers the same whatever it is asked. */
function deviceThatSays(answer: Fields<typeof HostedProjectExecuteResponseSchema>) {
  return vi.fn(async (_action: HostedAction) => create(HostedProjectExecuteResponseSchema, answer))
}

type ResourceFields = Fields<typeof LocalDeviceResourceReviewSchema>
type FactFields = Exclude<NonNullable<ResourceFields['facts']>, { $typeName: string }>

/**
 * By default the review runs from 1000 to 1000 + DAY, exactly the DAY that the tests ask for.
 * `facts` changes single facts, while `changes` works on the outer review and would replace the
 * facts as a whole if it named them.
 */
function resource(facts: FactFields = {}, changes: ResourceFields = {}) {
  const limits = { maxRequestBytes: 1024, maxResponseBytes: 1024, maxOperationMs: 1000, maxConcurrency: 1 }
  const canonicalReview = encode(LocalDeviceResourceReviewSchema, {
    schemaVersion: 1,
    facts: {
      schemaVersion: 1,
      resource: resourceOf(2),
      disclosure: 1,
      grantId: id(20),
      beneficiary: SAMPLE_SCOPE,
      operations: [1, 2],
      limits,
      reviewedAt: at(1000),
      validUntil: at(1000 + DAY),
      ...facts,
    },
    controlOriginDigest: digest(1),
    resourceDisplayName: 'Pictures',
    loginSessionId: id(21),
    clientSessionId: id(22),
    ...changes,
  })
  // The digest is a fixed sample and not computed from the bytes, so a review with other facts
  // still carries the same one. Tests can therefore change the bytes and the digest separately.
  return { canonicalReview, reviewDigest: digest(2) }
}
const resourceOf = (kind: number) => ({
  kind,
  resourceId: id(23),
  deviceId: id(24),
  ownerPrincipalId: id(25),
  resourceRevision: 1n,
  bindingDigest: digest(3),
})
/**
 * Confirmed at 2000, which lies between the review at 1000 and its end at 1000 + DAY. The changes
 * come last and so win over these values.
 */
const grant = (number: number, changes: object = {}) => ({
  ...resource({ grantId: id(number) }),
  revision: 1n,
  confirmedAt: at(2000),
  ...changes,
})
type ResourceResult = NonNullable<Fields<typeof HostedProjectExecuteResponseSchema>['deviceResourceResult']>
const lends = (result: ResourceResult['result']) => deviceThatSays({ deviceResourceResult: { result } })
const refused = 'INVALID_LOCAL_GRANT'

test('a member lends what they have read, and nothing else', async () => {
  const review = resource()
  const prepared = await new ProjectDeviceResources(lends({ case: 'review', value: review }), project).prepare(2, DAY)
  expect(prepared).toMatchObject({ grantId: id(20).value, kind: 2, validUntilMs: 1000 + DAY })

  // The status repeats the very bytes and digest that were prepared, which is what makes it
  // acceptable to confirm.
  const status = { ...review, revision: 1n, confirmedAt: at(2000) }
  const confirm = (value: typeof status) =>
    new ProjectDeviceResources(lends({ case: 'status', value }), project).confirm(prepared)
  expect(await confirm(status)).toMatchObject({ confirmedAtMs: 2000 })
  // Here the digest still matches and only the bytes differ; in the next case it is the other way
  // round. Either difference is enough for a refusal.
  await expect(confirm({ ...status, ...resource({ operations: [1, 2, 3] }) })).rejects.toThrow(refused)
  await expect(confirm({ ...status, reviewDigest: digest(9) })).rejects.toThrow(refused)
})

// The unchanged review passes for kind 2 and one DAY, as the test above shows, so what each row
// changes causes its refusal. The row on time ends at 1001 + DAY after a review at 1000, one
// millisecond more than was asked for.
test.each([
  ['more than was asked for', resource({ operations: [1, 2, 3] })],
  ['operations out of order', resource({ operations: [2, 1] })],
  ['another thing', resource({ resource: resourceOf(1), operations: [1] })],
  ['a day and a millisecond', resource({ validUntil: at(1001 + DAY) })],
  ['a name that hides its end', resource({}, { resourceDisplayName: 'a\n.txt' })],
  ['an unknown project', resource({ beneficiary: { ...SAMPLE_SCOPE, projectId: { value: 'x' } } })],
])('a review of %s is refused', async (_, value) => {
  const resources = new ProjectDeviceResources(lends({ case: 'review', value }), project)
  await expect(resources.prepare(2, DAY)).rejects.toThrow()
})

test('nobody shares a browser', async () => {
  // The kind below is the one that prepare asks for, so the refusal doesn't come from a mismatch
  // there. A concurrency of 2 is what would let two use it at once.
  const limits = { maxRequestBytes: 1, maxResponseBytes: 1, maxOperationMs: 1, maxConcurrency: 2 }
  const value = resource({ resource: resourceOf(3), operations: [4], limits })
  const resources = new ProjectDeviceResources(lends({ case: 'review', value }), project)
  await expect(resources.prepare(3, DAY)).rejects.toThrow(refused)
})

test('grants come in their order, page by page', async () => {
  // The page is asked for after id(30), so its entries have to lie beyond that one.
  const read = (entries: ReturnType<typeof grant>[], nextAfter?: { value: string }) =>
    new LocalDeviceResources(lends({ case: 'history', value: { entries, nextAfter } })).history(id(30).value)
  // Revision 2 goes together with a time of revocation. Further down, the same revision without
  // that time is refused.
  const revoked = { revision: 2n, revokedAt: at(3000) }
  const page = await read([grant(31), grant(32, revoked)], id(32))
  expect(page.entries.map(({ revokedAtMs }) => revokedAtMs)).toEqual([undefined, 3000])
  expect(page.nextAfter).toBe(id(32).value)
  // Refused in turn: entries that descend, an entry equal to the cursor the page starts after, and
  // a next cursor that isn't the last entry's id.
  await expect(read([grant(32), grant(31)])).rejects.toThrow(refused)
  await expect(read([grant(30)])).rejects.toThrow(refused)
  await expect(read([grant(31)], id(32))).rejects.toThrow(refused)
  await expect(read([grant(31, { revision: 2n })])).rejects.toThrow(refused)
  // The end of the validity is exclusive: 1000 + DAY is `validUntil` itself, and a confirmation at
  // that moment comes too late.
  await expect(read([grant(31, { confirmedAt: at(1000 + DAY) })])).rejects.toThrow(refused)
})

test('only a pause that counts is a takeover, and only its end a resumption', async () => {
  const interaction = { grantId: id(20), pauseRevision: 3n, paused: true, directlyPaused: true, phase: 1 }
  // The device reports this status whatever it is told to do, so these cases show how the answer
  // to an action is judged.
  const resources = (changes: object) =>
    new LocalDeviceResources(lends({ case: 'interactionStatus', value: { ...interaction, ...changes } }))
  const idle = { pauseRevision: 0n, directlyPaused: false, paused: false }
  await resources({ resumeAvailable: true }).takeOverInteraction(id(20).value)
  await expect(resources(idle).takeOverInteraction(id(20).value)).rejects.toThrow(refused)
  // Resuming names pause revision 3 and accepts a status that is no longer paused, even though
  // that status has revision 0.
  await resources(idle).resumeInteraction(id(20).value, 3n)
  await expect(resources({}).resumeInteraction(id(20).value, 3n)).rejects.toThrow(refused)
  // Merely reading the status is refused here, without any action: phase 3 and an available
  // resumption don't go together.
  await expect(resources({ phase: 3, resumeAvailable: true }).interactionStatus(id(20).value)).rejects.toThrow(refused)
})

/**
 * The policy is encoded by itself because the consent carries it as bytes inside its own encoding.
 */
const policy = encode(HostedExecutionPolicySchema, {
  scope: SAMPLE_SCOPE,
  policyRef: 'fixed',
  environmentSpecDigest: digest(4),
})
function consent(changes: Fields<typeof LocalExecutorConsentReviewSchema> = {}) {
  const canonicalReview = encode(LocalExecutorConsentReviewSchema, {
    schemaVersion: 1,
    consentId: id(40),
    scope: SAMPLE_SCOPE,
    deviceId: id(41),
    ownerPrincipalId: id(42),
    validUntil: at(DAY),
    reviewedAt: at(0),
    controlOriginDigest: digest(5),
    executionPolicyDigest: digest(6),
    executionPolicyRevision: 1n,
    placement: 1,
    canonicalExecutionPolicy: policy,
    ...changes,
  })
  return { canonicalReview, reviewDigest: digest(7) }
}
const receipt = (consentId: number) =>
  encode(HostedExecutorConsentReceiptSchema, { consentId: id(consentId), deviceId: id(41) })

test('a consent is recorded once the service has answered', async () => {
  const device = deviceThatSays({ consentResult: { case: 'executorConsentReview', value: consent() } })
  const consents = new ProjectExecutorConsents(device, project)
  const reviewed = await consents.prepare(1, true, DAY)
  // A period of 31 days is turned down before the device is asked, hence the single call counted
  // below.
  await expect(consents.prepare(1, true, 31 * DAY)).rejects.toThrow(refused)
  expect(device).toHaveBeenCalledOnce()

  // Each call confirms through a new instance, so what was reviewed has to come from the argument
  // and not from the instance that prepared it.
  const confirm = (changes: object) => {
    const value = { ...consent(), revision: 1n, confirmedAt: at(5), ...changes }
    const answering = deviceThatSays({ consentResult: { case: 'executorConsentStatus', value } })
    return new ProjectExecutorConsents(answering, project).confirm(reviewed)
  }
  expect(await confirm({})).toMatchObject({ confirmedAtMs: 5, grantRecorded: false, revocationRecorded: false })
  expect(await confirm({ grantReceipt: receipt(40) })).toMatchObject({ grantRecorded: true })
  // A receipt counts only for the consent that was reviewed, id(40), and a revocation receipt
  // isn't accepted without one for the grant.
  await expect(confirm({ grantReceipt: receipt(43) })).rejects.toThrow(refused)
  await expect(confirm({ revocationReceipt: receipt(40) })).rejects.toThrow(refused)
  // 500,000 nanoseconds are half a millisecond, which a time in whole milliseconds can't hold.
  await expect(confirm({ confirmedAt: { seconds: 0n, nanos: 500_000 } })).rejects.toThrow(refused)
  // The spread replaces the reviewed bytes with those of another consent, while the digest stays
  // digest(7).
  await expect(confirm(consent({ consentId: id(43) }))).rejects.toThrow(refused)
})

test('what the device says counts only while the project is open', async () => {
  // The first check passes and later ones throw. The consent is thus stopped after the device has
  // answered, and the resource before it is asked, which leaves one call in total.
  const left = { ...project, requireCurrent: vi.fn().mockReturnValueOnce(undefined).mockThrow(new Error('left')) }
  const device = deviceThatSays({ consentResult: { case: 'executorConsentReview', value: consent() } })
  await expect(new ProjectExecutorConsents(device, left).prepare(1, true, DAY)).rejects.toThrow('left')
  await expect(new ProjectDeviceResources(device, left).prepare(1, DAY)).rejects.toThrow('left')
  expect(device).toHaveBeenCalledOnce()
})
