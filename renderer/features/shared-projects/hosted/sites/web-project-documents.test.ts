/*
 * Starts from one small, valid project and changes a single thing at a time, so that each refusal
 * can be traced to that change. The document, source tree and site bundle below share their
 * entrypoint, routing, revision hash and page; changing one of these constants affects several
 * tests. Expected messages are parts of the real ones, since toThrow looks for a substring.
 */
import type { ContentRef } from '@quillstead/types/product-record'
import { expect, test } from 'vitest'
import { canonicalSafePath } from './canonical-safe-path.ts'
import { sharedMediaPolicy } from './shared-media-policy.ts'
import {
  parseWebProjectDocument,
  parseWebProjectSiteBundle,
  parseWebProjectSourceTree,
  verifyWebProjectClosure,
} from './web-project-documents.ts'

/**
 * The number decides both identity and hash: content(3) has an id ending in 000000000003 and a
 * hash of 64 threes. The remainder keeps the hash at 64 characters for numbers above 9.
 */
const content = (number: number, media_type = 'application/json'): ContentRef => ({
  content_id: `00000000-0000-4000-8000-${`${number}`.padStart(12, '0')}`,
  media_type,
  byte_length: '5',
  sha256: `${number % 10}`.repeat(64),
})
const HASH = 'a'.repeat(64)
/**
 * Carries what a ready build needs, which is why switching only the status makes the other states
 * contradict it.
 */
const built = { profile: 'static', status: 'ready', runtime_release_ref: 'r1', built_at: '2026-12-27T06:00:00Z' }
const document = {
  schema_version: 'quillstead.web-application.v1',
  subtype: 'web_project',
  source_tree_ref: content(1),
  site_bundle_ref: content(2),
  source_revision_hash: HASH,
  build: built,
  entrypoint: 'index.html',
  routing: { mode: 'spa', fallback: 'index.html' },
  preview_profile: 'static_safe',
}
/**
 * Used by the source file and by the site file, so the closure has three members, 1, 2 and 3, and
 * not four.
 */
const page = content(3, 'text/html')
const sourceFile = { path: 'index.html', kind: 'text', media_type: 'text/html', content_ref: page, executable: false }
const sourceTree = {
  schema_version: 'quillstead.web-source-tree.v1',
  files: [sourceFile],
  entrypoint: 'index.html',
  build_profile: 'static',
}
const siteFile = { path: 'index.html', media_type: 'text/html', content_ref: page, cache_policy: 'entry-no-cache' }
const siteBundle = {
  schema_version: 'quillstead.web-site-bundle.v1',
  files: [siteFile],
  entrypoint: 'index.html',
  routing: document.routing,
  source_revision_hash: HASH,
  build_receipt: { engine: 'static', runtime_release_ref: 'r1', diagnostics_hash: HASH },
}

/**
 * Returns a function because toThrow has to make the call itself. Parsing happens inside it as
 * well, so a changed site must still be well formed to reach the comparison.
 */
function verify({ dependencies = [content(1), content(2), page], site = {}, root = content(9) } = {}) {
  return () =>
    verifyWebProjectClosure({
      document: parseWebProjectDocument(document),
      sourceTree: parseWebProjectSourceTree(sourceTree),
      siteBundle: parseWebProjectSiteBundle({ ...siteBundle, ...site }),
      rootContentRef: root,
      dependencyRefs: dependencies,
    })
}

test('a project is whole when its artifact depends on exactly what it is made of', () => {
  expect(verify()).not.toThrow()
  expect(verify({ dependencies: [content(1), content(2)] })).toThrow('dependency closure is not exact')
  expect(verify({ dependencies: [content(1), content(2), page, content(4)] })).toThrow('closure is not exact')
  // Same id and same number of dependencies, so only the comparison of whole references can notice
  // the different hash.
  const other = { ...page, sha256: HASH }
  expect(verify({ dependencies: [content(1), content(2), other] })).toThrow('dependency closure is not exact')
  // The page is also a dependency here, and the check of the root runs before the one for
  // exactness.
  expect(verify({ root: page })).toThrow('root document is included in its dependencies')
  expect(verify({ site: { source_revision_hash: 'b'.repeat(64) } })).toThrow('document and site bundle facts disagree')
})

// The last case fails while the status is read, the others in the check of the status against the
// remaining fields. Undefined counts as missing, so the first case is a ready build without its
// time.
test.each([
  ['ready', { built_at: undefined }, 'ready requires'],
  ['not_built', {}, 'not_built has build output fields'],
  ['building', {}, 'building has terminal output fields'],
  ['failed', {}, 'failed requires diagnostics'],
  ['cancelled', {}, 'cancelled cannot have built_at'],
  ['lost', {}, 'build.status has an unknown value'],
])('a build that is %s says so throughout', (status, changes, message) => {
  expect(() => parseWebProjectDocument({ ...document, build: { ...built, status, ...changes } })).toThrow(message)
})

// Checks of single files run before the search for the entrypoint. That is why 'index.png' is
// reported for its binary extension, and only 'main.html', a valid file, gets as far as the
// missing entrypoint.
test.each([
  [{ executable: true }, 'files[0].executable must be false'],
  [{ executable: undefined }, 'files[0].executable must be false'],
  [{ kind: 'binary' }, 'files[0].kind does not match ContentRef'],
  [{ path: 'index.png' }, 'files[0].path does not match ContentRef'],
  [{ media_type: 'text/css' }, 'files[0].media_type does not match ContentRef'],
  [{ path: 'main.html' }, 'source tree entrypoint is missing'],
])('a source file with %j is refused', (changes, message) => {
  const files = [{ ...sourceFile, ...changes }]
  expect(() => parseWebProjectSourceTree({ ...sourceTree, files })).toThrow(message)
})

test('a site begins with a page that is never kept, and has each path once', () => {
  const parse = (...files: object[]) => parseWebProjectSiteBundle({ ...siteBundle, files })
  expect(() => parse({ ...siteFile, cache_policy: 'immutable' })).toThrow('must be no-cache HTML')
  // Both paths become 'index.html' in lower case, so they count as one.
  expect(() => parse(siteFile, { ...siteFile, path: 'INDEX.html' })).toThrow('files has a path twice')
})

// Among these are a decomposed letter that NFC would change, a reserved folder in other case, and
// a path one byte over the limit of 512. The pattern fits both messages of canonicalSafePath.
test.each(['a//b', './a', 'a/..', '/a', 'a/', 'a\\b', 'a\tb', 'e\u0301', 'a/.Git/config', '', 'a'.repeat(513), 1])(
  'the path %j is refused',
  (path) => expect(() => canonicalSafePath(path, 'files[1].path')).toThrow(/^files\[1\]\.path is not a canonical/),
)

test('a media type with parameters has the policy of its type, and an unknown one that of any file', () => {
  expect(sharedMediaPolicy('Text/HTML; charset=utf-8')).toMatchObject({ preview: 'application' })
  expect(sharedMediaPolicy('font/woff2')).toEqual({
    representation: 'binary',
    authoring: { kind: 'replace_only' },
    preview: 'none',
    maximumBytes: 10 * 1024 * 1024,
    extensions: [],
  })
})
