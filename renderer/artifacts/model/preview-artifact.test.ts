/*
 * Tests the rules by which artifacts get a name, a kind and an editor, and by which they may be
 * shared or shown. Runtime artifacts come from one builder and go through
 * previewArtifactFromRuntimeArtifact; the result is compared, or handed on to
 * canShareRuntimeArtifact. The helpers for paths, editors and previewable files are called
 * directly with plain values.
 */
import { NATIVE_MANIFEST_MEDIA_TYPE } from '@quillstead/artifact-contract/media-types'
import type { ArtifactKind, ProductArtifact } from '@quillstead/types/artifacts'
import { expect, test } from 'vitest'
import {
  displayTitleOfArtifact,
  extensionOfArtifact,
  fileNameOfPath,
  relativePathOfArtifact,
} from './artifact-paths.ts'
import { chooseEditor } from './editor-choice.ts'
import { canShareRuntimeArtifact, previewArtifactFromRuntimeArtifact } from './preview-artifact.ts'
import { isPreviewableArtifactFile } from './previewable-file.ts'

/**
 * Builds an artifact with a conversation and no workspace, as the conversion demands. byte_length
 * is a string, so a test can give lengths that no number holds exactly.
 */
function runtimeArtifact(kind: ArtifactKind, title: string, media_type: string, byte_length = '5'): ProductArtifact {
  const content_ref = { content_id: 'content', media_type, byte_length, sha256: '' }
  return {
    artifact_id: 'artifact',
    conversation_id: 'conversation',
    origin: 'runtime',
    kind,
    lifecycle: 'published',
    current_version: '2',
    title,
    created_at: '',
    updated_at: '',
    current_version_view: {
      artifact_version_id: 'version',
      artifact_id: 'artifact',
      version: '2',
      content_ref,
      dependency_refs: [],
      content_hash: '',
      committed_at: '',
    },
  }
}

test.each([
  ['note', 'Quarterly review', 'text/markdown; charset=utf-8', 'Quarterly review.md', 'text'],
  ['note', 'notes/plan.final.MD', 'text/markdown', 'plan.final.MD', 'text'],
  ['note', 'Colours', 'application/json', 'Colours.md', 'text'],
  ['presentation', 'Plans', 'application/vnd.quillstead.presentation-manifest+json', 'Plans.pptx', 'file'],
  ['image', 'Sunset', 'application/json', 'Sunset', 'image'],
  ['file', ' ', 'text/csv', 'Quillstead 产出物.csv', 'text'],
] as const)('names the %s "%s"', (kind, title, mediaType, fileName, shownAs) => {
  const shown = previewArtifactFromRuntimeArtifact(runtimeArtifact(kind, title, mediaType), { id: 'workspace' })
  expect(shown).toMatchObject({ title: fileName, kind: shownAs })
  expect(shown.path).toBe(`quillstead-runtime-artifact://artifact/v2/${encodeURIComponent(fileName)}`)
})

test('shows only what belongs to a conversation, and shares only notes and presentations', () => {
  // 2^64 - 1 is beyond the safe integers, so the size falls back to 0 instead of a rounded number.
  const note = runtimeArtifact('note', 'A', 'text/markdown', String(2n ** 64n - 1n))
  const show = (artifact: ProductArtifact) => previewArtifactFromRuntimeArtifact(artifact, { id: 'workspace' })
  expect(show(note).size).toBe(0)
  expect(() => show({ ...note, workspace_id: 'w' })).toThrow('requires a Conversation source')
  expect(canShareRuntimeArtifact(show(note))).toBe(true)
  // A failed artifact counts as missing, and that alone rules out sharing.
  expect(canShareRuntimeArtifact(show({ ...note, lifecycle: 'failed' }))).toBe(false)
  expect(canShareRuntimeArtifact(show({ ...note, kind: 'file' }))).toBe(false)
  const deckOf = (mediaType: string) => runtimeArtifact('presentation', 'Deck', mediaType)
  expect(canShareRuntimeArtifact(show(deckOf('application/json')))).toBe(true)
  expect(canShareRuntimeArtifact(show(deckOf(NATIVE_MANIFEST_MEDIA_TYPE)))).toBe(true)
})

test('chooses how a file is edited, by its name first', () => {
  const choices = [
    ['MD', '', 'markdown', 'markdown'],
    ['json5', '', 'structured-text', 'json'],
    ['yml', '', 'structured-text', 'auto'],
    ['rs', '', 'code', 'auto'],
    ['log', '', 'plain-text', 'text'],
    ['', 'text/plain; charset=utf-8', 'plain-text', 'text'],
    ['', 'application/vnd.a+json', 'structured-text', 'json'],
  ]
  for (const [extension = '', mimeType = '', kind, sourceLanguage] of choices) {
    expect(chooseEditor({ extension, mimeType }), extension || mimeType).toMatchObject({ kind, sourceLanguage })
  }
  expect(chooseEditor({ extension: 'pdf', mimeType: 'application/pdf' })).toBeUndefined()
})

test('reads names off paths of every system', () => {
  expect(['', '/', 'a\\b//c.txt/'].map(fileNameOfPath)).toEqual(['artifact', 'artifact', 'c.txt'])
  expect(extensionOfArtifact({ title: 'a.CSV', path: '/data/file' })).toBe('csv')
  // The title has no ending, so the path is asked; the dot in the folder "a.b" doesn't count.
  expect(extensionOfArtifact({ title: 'Makefile', path: 'C:\\a.b\\file.md' })).toBe('md')
  expect(displayTitleOfArtifact({ title: ' ', path: '/a/b.txt' })).toBe('b.txt')
  expect(relativePathOfArtifact({ path: 'C:\\work\\a\\b.txt' }, { path: 'C:/work/' })).toBe('a/b.txt')
  // Starting with the same letters isn't enough: "/workshop" doesn't lie in "/work", so the path
  // comes back whole.
  expect(relativePathOfArtifact({ path: '/workshop/a' }, { path: '/work' })).toBe('/workshop/a')
})

test('never tries to show programs and archives, but files that nobody knows', () => {
  const show = (title: string, mimeType = '', kind = 'file') =>
    isPreviewableArtifactFile({ title, path: title, mimeType, kind })
  // text/plain would be enough for an unknown name, but these endings are refused before the type
  // is looked at.
  expect(['a.zip', 'a.exe', 'a.doc'].map((title) => show(title, 'text/plain'))).toEqual([false, false, false])
  expect(['a.md', 'a.pdf', 'a.xyz', 'a'].map((title) => show(title))).toEqual([true, true, true, true])
  expect(show('a.xlsm', 'application/vnd.ms-excel.sheet.macroEnabled.12')).toBe(true)
  // Neither "xyz" nor the tar type speaks for a preview, so the first is refused. The second
  // passes by its kind, which is trimmed and put in lower case.
  expect([show('a.xyz', 'application/x-tar'), show('a.xyz', 'application/x-tar', 'Text ')]).toEqual([false, true])
})
