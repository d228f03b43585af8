/*
 * Checks how announced addresses become Markdown images, and how sources and attachments are
 * recognised as images. Both tests pass plain strings and objects, and compare whole results, so
 * line breaks and punctuation count too.
 */
import { expect, test } from 'vitest'
import { isImageAttachmentLike, isInlineImageSource, rewriteMediaReferences } from './media-references.ts'

/**
 * The label expected here is the translation key itself, so these cases hold only while no
 * translated text takes its place.
 */
const IMAGE = '![desktop.vnext.conversation.timeline.artifactType.image]'

// The full stop after the first address is dropped with the reference, while a closing bracket
// ends the match and stays. Fenced lines are left alone, and each line break keeps its own form.
test.each([
  ['Here: MEDIA: https://a.example/roof.png.', `Here: ${IMAGE}(https://a.example/roof.png)`],
  ['media:https://a.example/images/7?x=1', `${IMAGE}(https://a.example/images/7?x=1)`],
  ['(MEDIA:data:image/gif;base64,R0)', `(${IMAGE}(data:image/gif;base64,R0))`],
  ['MEDIA:https://a.example/plan.pdf', 'MEDIA:https://a.example/plan.pdf'],
  ['MULTIMEDIA:https://a.example/roof.png', 'MULTIMEDIA:https://a.example/roof.png'],
  [
    '```\r\nMEDIA:blob:a.png\r\n```\r\nMEDIA:blob:a.png\n',
    `\`\`\`\r\nMEDIA:blob:a.png\r\n\`\`\`\r\n${IMAGE}(blob:a.png)\n`,
  ],
])('%j shows its images', (text, shown) => {
  expect(rewriteMediaReferences(text)).toBe(shown)
})

test('images are known by their kind, their type or their name', () => {
  expect([' docs/a.PNG?v=2 ', 'blob:7', 'docs/a.txt', ' '].map(isInlineImageSource)).toEqual([true, true, false, false])
  // In the last file the name decides, because the path is looked at only when the name is missing
  // or blank.
  const files = [{ mimeType: ' Image/png' }, { kind: 'image' }, { path: 'a.webp' }, { name: 'a.txt', path: 'a.png' }]
  expect(files.map(isImageAttachmentLike)).toEqual([true, true, true, false])
})
