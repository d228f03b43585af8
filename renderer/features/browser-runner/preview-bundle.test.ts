/*
 * Tests the checks on a preview bundle, and the bundle made from a directory snapshot. One valid
 * bundle with a single 12-byte page is the base, and the cases for `validatePreviewBundle` each
 * replace one field of it, so a refusal can be traced to that field. `verifyPreviewBundle` is then
 * tried with absent and with altered bytes. The last test follows a lazy file from its descriptor
 * in the bundle to the bytes that `readResource` gives.
 */
import type { ContentRef } from '@quillstead/types/product-record'
import type { FileReference } from '@quillstead/types/file-reference'
import { expect, test, vi } from 'vitest'
import { createDirectoryPreviewBundle } from './directory-preview-bundle.ts'
import { newPreviewSession, validatePreviewBundle, verifyPreviewBundle, type PreviewBundle } from './preview-bundle.ts'
import { fileOf } from './runner-job.fixture.ts'

const MIB = 1024 * 1024
const page = await fileOf('index.html', '<p>Hello</p>', 'text/html')
const lazy = { ...page, bytes: undefined }
/**
 * The entrypoint has a capital and the file's path has none, so the unchanged bundle also shows
 * that the two are matched regardless of case.
 */
const bundle: PreviewBundle = {
  ...newPreviewSession(60_000),
  entrypoint: 'Index.html',
  sourceRevisionHash: 'a'.repeat(64),
  previewProfile: 'static-safe',
  routing: { mode: 'multi-page' },
  files: [page],
}
/**
 * The bundle then ends exactly 3,600,000 ms ahead, the longest lifetime allowed. One millisecond
 * more is refused, and so is an end equal to `now`.
 */
const now = bundle.expiresAt - 3_600_000
/**
 * These files carry no bytes, so their sizes don't count towards the 100 MiB of inline bytes: 1024
 * files of 1 MiB pass. Index 0 is `index.html` because the entrypoint must be found.
 */
const many = (count: number, byteLength: number) =>
  Array.from({ length: count }, (_, index) => ({ ...lazy, path: index ? `${index}` : 'index.html', byteLength }))

test.each<[case_: string, changes: Partial<PreviewBundle>]>([
  ['ends in exactly an hour', {}],
  ['has large files that nobody may ever ask for', { files: many(1024, MIB) }],
  ['shows one page at all addresses', { routing: { mode: 'spa', fallback: 'INDEX.html' } }],
])('takes a site that %s', (_case, changes) => {
  expect(() => validatePreviewBundle({ ...bundle, ...changes }, now)).not.toThrow()
})

test.each<[code: string, changes: Partial<PreviewBundle>]>([
  ['preview_capability_invalid', { capabilityKey: 'a' }],
  ['preview_expiry_invalid', { expiresAt: now }],
  ['preview_expiry_invalid', { expiresAt: bundle.expiresAt + 1 }],
  ['preview_file_limit', { files: [] }],
  ['preview_file_limit', { files: many(1025, 1) }],
  ['preview_path_duplicate', { files: [page, { ...lazy, path: 'INDEX.HTML' }] }],
  ['preview_file_invalid', { files: [{ ...page, byteLength: 1 }] }],
  [
    'preview_bytes_limit',
    { files: many(2, 51 * MIB).map((file) => ({ ...file, bytes: new Uint8Array(file.byteLength) })) },
  ],
  ['preview_entrypoint_missing', { entrypoint: 'a.html' }],
  ['preview_fallback_missing', { routing: { mode: 'spa', fallback: 'a.html' } }],
])('refuses a site: %s', (code, changes) => {
  // The case with 51 MiB files gives them arrays of just their declared length, or
  // `preview_file_invalid` would come first; together they hold 102 MiB.
  expect(() => validatePreviewBundle({ ...bundle, ...changes }, now)).toThrow(expect.objectContaining({ code }))
})

test('looks at the bytes that are there', async () => {
  await expect(verifyPreviewBundle({ ...bundle, files: [lazy] })).resolves.toBeUndefined()
  // Reversed bytes keep their length, so the descriptor passes and the digest is what fails.
  const changed = { ...page, bytes: page.bytes.toReversed() }
  await expect(verifyPreviewBundle({ ...bundle, files: [changed] })).rejects.toThrow('do not match their hash')
})

test('a page is shown with the files beside it, which are read when they are wanted', async () => {
  const file_ref = { conversation_id: 'c', scope: 'work' } as FileReference
  const content: ContentRef = { content_id: '1', media_type: 'text/html', byte_length: '12', sha256: page.sha256 }
  const tree = {
    revision: 'b'.repeat(64),
    entrypoint: 'index.html',
    files: [{ path: 'index.html', file_ref, content }],
  }
  // A copy, because the reader's array is filled with zeros after use and `page.bytes` is still
  // needed for the comparison.
  const kept = page.bytes.slice()
  const readContent = vi.fn(async () => kept)
  const preview = createDirectoryPreviewBundle({ readContent }, { file_tree: tree })
  expect(preview.bundle.files).toEqual([{ ...describe(page) }])

  const { signal } = new AbortController()
  await expect(preview.readResource('other.html', signal)).rejects.toThrow('预览资源不在目录快照中')
  expect(readContent).not.toHaveBeenCalled()
  expect(await preview.readResource('index.html', signal)).toEqual(page.bytes)
  expect(readContent).toHaveBeenCalledWith({ conversation_id: 'c' }, file_ref, content, { signal })
  expect(kept.every((byte) => byte === 0)).toBe(true)
  expect(() => createDirectoryPreviewBundle({ readContent }, { file_tree: null })).toThrow()
})

function describe({ bytes: _bytes, ...file }: typeof page) {
  return file
}
