/*
 * Checks how the folder of a site is found, which files a page may use from above it, and which
 * encoding and policy its answers carry. The folder tests put a set of paths, or a function over
 * it, in place of a disk, so only the walk up from the page is tried.
 */
import { expect, test } from 'vitest'
import { mayLieAbove, siteContentType, siteFolderOf, siteHeaders, siteMediaType } from './site-rules.ts'

/**
 * `app/package.json` marks `app` as source: a walk that comes up from `app/dist` or `app/drafts`
 * stops there and doesn't take its `index.html`.
 */
const FILES = new Set([
  'party/index.html',
  'party/about/team/index.html',
  'app/package.json',
  'app/index.html',
  'app/src/index.html',
  'app/dist/index.html',
  'app/dist/help/index.html',
])

test.each([
  ['notes.html', ''],
  ['letters/one.html', 'letters'],
  ['party/index.html', 'party'],
  ['party/about/team/index.html', 'party'],
  ['app/dist/help/index.html', 'app/dist'],
  ['app/index.html', 'app'],
  ['app/drafts/new.html', 'app/drafts'],
])('the site of %s lies in "%s"', async (page, folder) => {
  // The walk goes on past folders without an index: from `party/about/team` over `party/about` it
  // still reaches `party`.
  expect(await siteFolderOf(page, async (path) => FILES.has(path))).toBe(folder)
})

test('an index.html in the workspace itself makes one site of it, except for sources', async () => {
  const has = (path: string) => path === 'index.html' || FILES.has(path)
  expect(await siteFolderOf('party/about/us.html', has)).toBe('')
  expect(await siteFolderOf('app/dist/index.html', has)).toBe('app/dist')
  // The page's own folder may be a source and still be its site, but the walk ends there, before
  // the index of the workspace.
  expect(await siteFolderOf('app/index.html', has)).toBe('app')
})

test('a page finds what makes it up above its site, but no documents', () => {
  const above = (name: string, guessed = '') => mayLieAbove(siteMediaType(name, guessed))
  expect(
    ['us.JPG', 'a.css', 'a.js'].map((name, at) =>
      above(name, ['image/jpeg', 'text/css', 'application/javascript'][at]),
    ),
  ).toEqual([true, true, true])
  // The ending decides before the guess does, so a font that was guessed as plain bytes still
  // counts as one.
  expect(above('fonts/Inter.woff2', 'application/octet-stream')).toBe(true)
  expect(above('contract.pdf', 'application/pdf')).toBe(false)
  expect(above('list.json', 'application/json')).toBe(false)
})

test.each([
  ['a page of today', 'text/html', 'Größe', 'utf8', '; charset=utf-8'],
  ['one that is not what it says', 'text/html', '<meta charset="gb2312">性别', 'utf8', '; charset=utf-8'],
  ['an old page that tells', 'text/html', '<meta content="text/html; charset=x">Größe', 'latin1', ''],
  ['an old page that tells nothing', 'text/html', '<title>Größe</title>', 'latin1', '; charset=windows-1252'],
  ['what belongs to an old page', 'text/css', '/* Größe */', 'latin1', ''],
  ['a picture', 'image/png', 'ÿ', 'latin1', ''],
] as const)('the letters of %s are known', (_, type, text, written, encoding) => {
  // Valid UTF-8 wins over a wrong `<meta>`. Older bytes get a charset only if the page names none;
  // a stylesheet is left to the encoding of its page, and a picture returns before its bytes are
  // looked at.
  expect(siteContentType('file', type, Buffer.from(text, written))).toBe(type + encoding)
})

test('only a page with an origin loads its own files, and one that is said to be static runs nothing', () => {
  const policy = (hasOrigin: boolean, runsScripts: boolean) =>
    siteHeaders({ hasOrigin, runsScripts })['Content-Security-Policy']!
  expect(policy(true, true)).toContain("default-src 'self' data:")
  expect(policy(false, true)).not.toContain("'self'")
  // Without a `script-src` of their own, scripts fall under `default-src`, which allows them.
  expect(policy(true, true)).not.toContain('script-src')
  expect(policy(true, false)).toContain("script-src 'none'")
})
