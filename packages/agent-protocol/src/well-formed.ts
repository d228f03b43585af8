import { ScalarType, type DescField, type DescMessage } from '@bufbuild/protobuf'
import { WireType } from '@bufbuild/protobuf/wire'

/**
 * Inner messages, and fields that the schema doesn't know, become objects however short their encoding is. Those of
 * real replies take more than 30 bytes.
 */
const MIN_BYTES_PER_OBJECT = 16
/** So that short replies may be made of short messages. */
const FREE_OBJECTS = 1000

/**
 * Refuses bytes that `fromBinary` reads although they encode no such message: it lets a field run over the end of its
 * message, and takes a value of any kind for one of the field's own. It also refuses so many tiny messages or
 * unknown fields that they would take up far more memory than their bytes suggest.
 */
export function assertWellFormed(schema: DescMessage, bytes: Uint8Array): void {
  let position = 0
  let objectsLeft = FREE_OBJECTS + bytes.length / MIN_BYTES_PER_OBJECT

  function walk(form: MessageForm, end: number): void {
    while (position < end) {
      const tag = varint()
      const field = form[Math.floor(tag / 8)]
      const wireType = tag % 8
      if ((!field || field.message) && --objectsLeft < 0) refuse()
      const isPacked = wireType === WireType.LengthDelimited && field?.isPackable
      if (field && field.wireType !== wireType && !isPacked) refuse()
      if (wireType === WireType.Varint) varint()
      else if (wireType === WireType.Bit64) position += 8
      else if (wireType === WireType.Bit32) position += 4
      else if (wireType === WireType.LengthDelimited) {
        const fieldEnd = varint() + position
        if (fieldEnd > end) refuse()
        if (field?.message) walk(formOf(field.message), fieldEnd)
        else position = fieldEnd
      } else refuse()
    }
    if (position > end) refuse()
  }

  /** Exact up to 2^53, which is more than any tag or length may be. */
  function varint(): number {
    let value = 0
    for (let factor = 1; factor < 2 ** 70; factor *= 128) {
      const byte = bytes[position++] ?? refuse()
      value += (byte & 127) * factor
      if (byte < 128) return value
    }
    return refuse()
  }

  function refuse(): never {
    throw new Error(`The bytes are no encoding of ${schema.typeName}`)
  }

  walk(formOf(schema), bytes.length)
}

interface FieldForm {
  wireType: WireType
  /** Lists of numbers may come in one piece or one by one. */
  isPackable: boolean
  message: DescMessage | undefined
}

/** By the numbers of the fields. */
type MessageForm = readonly (FieldForm | undefined)[]

const forms = new WeakMap<DescMessage, MessageForm>()

function formOf(schema: DescMessage): MessageForm {
  const known = forms.get(schema)
  if (known) return known
  const form: (FieldForm | undefined)[] = []
  for (const field of schema.fields) form[field.number] = fieldForm(field)
  forms.set(schema, form)
  return form
}

function fieldForm(field: DescField): FieldForm {
  const wireType = wireTypeOf(field)
  return {
    wireType,
    isPackable: field.fieldKind === 'list' && wireType !== WireType.LengthDelimited,
    message: field.fieldKind === 'map' ? undefined : field.message,
  }
}

function wireTypeOf(field: DescField): WireType {
  if (field.message || field.fieldKind === 'map') return WireType.LengthDelimited
  switch (field.scalar) {
    case ScalarType.STRING:
    case ScalarType.BYTES:
      return WireType.LengthDelimited
    case ScalarType.DOUBLE:
    case ScalarType.FIXED64:
    case ScalarType.SFIXED64:
      return WireType.Bit64
    case ScalarType.FLOAT:
    case ScalarType.FIXED32:
    case ScalarType.SFIXED32:
      return WireType.Bit32
    default:
      return WireType.Varint
  }
}
