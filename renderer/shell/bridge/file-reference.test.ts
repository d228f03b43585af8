/*
 * Checks that a reference built for an attachment passes the validation of the file queries, that
 * each query gets the path of its target, and that the more telling of two media types wins.
 */
import { validateFileReference } from '@quillstead/agent-runtime-product-client/file-reference'
import { expect, test } from 'vitest'
import { attachmentMediaType, isImageAttachment } from './attachment-media.ts'
import { buildAttachmentFileReference, fileQueryEndpointPath } from './file-reference.ts'

const id = (digit: string) => `${digit.repeat(8)}-0000-4000-8000-000000000000`
const sha256 = 'ab'.repeat(32)

test('an attachment has a reference that the file queries take, if its names are in their plain form', () => {
  const attachment = { messageId: id('b'), contentRef: { content_id: id('c'), sha256 } }
  const reference = buildAttachmentFileReference(id('a'), attachment)
  expect(() => validateFileReference(reference, { conversation_id: id('a') })).not.toThrow()
  // An upper-case digit is enough for a refusal: the other names are the same as above.
  expect(buildAttachmentFileReference(id('a'), { ...attachment, messageId: id('B') })).toBeUndefined()
  expect(
    buildAttachmentFileReference(id('a'), { ...attachment, contentRef: { content_id: id('c'), sha256: 'ab' } }),
  ).toBeUndefined()
})

test('file queries go to their own target', () => {
  // The slash in the identifier is encoded, so it can't add a segment to the path.
  expect(fileQueryEndpointPath({ conversation_id: 'a/b' }, 'open')).toBe('/v1/chat/conversations/a%2Fb/files/open')
  expect(fileQueryEndpointPath({ workspace_id: 'w' }, 'list')).toBe('/workspaces/w/files/list')
})

test('a type that says nothing gives way to one that does', () => {
  const vague = { media_type: 'application/octet-stream' }
  expect(attachmentMediaType({ contentRef: vague, mediaType: 'Image/PNG; q=1' })).toBe('image/png')
  expect(attachmentMediaType({ contentRef: vague })).toBe('application/octet-stream')
  // The type in `contentRef` comes first, so the image type beside it isn't looked at. Only an
  // empty or `application/octet-stream` type gives way.
  expect(isImageAttachment({ contentRef: { media_type: 'application/pdf' }, mediaType: 'image/png' })).toBe(false)
  expect(isImageAttachment({})).toBe(false)
})
