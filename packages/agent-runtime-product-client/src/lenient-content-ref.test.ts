/*
 * Shows which spellings of a content reference are tidied up and which make it unusable, so that
 * the result is undefined and not an error.
 */
import { expect, it, test } from 'vitest'
import { lenientContentRef } from './lenient-content-ref.ts'
import { contentRecord } from './messages.fixture.ts'

const image = { ...contentRecord(1), media_type: 'image/png' }

it('takes what a tool may write', () => {
  const written = {
    content_id: ` ${image.content_id} `,
    media_type: ' Image/PNG',
    byte_length: Number(image.byte_length),
    sha256: image.sha256.toUpperCase(),
    title: 'Chart',
  }
  expect(lenientContentRef(written, 'image')).toStrictEqual(image)
})

// "imagery/png" fails because the slash belongs to the compared family, and -1 because it becomes
// the text "-1".
test.each([
  null,
  [image],
  { ...image, content_id: 'chart' },
  { ...image, media_type: 'imagery/png' },
  { ...image, byte_length: '07' },
  { ...image, byte_length: 1.5 },
  { ...image, byte_length: -1 },
  { ...image, sha256: image.sha256.slice(1) },
])('finds no reference in %j', (value) => {
  expect(lenientContentRef(value, 'image')).toBeUndefined()
})
