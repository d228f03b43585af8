import { expect, test } from 'vitest'
import { fileKindFromMediaType, resolveFileIcon, type FileEvidence } from './file-kinds.ts'

test.each([
  ['text/csv; charset=utf-8', 'spreadsheet'],
  ['image/svg+xml', 'image'],
  ['text/x-markdown', 'markdown'],
  ['text/x-python', 'code'],
  ['application/atom+xml', 'code'],
  ['text/plain', 'document'],
  ['application/vnd.openxmlformats-officedocument.presentationml.presentation', 'presentation'],
  ['application/vnd.openxmlformats-officedocument.wordprocessingml.document', 'document'],
  ['application/x-start', 'archive'],
  ['application/octet-stream', undefined],
])('%s is shown as %s', (mediaType, kind) => {
  expect(fileKindFromMediaType(mediaType)).toBe(kind)
})

test.each<[FileEvidence, ReturnType<typeof resolveFileIcon>]>([
  [
    { fileName: 'Main.TS', mimeType: 'text/plain' },
    { kind: 'code', accent: 'blue' },
  ],
  [{ fileName: 'notes.md', type: 'document' }, { kind: 'document' }],
  [{ fileName: 'photos.zip', kind: 'folder', evidenceOrder: 'name-first' }, { kind: 'folder' }],
  [{ fileName: 'report.pdf', kind: 'document', evidenceOrder: 'name-first' }, { kind: 'pdf' }],
  [{ fileName: 'report.pdf', kind: 'document' }, { kind: 'document' }],
  [{ fileName: 'a.constructor', kind: 'file', mimeType: 'Audio/MPEG' }, { kind: 'audio' }],
  [{ fileName: 'Makefile', kind: 'file' }, { kind: 'generic' }],
])('%o gives %o', (evidence, icon) => {
  expect(resolveFileIcon(evidence)).toEqual(icon)
})
