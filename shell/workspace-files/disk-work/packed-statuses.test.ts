/*
 * Checks that modification times survive packing into 64-bit numbers and unpacking, beyond the
 * range of plain nanoseconds.
 */
import { lstatSync } from 'node:fs'
import { expect, test } from 'vitest'
import { packStatuses, unpackStatus } from './packed-statuses.ts'

test.each([
  ['of today', 1_798_300_000_123_456_789n],
  ['just before 1970', -1_500_000_001n],
  ['of 1601, where the time of Windows disks begins', -11_644_473_600_000_000_000n],
  ['of 2300', 10_413_792_000_000_000_001n],
])('a time %s stays what it is', (_when, mtimeNs) => {
  const status = Object.assign(lstatSync(import.meta.filename, { bigint: true }), { mtimeNs })
  // The null takes slot 0, so reading index 1 also tests the offset.
  expect(unpackStatus(packStatuses([null, status]), 1)?.mtimeNs).toBe(mtimeNs)
})
