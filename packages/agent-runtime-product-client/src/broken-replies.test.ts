/*
 * Feeds damaged bytes to the reply decoders and checks that they either refuse with a known error
 * or return something harmless. For each pair in `decoders`, `wholeMessage` builds a filled-in
 * message from the schema, which is encoded once and decoded once to give the record to compare
 * with. The tests then cut the reply short, flip bits in it, or use random bytes instead.
 * `decoded` turns an expected refusal into undefined, and `saysNothingElse` judges what was still
 * accepted after a cut or in random bytes.
 */
import { create, ScalarType, toBinary, type DescField, type DescMessage } from '@bufbuild/protobuf'
import * as files from '@quillstead/agent-protocol/file_query'
import { LedgerRecordSchema } from '@quillstead/agent-protocol/records'
import * as runtime from '@quillstead/agent-protocol/runtime'
import * as fc from 'fast-check'
import { describe, expect, it } from 'vitest'
import { decodeArtifact, decodeArtifactPage } from './artifacts.ts'
import {
  decodeConversationCatalogChangeV2Bytes,
  decodeConversationCatalogPageV2,
  decodeConversationReadReceiptAck,
} from './conversation-catalog.ts'
import { decodeCommandAck, decodeConversation, decodeConversationPage, decodeInteraction } from './conversations.ts'
import { decodeCoordinationProjectPage } from './coordination-projects.ts'
import { decodeFileContentDescriptor, decodeFileEntry, decodeFilePage, decodeFileRead } from './file-query-wire.ts'
import { decodeRecord, decodeRecordPage } from './ledger-records.ts'
import { TIME, uuid } from './messages.fixture.ts'
import { decodeProjectTaskPage } from './project-tasks.ts'
import {
  decodeEditCheckpointReceipt,
  decodeEditTerminalReceipt,
  decodeFileEditSession,
  decodeResourceChangeSetReceipt,
  decodeResourceMutationReceipt,
  decodeResourcePage,
} from './resources.ts'
import { PRODUCT_SCHEMA } from './scalars.ts'

/**
 * The schema must be the one its decoder parses, because the reply is encoded with the first and
 * handed straight to the second. `decodeCommandAck` is wrapped since it also needs the
 * conversation and the home epoch.
 */
const decoders: [DescMessage, (bytes: Uint8Array) => object][] = [
  [runtime.ListConversationCatalogV2ResponseSchema, decodeConversationCatalogPageV2],
  [runtime.ConversationCatalogChangeV2Schema, decodeConversationCatalogChangeV2Bytes],
  [runtime.ConversationReadReceiptAckSchema, decodeConversationReadReceiptAck],
  [runtime.GetConversationResponseSchema, decodeConversation],
  [runtime.ListConversationsResponseSchema, decodeConversationPage],
  [runtime.GetInteractionResponseSchema, decodeInteraction],
  [runtime.CommandAckSchema, (bytes) => decodeCommandAck(bytes, uuid(1), '1')],
  [runtime.ListConversationRecordsResponseSchema, decodeRecordPage],
  [LedgerRecordSchema, decodeRecord],
  [runtime.GetArtifactResponseSchema, decodeArtifact],
  [runtime.ListConversationArtifactsResponseSchema, decodeArtifactPage],
  [runtime.ListCoordinationProjectsResponseSchema, decodeCoordinationProjectPage],
  [runtime.ListProjectTasksResponseSchema, decodeProjectTaskPage],
  [runtime.ListResourceChildrenResponseSchema, decodeResourcePage],
  [runtime.ResourceMutationResponseSchema, decodeResourceMutationReceipt],
  [runtime.ResourceChangeSetResponseSchema, decodeResourceChangeSetReceipt],
  [runtime.FileEditSessionViewSchema, decodeFileEditSession],
  [runtime.EditCheckpointResponseSchema, decodeEditCheckpointReceipt],
  [runtime.EditTerminalResponseSchema, decodeEditTerminalReceipt],
  [files.QueryFilesResponseSchema, decodeFilePage],
  [files.InspectFileResponseSchema, decodeFileEntry],
  [files.ReadFileQueryResponseSchema, decodeFileRead],
  [files.OpenFileQueryResponseSchema, decodeFileContentDescriptor],
]

// The body uses constants that are set further down, such as `LEFT_OUT` and `TEXTS`. That works
// because vitest runs it after the module has loaded.
describe.each(decoders)('%s', (schema, decode) => {
  const reply = toBinary(schema, create(schema, wholeMessage(schema)))
  // Not wrapped in `decoded`: a decoder that refuses the undamaged reply must fail here, or the
  // tests below would pass merely because everything is refused.
  const record = decode(reply)

  it('is refused when it is cut short, or says less', () => {
    // Runs from the empty prefix to one byte short of the whole. A cut between two fields leaves
    // valid Protobuf, so a decoder may accept it with the later fields unset.
    for (let length = 0; length < reply.length; length++) {
      const part = decoded(() => decode(reply.subarray(0, length)))
      if (part) expect(saysNothingElse(part, record), `${length} of ${reply.length} bytes`).toBe(true)
    }
  })

  it('is refused when it is altered, or still gives a plain record', async () => {
    // The mask starts at 1 because XOR with 0 changes nothing. `fc.nat` includes its upper bound,
    // hence the minus one.
    const alteration = fc.tuple(fc.nat(reply.length - 1), fc.integer({ min: 1, max: 255 }))
    // The fixed seed draws the same 1000 cases in each run, so a failure can be repeated.
    await fc.assert(
      fc.property(fc.array(alteration, { minLength: 1, maxLength: 4 }), (alterations) => {
        // A copy, since `reply` is shared by all runs and the other tests.
        const altered = reply.slice()
        for (const [index, bits] of alterations) altered[index]! ^= bits
        const result = decoded(() => decode(altered))
        // A trip through JSON drops undefined members, turns NaN into null and throws on a bigint,
        // so only a record of plain JSON values comes back strictly equal.
        if (result) expect(JSON.parse(JSON.stringify(result))).toStrictEqual(result)
      }),
      { seed: 1, numRuns: 1000 },
    )
  })

  // Unknown fields are skipped, and a list may be empty.
  it('is refused in random bytes, or says nothing', async () => {
    // A refusal becomes an empty object, which passes. An accepted record may have the schema
    // version and otherwise only empty values.
    const isNothing = (bytes: Uint8Array) => saysNothingElse(decoded(() => decode(bytes)) ?? {}, HEAD)
    const bytes = fc.uint8Array({ minLength: 100, maxLength: 1000 })
    await fc.assert(fc.property(bytes, isNothing), { seed: 1, numRuns: 1000 })
  })
})

/** Nothing for a reply that was refused. Any other failure goes through. */
function decoded(decode: () => object): object | undefined {
  try {
    return decode()
  } catch (error) {
    // `String(error)` puts the error's name before its message, which is why the patterns begin
    // with the name.
    if (error instanceof Error && REFUSALS.some((refusal) => refusal.test(String(error)))) return undefined
    throw error
  }
}

const REFUSALS = [
  /^AgentRuntimeProductProtocolError: Agent Runtime Protobuf violates /,
  /^FileQueryProtocolError: /,
  /^AgentFileQueryError: /,
  /^Error: (Invalid|Inconsistent) project task /,
  /^Error: Project task target missing$/,
  /^Error: (The bytes are no encoding of|illegal tag)/,
  /^TypeError.*: The encoded data was not valid for encoding utf-8$/,
]

const NOTHING = new Set<unknown>([null, '', '0', 0, false])
const HEAD = { schema_version: PRODUCT_SCHEMA }

/** Whether each value is that of the whole record, or what stands for none. */
function saysNothingElse(part: unknown, whole: unknown): boolean {
  // null has the type 'object', so it is caught here, before `Object.entries` would throw on it.
  if (typeof part !== 'object' || part === null) return part === whole || NOTHING.has(part)
  const values = new Map(Object.entries(whole ?? {}))
  // Lists are walked like objects, with the index as key, so an empty or shorter list passes. With
  // 1 in the whole record, a count of 0 or 1 passes and 2 does not.
  return Object.entries(part).every(([key, value]) => saysNothingElse(value, values.get(key)))
}

/** Of members that exclude each other, these stay out. */
const LEFT_OUT = new Set([
  'workspaceId',
  'editGroupId',
  'importProvenance',
  'committedByPrincipalId',
  'conversationScopeId',
])
const TEXTS = new Map([
  ['schema', 'quillstead.file-reference.v1'],
  ['status', 'ready'],
])

/** A reply in which everything has a value: the same for all identifiers, and 1 for all numbers. */
function wholeMessage(schema: DescMessage): Record<string, unknown> {
  // The general rule would give `nanos` the bigint 1n, but it is a 32-bit field and takes a
  // number.
  if (schema.typeName === 'google.protobuf.Timestamp') return { ...TIME }
  const message: Record<string, unknown> = {}
  for (const member of schema.members) {
    if (member.kind === 'oneof') {
      // Only one member of a oneof can be set, so the last one stands for them all.
      const field = member.fields.at(-1)!
      message[member.localName] = { case: field.localName, value: wholeValue(field) }
    } else if (!LEFT_OUT.has(member.localName)) {
      // The recursion has no depth limit, so a schema must not contain itself through the fields
      // that are filled.
      const value = wholeValue(member)
      message[member.localName] = member.fieldKind === 'list' ? [value] : value
    }
  }
  return message
}

function wholeValue(field: DescField): unknown {
  if (field.message) return wholeMessage(field.message)
  // Not 0, which the catalog decoders refuse, for instance as a wait reason.
  if (field.enum) return 1
  switch (field.scalar) {
    case ScalarType.STRING:
      return TEXTS.get(field.localName) ?? uuid(1)
    case ScalarType.BYTES:
      return new Uint8Array(32)
    case ScalarType.BOOL:
      return true
    case ScalarType.UINT32:
      return 1
    // Meant for 64-bit integers, which the library holds as bigints. A field of another 32-bit
    // type needs a case of its own.
    default:
      return 1n
  }
}
