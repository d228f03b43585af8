import { expect, test } from 'vitest'
import { guessMime, mediaKindForMime } from './media-types.ts'

test.each([
  ['/photos/Beach.JPG', 'image/jpeg', 'image'],
  ['clip.mov', 'video/mov', 'video'],
  ['voice.m4a', 'audio/m4a', 'audio'],
  ['notes.tar.md', 'text/markdown', 'text'],
  ['tool.mjs', 'application/javascript', 'text'],
  ['backup.tar.gz', 'application/octet-stream', 'file'],
  ['/folder.png/README', 'application/octet-stream', 'file'],
])('%s is %s', (filePath, type, kind) => {
  expect(guessMime(filePath)).toBe(type)
  expect(mediaKindForMime(type.toUpperCase())).toBe(kind)
})
