/*
 * Turns bytes into protobuf messages under strict rules: the size must fit, the bytes must be the
 * message's one accepted encoding, and digests and identifiers found inside must be well formed.
 * That general pass lets absent fields through, so callers follow `readRecord` with `ensureIds`
 * and `ensureDigests` for what a record must have. The checks made here go through `ensure`, which
 * throws a `ProjectRecordError`.
 */
import { toBinary, type DescField, type DescMessage, type Message, type MessageShape } from '@bufbuild/protobuf'
import { decodeStrict, sameBytes } from '@quillstead/agent-protocol/codec'
import { hasUuidForm, isRuntimeIdentifier } from '@quillstead/types/uuid'

/** A record of a shared project is not as it must be. */
export class ProjectRecordError extends Error {
  override readonly name = 'ProjectRecordError'

  constructor(defect: string) {
    super(`Invalid record of a shared project: ${defect}`)
  }
}

export function ensure(condition: unknown, defect: string): asserts condition {
  if (!condition) throw new ProjectRecordError(defect)
}

/** Reads a record whose bytes are exactly its own encoding, and whose identifiers and digests have their forms. */
export function readRecord<Schema extends DescMessage>(
  schema: Schema,
  bytes: Uint8Array,
  maxBytes: number,
): MessageShape<Schema> {
  // Protobuf would read zero bytes as a message of defaults, so they are refused here, and an
  // oversized input is refused before any decoding.
  ensure(bytes.length > 0 && bytes.length <= maxBytes, `${schema.name} has ${bytes.length} bytes`)
  const record = decodeStrict(schema, bytes)
  // Protobuf lets one message be written in several ways, for example with its fields in another
  // order. Comparing with a fresh encoding leaves one byte string for each record.
  ensure(sameBytes(toBinary(schema, record), bytes), `${schema.name} is encoded in another way`)
  checkScalars(schema, record)
  return record
}

export function ensureIds(owner: string, ...ids: ({ value: string } | undefined)[]): void {
  ensure(
    ids.every((id) => isRuntimeIdentifier(id?.value)),
    `${owner} lacks an identifier`,
  )
}

export function ensureDigests(owner: string, ...digests: ({ value: Uint8Array } | undefined)[]): void {
  ensure(
    digests.every((digest) => digest && isDigest(digest.value)),
    `${owner} lacks a digest`,
  )
}

export function isDigest(value: Uint8Array): boolean {
  return value.length === 32 && value.some((byte) => byte !== 0)
}

/** Identifiers and digests are messages of their own, so they are found wherever they stand. Empty ones stand for none. */
function checkScalars(schema: DescMessage, record: Message): void {
  const values = record as unknown as Record<string, unknown>
  for (const field of messageFields(schema)) {
    // Members of a oneof are not properties of the record itself; they share one `{ case, value }`
    // object under the oneof's name.
    const value = field.oneof ? chosenValue(values[field.oneof.localName], field) : values[field.localName]
    if (value === undefined) continue
    for (const inner of field.fieldKind === 'list' ? (value as Message[]) : [value as Message]) {
      checkInner(field.message, inner)
    }
  }
}

function checkInner(schema: DescMessage, message: Message): void {
  const { value } = message as unknown as { value: unknown }
  // A digest message that is present must be complete, as zero bytes fail the length of 32, while
  // an identifier with an empty value passes.
  if (schema.name === 'Sha256') ensure(isDigest(value as Uint8Array), 'a digest has another form')
  else if (isIdentifier(schema)) ensure(value === '' || hasUuidForm(value), `a ${schema.name} has another form`)
  else checkScalars(schema, message)
}

function isIdentifier({ name, fields }: DescMessage): boolean {
  return name.endsWith('Id') && fields.length === 1 && fields[0]!.localName === 'value'
}

function chosenValue(oneof: unknown, field: DescField): unknown {
  const { case: chosen, value } = oneof as { case?: string; value?: unknown }
  return chosen === field.localName ? value : undefined
}

type MessageField = DescField & { message: DescMessage }

/**
 * The field list depends on the schema alone, so it is filtered once and reused for later messages
 * of that type.
 */
const fieldsOf = new WeakMap<DescMessage, MessageField[]>()

function messageFields(schema: DescMessage): MessageField[] {
  let fields = fieldsOf.get(schema)
  if (!fields) {
    fields = schema.fields.filter((field): field is MessageField => field.fieldKind !== 'map' && !!field.message)
    fieldsOf.set(schema, fields)
  }
  return fields
}
