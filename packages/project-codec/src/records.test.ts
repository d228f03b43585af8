/*
 * Tests the codec's checks and digests on records encoded on the spot. The helpers at the top wrap
 * a single operation, body or proposal in an otherwise valid record, so that a test states only
 * what matters to it. One table holds records that must pass, the other records that must throw.
 * Expected digests come from Node's own SHA-256, while the codec uses another library, so two
 * implementations have to agree.
 */
import { createHash } from 'node:crypto'
import { create, type DescMessage, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { HostedContentRecordSchema } from '@quillstead/agent-protocol/hosted_content'
import { HostedDeviceResourceRequestSchema } from '@quillstead/agent-protocol/hosted_device_resource_transfer'
import { HostedExecutionEnvironmentBundleSchema } from '@quillstead/agent-protocol/hosted_environment_bundle'
import { HostedEnvironmentSpecificationSchema } from '@quillstead/agent-protocol/hosted_execution_environment'
import { HostedProductChangedSchema } from '@quillstead/agent-protocol/hosted_product_read'
import {
  HostedProductReplySchema,
  HostedProductRequestSchema,
} from '@quillstead/agent-protocol/hosted_product_transfer'
import { WorkspacePublicationReceiptSchema } from '@quillstead/agent-protocol/hosted_workspace_publication'
import {
  WorkspaceTransferReplySchema,
  WorkspaceTransferRequestSchema,
} from '@quillstead/agent-protocol/hosted_workspace_transfer'
import { expect, test } from 'vitest'
import { hostedProjectCodec as codec } from './codec.ts'
import { digest, id, SAMPLE_SCOPE, sampleBinding, sampleProposal } from './records.fixture.ts'

/**
 * The schema knows types but not the codec's rules, so records that break a rule can be encoded as
 * well. Their bytes are in proper form, and a refusal then comes from the rule itself.
 */
function encode<Schema extends DescMessage>(schema: Schema, record: MessageInitShape<Schema>): Uint8Array {
  return toBinary(schema, create(schema, record))
}

const sha256 = (bytes: Uint8Array) => ({ value: createHash('sha256').update(bytes).digest() })
/**
 * The current version in receipts, at revision 4 where the sample proposal starts from 3. The
 * receipt check compares only the workspaces of the two.
 */
const base = { workspaceId: SAMPLE_SCOPE.workspaceId, headRevision: 4n, treeDigest: digest(2) }

const transferRequest = (operation: MessageInitShape<typeof WorkspaceTransferRequestSchema>['operation']) =>
  encode(WorkspaceTransferRequestSchema, {
    schemaVersion: 1,
    requestId: id(9),
    canonicalHomeBinding: sampleBinding(),
    operation,
  })
const productRequest = (operation: MessageInitShape<typeof HostedProductRequestSchema>['operation']) =>
  encode(HostedProductRequestSchema, { schemaVersion: 1, requestId: id(9), operation })
const contentRecord = (body: MessageInitShape<typeof HostedContentRecordSchema>['body']) =>
  encode(HostedContentRecordSchema, { schemaVersion: 1, body })
/**
 * The digest fits the request unless a test passes another one.
 */
const receipt = (canonicalRequest: Uint8Array, requestDigest: { value: Uint8Array } = sha256(canonicalRequest)) =>
  encode(WorkspacePublicationReceiptSchema, { canonicalRequest, requestDigest, outcome: 1, current: base })
/**
 * The outer identifier is fixed at 9 and the argument sets the inner one, so `id(9)` makes a valid
 * call and `id(8)` one that belongs to another request.
 */
const resourceCall = (requestId: { value: string }) =>
  encode(HostedDeviceResourceRequestSchema, {
    schemaVersion: 1,
    requestId: id(9),
    operation: {
      case: 'call',
      value: {
        peerSessionId: id(1).value,
        request: { schemaVersion: 1, requestId, operation: { case: 'catalog', value: {} } },
      },
    },
  })
/**
 * Used with 32,768 and 32,769 bytes, the last size that passes and the first that does not.
 */
const write = (length: number) =>
  transferRequest({
    case: 'write',
    value: { transferId: id(1), offset: 0n, content: new Uint8Array(length) },
  })

/**
 * The specification names the digest of the single byte 3 as its only lock, whereas the argument
 * is the lock that is really sent. A 3 therefore fits and a 4 does not.
 */
const environment = (dependency: Uint8Array) => {
  const [image, network] = [Uint8Array.of(1), Uint8Array.of(2)]
  const specification = encode(HostedEnvironmentSpecificationSchema, {
    schemaVersion: 1,
    imageManifestDigest: sha256(image),
    dependencyLockDigests: [sha256(Uint8Array.of(3))],
    networkPolicyDigest: sha256(network),
  })
  return encode(HostedExecutionEnvironmentBundleSchema, {
    schemaVersion: 1,
    environment: specification,
    imageManifest: image,
    dependencyLocks: [dependency],
    networkPolicy: network,
  })
}

// A check passes by not throwing, so there is nothing to expect. The notice that anything may have
// changed sets an identifier with an empty value: the field itself is still written, and the
// record is not empty.
test.each<[string, () => unknown]>([
  ['a binding', () => codec.validateWorkspaceHomeBinding(sampleBinding())],
  ['a receipt', () => codec.validateWorkspacePublicationReceipt(receipt(sampleProposal()))],
  ['a piece of a file', () => codec.validateWorkspaceTransferRequest(write(32_768))],
  [
    'the first page of conversations',
    () => codec.validateHostedProductRequest(productRequest({ case: 'catalog', value: { limit: 32 } })),
  ],
  [
    'the news that anything may have changed',
    () => codec.validateHostedProductChanged(encode(HostedProductChangedSchema, { conversationId: { value: '' } })),
  ],
  [
    'a call of a lent resource',
    () =>
      codec.validateHostedContentRecord(
        contentRecord({ case: 'deviceResourceRequest', value: resourceCall(id(9)) }),
        true,
      ),
  ],
])('%s is valid', (_, check) => void check())

// Any error satisfies `toThrow`, so a row should break one rule and keep the others. The bytes
// 0x78, 1 are a field 15 that the binding does not know. The bytes 8, 1 put field 1 in front a
// second time; a protobuf reader accepts that, but the bytes are no longer the record's own
// encoding. The import with reads already has `editorReads` false, so that the list of reads is
// what refuses it.
test.each<[string, () => unknown]>([
  ['a binding without its owner', () => withBinding({ scope: { ...SAMPLE_SCOPE, ownerPrincipalId: undefined } })],
  ['an identifier in capitals', () => withBinding({ scope: { ...SAMPLE_SCOPE, projectId: { value: 'ABCDEF00' } } })],
  ['a short digest', () => withBinding({ disclosureManifestDigest: { value: new Uint8Array(31).fill(1) } })],
  ['an unknown field', () => codec.validateWorkspaceHomeBinding(Uint8Array.of(...sampleBinding(), 0x78, 1))],
  ['a field written twice', () => codec.validateWorkspaceHomeBinding(Uint8Array.of(8, 1, ...sampleBinding()))],
  ['reads in another order', () => withProposal({ reads: [{ relativePath: 'b' }, { relativePath: 'a' }] })],
  ['reads of an import', () => withProposal({ sourceKind: 2, editorReads: false })],
  ['a proposal over another workspace', () => withProposal({ base: { ...base, workspaceId: id(1) } })],
  ['another digest', () => codec.validateWorkspacePublicationReceipt(receipt(sampleProposal(), digest(4)))],
  ['a piece that is too large', () => codec.validateWorkspaceTransferRequest(write(32_769))],
  ['a request for nothing', () => codec.validateHostedProductRequest(productRequest(undefined))],
  [
    'a path to elsewhere',
    () =>
      codec.validateWorkspaceTransferRequest(
        transferRequest({ case: 'read', value: { transferId: id(1), filePath: '../a' } }),
      ),
  ],
  [
    'a reply to another request',
    () =>
      codec.validateHostedProductReply(
        encode(HostedProductReplySchema, { requestId: id(8), result: { case: 'watching', value: {} } }),
        id(9).value,
      ),
  ],
  [
    'a reply without a result',
    () => codec.validateWorkspaceTransferReply(encode(WorkspaceTransferReplySchema, { requestId: id(9) }), id(9).value),
  ],
  [
    'a request that goes to members',
    () => codec.validateHostedContentRecord(contentRecord({ case: 'productRequest', value: Uint8Array.of(1) }), false),
  ],
  [
    'a call in the name of another request',
    () =>
      codec.validateHostedContentRecord(
        contentRecord({ case: 'deviceResourceRequest', value: resourceCall(id(8)) }),
        true,
      ),
  ],
  ['other parts than named', () => codec.validateHostedEnvironmentBundle(environment(Uint8Array.of(4)))],
])('%s is refused', (_, check) => expect(check).toThrow())

test('digests are those of the bytes', () => {
  // Node gives a `Buffer`, which `toEqual` does not take as equal to a plain `Uint8Array`, hence
  // the conversion.
  expect(codec.workspacePublicationDigest(sampleProposal())).toEqual(new Uint8Array(sha256(sampleProposal()).value))
  expect(codec.validateHostedEnvironmentBundle(environment(Uint8Array.of(3)))).toHaveLength(32)
})

test('a content must be as long as declared, and have its digest', () => {
  const content = Buffer.from('Hello')
  const digester = codec.createWorkspaceContentDigester(5n)
  digester.push(content)
  const found = digester.finish()
  expect(Buffer.from(found)).toEqual(sha256(content).value)
  // Declares a length and a digest for the same five bytes. The default digest is the one the
  // digester has just found, so only the argument under test is wrong.
  const hasher = (byteLength: bigint, expected = found) => {
    const made = codec.createWorkspaceContentHasher(expected, byteLength)
    made.push(content)
    made.finish()
  }
  hasher(5n)
  // Too small a length already throws in `push`, too large a one only in `finish`. The digest is
  // compared last, once the length has proved right.
  expect(() => hasher(4n)).toThrow('longer')
  expect(() => hasher(6n)).toThrow('shorter')
  expect(() => hasher(5n, digest(1).value)).toThrow('another digest')
})

function withBinding(changes: Parameters<typeof sampleBinding>[0]): void {
  codec.validateWorkspaceHomeBinding(sampleBinding(changes))
}

/**
 * The codec has no separate check for a proposal, but digesting one reads it fully first and
 * throws if it is not valid.
 */
function withProposal(changes: Parameters<typeof sampleProposal>[0]): void {
  codec.workspacePublicationDigest(sampleProposal(changes))
}
