import type { DescMessage } from '@bufbuild/protobuf'
import { enumeration, message } from './descriptors.ts'

/**
 * The messages that the libraries bring for themselves. Built programs have these in place of the libraries' own, which
 * read the schema of schemas at each start. Types of fields are the numbers of `ScalarType`: the library comes later.
 */
export const AnySchema = /*@__PURE__*/ message('google.protobuf.Any', () => [
  ['type_url', 1, 9],
  ['value', 2, 12],
])

export const StatusSchema = /*@__PURE__*/ message('google.rpc.Status', () => [
  ['code', 1, 5],
  ['message', 2, 9],
  ['details', 3, AnySchema, 'repeated'],
])

export const NullValue = { 0: 'NULL_VALUE', NULL_VALUE: 0 }
const NullValueSchema = /*@__PURE__*/ enumeration('google.protobuf.NullValue', '', NullValue)

export const StructSchema: DescMessage = /*@__PURE__*/ message('google.protobuf.Struct', () => [
  ['fields', 1, ValueSchema, 9],
])

export const ValueSchema: DescMessage = /*@__PURE__*/ message('google.protobuf.Value', () => [
  [
    'kind',
    [
      ['null_value', 1, NullValueSchema],
      ['number_value', 2, 1],
      ['string_value', 3, 9],
      ['bool_value', 4, 8],
      ['struct_value', 5, StructSchema],
      ['list_value', 6, ListValueSchema],
    ],
  ],
])

export const ListValueSchema = /*@__PURE__*/ message('google.protobuf.ListValue', () => [
  ['values', 1, ValueSchema, 'repeated'],
])
