/*
 * Tests the client for lent resources against a scripted pipe that gives every request the same
 * prepared result. The helpers build a source and a lent entry that fit together, and each failing
 * case changes one thing about them or about the answer. The tests tell two kinds of failure
 * apart: an answer that breaks the rules closes the pipe, while a refusal rejects only the request
 * it answers.
 */
import { create, type MessageInitShape, toBinary } from '@bufbuild/protobuf'
import { decodeReply } from '@quillstead/agent-protocol/codec'
import { ProjectWorkspaceScopeSchema } from '@quillstead/agent-protocol/common'
import {
  type HostedDeviceResourceReplySchema as ReplySchema,
  HostedDeviceResourceReplySchema,
  HostedDeviceResourceRequestSchema,
} from '@quillstead/agent-protocol/hosted_device_resource_transfer'
import { hostedProjectCodec } from '@quillstead/project-codec/codec'
import { digest, id, SAMPLE_SCOPE } from '@quillstead/project-codec/records.fixture'
import { expect, test } from 'vitest'
import { ScriptedPipe } from '../session/record-pipe.fixture.ts'
import { type SharedDeviceResource, SharedDeviceResources } from './shared-device-resources.ts'

type Result = NonNullable<MessageInitShape<typeof ReplySchema>['result']>
type PeerResult = NonNullable<Extract<Result, { case: 'response' }>['value']['result']>

const scope = create(ProjectWorkspaceScopeSchema, SAMPLE_SCOPE)
/**
 * The device and owner ids must stay equal to those in `lent`, or the client refuses the entry as
 * another device's.
 */
const source = { peerSessionId: 'p2', deviceId: id(40), ownerPrincipalId: id(41) }
/**
 * `changes` replaces whole fields of the facts, so a changed beneficiary has to be given in full.
 */
const lent = (changes = {}) => ({
  displayName: 'Pictures',
  facts: {
    grantId: id(42),
    beneficiary: SAMPLE_SCOPE,
    resource: { deviceId: id(40), ownerPrincipalId: id(41), bindingDigest: digest(1) },
    ...changes,
  },
})
const response = (result: PeerResult): Result => ({ case: 'response', value: { result } })

function open(result: Result) {
  const pipe = new ScriptedPipe((record) => {
    // The request id is copied from the request into the reply, so that the client can match the
    // two.
    const { requestId } = decodeReply(HostedDeviceResourceRequestSchema, record)
    return toBinary(HostedDeviceResourceReplySchema, create(HostedDeviceResourceReplySchema, { requestId, result }))
  })
  // The last argument does nothing, so the project counts as current throughout these tests.
  return { pipe, resources: new SharedDeviceResources(pipe, hostedProjectCodec, scope, () => {}) }
}

const asSource = (value: typeof source) => value as SharedDeviceResource['source']
const picture = { source, ...lent() } as unknown as SharedDeviceResource

test('what a device lends is listed and read', async () => {
  const catalog = response({ case: 'catalog', value: { entries: [lent()] } })
  const { resources } = open(catalog)
  const page = await resources.catalog(asSource(source))
  expect(page).toMatchObject({ resources: [{ displayName: 'Pictures' }], next: undefined })
  // The offset repeats the one asked for, and 100 bytes are exactly the maximum, which is still
  // accepted.
  const chunk = response({ case: 'chunk', value: { offset: 5n, content: new Uint8Array(100) } })
  expect(await open(chunk).resources.read(page.resources[0]!, 'a.png', 5n, 100)).toHaveLength(100)
})

// Each case breaks one rule: a session 'p1' that does not lie behind 'p2', a beneficiary with
// another project id, 101 bytes where 100 were asked for, and a chunk where a directory was
// expected. The oversized chunk gives no offset, which decodes as 0 and matches the request, so
// only its length is at fault.
test.each<[string, Result, (resources: SharedDeviceResources) => Promise<unknown>]>([
  [
    'an earlier device',
    { case: 'sources', value: { sources: [{ ...source, peerSessionId: 'p1' }] } },
    (resources) => resources.sources('p2'),
  ],
  [
    'what was lent to another project',
    response({ case: 'catalog', value: { entries: [lent({ beneficiary: { ...SAMPLE_SCOPE, projectId: id(9) } })] } }),
    (resources) => resources.catalog(asSource(source)),
  ],
  [
    'more than was asked for',
    response({ case: 'chunk', value: { content: new Uint8Array(101) } }),
    (resources) => resources.read(picture, '', 0n, 100),
  ],
  ['a file in place of a folder', response({ case: 'chunk', value: {} }), (resources) => resources.list(picture)],
])('%s ends the connection', async (_name, result, ask) => {
  const { pipe, resources } = open(result)
  // Code 5 is the one the client uses for an invalid reply.
  await expect(ask(resources)).rejects.toMatchObject({ name: 'DeviceResourceError', code: 5 })
  expect(pipe.isClosed).toBe(true)
})

test('a refusal ends its own question alone', async () => {
  // The failure sits inside the device's response, so this also covers the unwrapping of that
  // inner result.
  const { pipe, resources } = open(response({ case: 'failure', value: { code: 1 } }))
  await expect(resources.list(picture)).rejects.toMatchObject({ code: 1 })
  expect(pipe.isClosed).toBe(false)
})
