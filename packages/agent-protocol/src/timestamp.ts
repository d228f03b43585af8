/*
 * Defines the protobuf timestamp as a lazy descriptor, and converts between it and milliseconds
 * since the epoch.
 */
import { create, protoInt64, ScalarType } from '@bufbuild/protobuf'
import type { GenMessage } from '@bufbuild/protobuf/codegenv2'
import type { Timestamp } from '@bufbuild/protobuf/wkt'
import { message } from './descriptors.ts'

export type { Timestamp }

/** The library's own would load all that it takes to read schemas. */
export const TimestampSchema = /*@__PURE__*/ message('google.protobuf.Timestamp', () => [
  ['seconds', 1, ScalarType.INT64],
  ['nanos', 2, ScalarType.INT32],
]) as GenMessage<Timestamp>

export function timestampFromMs(ms: number): Timestamp {
  // Rounding down keeps `nanos` from going negative before 1970: -1 ms becomes -1 seconds and
  // 999,000,000 nanos.
  const seconds = Math.floor(ms / 1000)
  return create(TimestampSchema, { seconds: protoInt64.parse(seconds), nanos: (ms - seconds * 1000) * 1_000_000 })
}

export function timestampMs({ seconds, nanos }: Timestamp): number {
  // Finer parts are rounded to the nearest millisecond, so 1,500,000 nanos count as 2.
  return Number(seconds) * 1000 + Math.round(nanos / 1_000_000)
}
