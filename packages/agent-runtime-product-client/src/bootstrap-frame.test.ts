/*
 * Checks how one binary frame is split into two replies and, in version 2, a list of contents.
 * Frames are written as hex, with spaces between their parts: the mark, a version byte, the two
 * replies with 4-byte lengths and then a 4-byte count of contents with 8-byte lengths.
 */
import { describe, expect, it, test } from 'vitest'
import { decodeConversationBootstrapFrame } from './bootstrap-frame.ts'
import { refusedField } from './messages.fixture.ts'

/**
 * These seven bytes come first, and the version is the eighth.
 */
const MARK = '51535242 000000'
const EMPTY = '00000000'

const bytes = (hex: string) => new Uint8Array(Buffer.from(hex.replaceAll(' ', ''), 'hex'))

describe('a bootstrap frame', () => {
  it('holds two replies', () => {
    const frame = bytes(`${MARK} 01 00000002 aabb 00000001 cc`)
    expect(decodeConversationBootstrapFrame(frame)).toStrictEqual({
      conversation: bytes('aabb'),
      projectionWindow: bytes('cc'),
    })
  })

  it('holds copies of the content in version 2', () => {
    // The leading byte makes the frame a view that does not begin at the start of its memory.
    // Clearing that memory after decoding shows that the contents are copies: 'aa' would otherwise
    // read as 0.
    const frame = Buffer.from(bytes(`ff ${MARK} 02 ${EMPTY} ${EMPTY} 00000002 0000000000000001 aa 0000000000000000`))
    const { content } = decodeConversationBootstrapFrame(frame.subarray(1))
    frame.fill(0)
    expect(content).toStrictEqual([bytes('aa'), bytes('')])
    expect(decodeConversationBootstrapFrame(bytes(`${MARK} 02 ${EMPTY} ${EMPTY} ${EMPTY}`)).content).toEqual([])
  })

  const REPLIES = 'Conversation bootstrap frame'
  const CONTENT = 'Conversation bootstrap content frame'
  // The mark is checked before the version, and the version before the lengths, as the second and
  // third rows show with a second fault behind the first. The length in the last row is 2 to the
  // power of 53, one more than the largest integer a number holds exactly.
  test.each([
    ['of 15 bytes', `${MARK} 01 ${EMPTY} 000000`, REPLIES],
    ['with another mark', `51535242 000100 09 ${EMPTY} ${EMPTY}`, REPLIES],
    ['of version 3', `${MARK} 03 ffffffff ${EMPTY}`, 'Conversation bootstrap frame version'],
    ['with a first reply over its end', `${MARK} 02 00000001 ${EMPTY}`, REPLIES],
    ['with a length above all memory', `${MARK} 02 ffffffff ${EMPTY}`, REPLIES],
    ['with a second reply over its end', `${MARK} 01 ${EMPTY} 00000001`, REPLIES],
    ['with a byte more', `${MARK} 01 ${EMPTY} ${EMPTY} 00`, REPLIES],
    ['of version 2 without content', `${MARK} 02 ${EMPTY} ${EMPTY}`, CONTENT],
    ['with less content than it says', `${MARK} 02 ${EMPTY} ${EMPTY} ffffffff 0000000000000000`, CONTENT],
    ['with content over its end', `${MARK} 02 ${EMPTY} ${EMPTY} 00000001 0000000000000002 aa`, CONTENT],
    ['with a byte behind its content', `${MARK} 02 ${EMPTY} ${EMPTY} ${EMPTY} 00`, CONTENT],
    [
      'with content longer than any number',
      `${MARK} 02 ${EMPTY} ${EMPTY} 00000001 0020000000000000`,
      'Conversation bootstrap content length',
    ],
  ])('%s is refused', (_, hex, field) => {
    expect(refusedField(() => decodeConversationBootstrapFrame(bytes(hex)))).toBe(field)
  })
})
