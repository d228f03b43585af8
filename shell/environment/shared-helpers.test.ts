/*
 * Checks the shared helpers against literal values, a real temporary directory and an in-memory
 * database.
 */
import { mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { describe, expect, it } from 'vitest'
import {
  ensureDirectoryPath,
  fileIdentityFromStat,
  isChildPathInside,
  normalizeSlug,
  sqliteAll,
} from './shared-helpers.ts'

// '/a/bc' begins with the text '/a/b', so only a comparison that includes the separator tells them
// apart. The parent '/' already ends with one.
it.each([
  { child: '/a/b', parent: '/a/b', inside: true },
  { child: '/a/b/c', parent: '/a/b/', inside: true },
  { child: '/a/bc', parent: '/a/b', inside: false },
  { child: '/a/b/../c', parent: '/a/b', inside: false },
  { child: '/a', parent: '/', inside: true },
])('$child inside $parent: $inside', ({ child, parent, inside }) => {
  expect(isChildPathInside(child, parent)).toBe(inside)
})

// '???' becomes a single '-', which is stripped as an edge hyphen, so the empty rest gives way to
// the fallback 'agent'.
it.each([
  { value: '  My Agent!!  ', slug: 'my-agent' },
  { value: '???', slug: 'agent' },
  { value: 'a'.repeat(60), slug: 'a'.repeat(48) },
])('makes the slug $slug', ({ value, slug }) => {
  expect(normalizeSlug(value)).toBe(slug)
})

it('identifies files, not directories', () => {
  const status = (directory: boolean) => ({ dev: 5, ino: 42n, isDirectory: () => directory })
  expect(fileIdentityFromStat(status(false))).toBe('5:42')
  expect(fileIdentityFromStat(status(true))).toBe('')
  // Without an inode the result is empty, not '5:undefined', which different files would share.
  expect(fileIdentityFromStat({ dev: 5, isDirectory: () => false })).toBe('')
})

describe('ensureDirectoryPath', () => {
  it('moves a file in the way aside and leaves linked directories alone', async () => {
    const folder = await mkdtemp(path.join(tmpdir(), 'shared-helpers-'))
    try {
      await ensureDirectoryPath(path.join(folder, 'real'))
      // The 'junction' type matters only on Windows, where it needs no special privilege; other
      // platforms ignore it.
      await symlink(path.join(folder, 'real'), path.join(folder, 'link'), 'junction')
      await writeFile(path.join(folder, 'real', 'notes'), 'kept')
      // The walk follows 'link' as a directory, renames the file 'notes', then creates 'notes' and
      // 'today' in its place.
      await ensureDirectoryPath(path.join(folder, 'link', 'notes', 'today'))

      const entries = (await readdir(path.join(folder, 'real'))).toSorted()
      expect(entries).toEqual(['notes', expect.stringMatching(/^notes\.invalid-\d+-[0-9a-f]{8}$/)])
      expect(await readFile(path.join(folder, 'real', entries[1] ?? ''), 'utf8')).toBe('kept')
    } finally {
      await rm(folder, { recursive: true, force: true })
    }
  })
})

// `prepare` throws synchronously on the unknown table; being async, `sqliteAll` delivers that as a
// rejected promise.
it('turns a failing query into a rejection', async () => {
  using db = new DatabaseSync(':memory:')
  expect(await sqliteAll(db, 'select ? + 1 as sum', [41])).toEqual([{ sum: 42 }])
  await expect(sqliteAll(db, 'select * from nowhere')).rejects.toThrow('no such table')
})
