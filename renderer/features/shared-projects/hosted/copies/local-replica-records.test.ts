/*
 * Tests the checks of replica bindings and workspace edits, and the loader of the codec. The
 * record tests start from one valid sample and change a single thing, so a refusal can be traced
 * to that change. Bindings are checked as encoded bytes with the real codec, while edits use a
 * stub for their replica. The loader test counts imports with a fake one.
 */
import { create, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { LocalReplicaBindingSchema } from '@quillstead/agent-protocol/local_hosted_replica_storage'
import { LocalWorkspaceEditSchema } from '@quillstead/agent-protocol/local_hosted_workspace_edit'
import { hostedProjectCodec } from '@quillstead/project-codec/codec'
import { digest, id, SAMPLE_SCOPE, sampleBinding } from '@quillstead/project-codec/records.fixture'
import { expect, test } from 'vitest'
import { createCodecLoader } from '../hosted-codec-loader.ts'
import {
  checkLocalReplicaBinding,
  decodeLocalReplicaBinding,
  validateLocalWorkspaceEdit,
} from './local-replica-records.ts'

const replica = {
  schemaVersion: 1,
  placement: 1,
  replicaId: id(11),
  principalId: id(6),
  deviceId: id(12),
  consentId: id(13),
  scope: SAMPLE_SCOPE,
  sharingRevision: 1n,
  contextRevision: 1n,
  disclosureManifestDigest: digest(1),
}
/**
 * Changes replace whole top-level fields of the sample before encoding.
 */
const encodeReplica = (changes: object = {}) =>
  toBinary(LocalReplicaBindingSchema, create(LocalReplicaBindingSchema, { ...replica, ...changes }))

test('a replica tells to which home it belongs', () => {
  const { home, replica: decoded } = decodeLocalReplicaBinding(encodeReplica(), hostedProjectCodec)
  expect(home).toEqual(sampleBinding())
  expect(checkLocalReplicaBinding(encodeReplica(), id(13).value, home, hostedProjectCodec)).toEqual(decoded)
  // Returns a function because `toThrow` has to make the call itself to catch the error.
  const check = (consent: string, binding: Uint8Array) => () =>
    checkLocalReplicaBinding(encodeReplica(), consent, binding, hostedProjectCodec)
  expect(check(id(14).value, home)).toThrow('INVALID_LOCAL_REPLICA_BINDING')
  // The sample replica has context revision 1, so the home that follows from it differs from one
  // with revision 2.
  expect(check(id(13).value, sampleBinding({ contextRevision: 2n }))).toThrow('INVALID_LOCAL_REPLICA_BINDING')
})

// All these end in the same error, whether length, decoding or a field is at fault. 4097 bytes is
// one over the limit, and `0x78, 1` appends field 15 as a varint.
test.each([
  ['nothing', new Uint8Array()],
  ['too much', new Uint8Array(4097)],
  ['no record', Uint8Array.of(1, 2, 3)],
  ['an unknown field', Uint8Array.of(...encodeReplica(), 0x78, 1)],
  ['another version', encodeReplica({ schemaVersion: 2 })],
  ['another place', encodeReplica({ placement: 3 })],
])('%s is no replica', (_, bytes) => {
  expect(() => decodeLocalReplicaBinding(bytes, hostedProjectCodec)).toThrow('INVALID_LOCAL_REPLICA_BINDING')
})

type Edit = Exclude<MessageInitShape<typeof LocalWorkspaceEditSchema>, { $typeName: string }>
type Candidate = NonNullable<Edit['candidates']>[number]

/**
 * A valid frozen candidate; different numbers give different identities, so many can stand in one
 * edit.
 */
const frozen = (number: number, changes: object = {}): Candidate => ({
  candidateId: id(100 + number),
  phase: 2,
  treeDigest: digest(3),
  contentBytes: 5n,
  entryCount: 1n,
  ...changes,
})

function validate(changes: Edit): () => unknown {
  const baseline = { workspaceId: SAMPLE_SCOPE.workspaceId, headRevision: 1n, treeDigest: digest(2) }
  const edit = create(LocalWorkspaceEditSchema, { editId: id(20), phase: 2, baseline, ...changes })
  // The stub accepts any binding bytes and gives the sample replica. The edit can therefore leave
  // its binding out, and only the workspace comparison depends on the replica.
  return () => validateLocalWorkspaceEdit(edit, () => create(LocalReplicaBindingSchema, replica))
}

test('an edit may have sixteen candidates', () => {
  expect(validate({ candidates: Array.from({ length: 16 }, (_, index) => frozen(index)) })).not.toThrow()
  expect(validate({ candidates: [{ candidateId: id(1), phase: 1 }] })).not.toThrow()
})

// The seventeen have different identities, so only their count is wrong. The frozen candidate's
// digest has the right length but no byte other than zero, which counts as no digest.
test.each<[string, Edit]>([
  ['seventeen candidates', { candidates: Array.from({ length: 17 }, (_, index) => frozen(index)) }],
  ['a candidate of what is being discarded', { phase: 4, candidates: [frozen(1)] }],
  ['a candidate twice', { candidates: [frozen(1), frozen(1)] }],
  ['a frozen candidate without a tree', { candidates: [frozen(1, { treeDigest: { value: new Uint8Array(32) } })] }],
  ['an unfinished candidate with contents', { candidates: [{ candidateId: id(1), phase: 1, contentBytes: 1n }] }],
  ['no phase', { phase: 0 }],
  ['another workspace', { baseline: { workspaceId: id(1), headRevision: 1n, treeDigest: digest(2) } }],
])('an edit with %s is refused', (_, changes) => {
  expect(validate(changes)).toThrow('INVALID_LOCAL_WORKSPACE_EDIT')
})

test('the codec is loaded once, and again after a failure', async () => {
  const addresses: string[] = []
  const load = createCodecLoader((address) => {
    addresses.push(new URL(address).pathname)
    // Only the first import fails. The two loads that follow run together and must share one
    // import, which makes two addresses in all; a remembered failure would leave one, and separate
    // imports would make three.
    if (addresses.length === 1) return Promise.reject(new Error('offline'))
    return Promise.resolve({ default: () => Promise.resolve(hostedProjectCodec) })
  })
  await expect(load()).rejects.toThrow('offline')
  expect(await Promise.all([load(), load()])).toEqual([hostedProjectCodec, hostedProjectCodec])
  expect(addresses).toEqual(Array(2).fill('/runtime/hosted/hosted_project.js'))
})
