/*
 * Checks that many small reads of a large file cost only a few slices of it, and that the bytes
 * still come back whole and in order.
 */
import { sameBytes } from '@quillstead/agent-protocol/codec'
import { expect, test, vi } from 'vitest'
import { importsOf } from './draft-transfers.ts'

const PIECE = 32 * 1024

test('a large file is read in a few goes, however small the pieces that are asked for', async () => {
  const bytes = Uint8Array.from({ length: 5 * 1024 * 1024 + 1 }, (_, index) => index % 251)
  const file = new File([bytes], 'plan.pdf')
  const slice = vi.spyOn(file, 'slice')
  const [{ source }] = importsOf([file]) as [ReturnType<typeof importsOf>[0]]
  const offsets = Array.from({ length: Math.ceil(bytes.length / PIECE) }, (_, index) => BigInt(index * PIECE))
  const pieces = await Promise.all(offsets.map(async (offset) => Uint8Array.from(await source.read(offset, PIECE))))
  expect(sameBytes(new Uint8Array(await new Blob(pieces).arrayBuffer()), bytes)).toBe(true)
  // The 161 reads start in order. The first slice covers 4 MiB, the second the remaining 1 MiB and
  // one byte.
  expect(slice).toHaveBeenCalledTimes(2)
})
