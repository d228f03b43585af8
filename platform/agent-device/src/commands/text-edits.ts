import { createHash } from 'node:crypto'
import type { Sha256 } from '@quillstead/agent-protocol/common'
import type { TextEditOperation } from '@quillstead/agent-protocol/runtime'
import { DeviceFailure } from '../failure.ts'
import { isText } from '../files/text-file.ts'

/** One change after the other. Each says what it expects to find, and all fail when one doesn't. */
export function applyTextEdits(text: Uint8Array, edits: readonly TextEditOperation[]): Uint8Array {
  const edited = edits.reduce<Uint8Array>((before, { operation }) => {
    switch (operation.case) {
      case 'insert': {
        const { byteOffset, expectedBefore, expectedAfter, text: inserted } = operation.value
        const { before: head, after: tail } = cut(before, byteOffset, byteOffset)
        requireDigest(head, expectedBefore)
        requireDigest(tail, expectedAfter)
        return Buffer.concat([head, Buffer.from(inserted), tail])
      }
      case 'replace':
      case 'delete': {
        const { startByte, endByte, expectedSha256 } = operation.value
        const { before: head, between, after: tail } = cut(before, startByte, endByte)
        requireDigest(between, expectedSha256)
        const inserted = operation.case === 'replace' ? operation.value.text : ''
        return Buffer.concat([head, Buffer.from(inserted), tail])
      }
      default:
        throw new DeviceFailure('INVALID_COMMAND', 'This change of a text is unknown')
    }
  }, text)
  // A place may lie within a character.
  if (isText(edited)) return edited
  throw new DeviceFailure('INVALID_COMMAND', 'This change would leave no text')
}

function cut(text: Uint8Array, start: bigint, end: bigint) {
  if (start > end || end > text.length) throw new DeviceFailure('INVALID_COMMAND', 'This place is not in the text')
  const [from, to] = [Number(start), Number(end)]
  return { before: text.subarray(0, from), between: text.subarray(from, to), after: text.subarray(to) }
}

/** Without a digest anything will do. */
function requireDigest(text: Uint8Array, expected: Sha256 | undefined): void {
  if (!expected || expected.value.length === 0) return
  if (createHash('sha256').update(text).digest().equals(expected.value)) return
  throw new DeviceFailure('RESOURCE_REVISION_CONFLICT', 'The text is not what it is expected to be')
}
