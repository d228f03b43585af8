/*
 * Checks where the update feed address comes from, with a real `package.json` written into a
 * temporary folder that each test gets anew. The table pits manifests against environments; the
 * last test feeds the build metadata back as a manifest.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { desktopUpdateBuildMetadata, resolveUpdateFeedUrl } from './update-feed.ts'

let root: string

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'update-feed-'))
})

afterEach(() => rmSync(root, { recursive: true }))

/**
 * The spaces and capitals have to be gone before use: ` COS ` counts as `cos`, `Builds-1` as
 * `builds-1`.
 */
const bucket = {
  OBJECT_STORAGE_PROVIDER: ' COS ',
  OBJECT_STORAGE_BUCKET: 'Builds-1',
  OBJECT_STORAGE_REGION: 'north',
  QUILLSTEAD_OBJECT_STORAGE_DOMAIN: 'storage.test',
}
const storage = { OBJECT_STORAGE_PUBLIC_BASE_URL: ' https://files.test// ' }

// The number 7 is no address, so the storage setting wins. Bucket `b` fails because the host
// pattern needs at least two characters, and a platform of `/` is emptied and falls back to `mac`.
test.each([
  [{ desktop_update_base_url: 'https://a.test/x//' }, storage, 'https://a.test/x'],
  [{ quillsteadBuild: { desktopUpdateBaseUrl: 'https://b.test' } }, {}, 'https://b.test'],
  [{ desktopUpdateBaseUrl: 7 }, storage, 'https://files.test/desktop-updates/stable/mac'],
  ['broken', { DESKTOP_RELEASE_STORAGE_PUBLIC_BASE_URL: '' }, ''],
  [{}, bucket, 'https://builds-1.north.storage.test/desktop-updates/stable/mac'],
  [{}, { ...bucket, OBJECT_STORAGE_BUCKET: 'b' }, ''],
  [{}, { ...bucket, OBJECT_STORAGE_REGION: 'north/../evil' }, ''],
  [{}, { ...bucket, DESKTOP_RELEASE_STORAGE_PROVIDER: 'other' }, ''],
  [
    {},
    { ...storage, QUILLSTEAD_DESKTOP_UPDATE_CHANNEL: ' my beta! ', QUILLSTEAD_DESKTOP_UPDATE_PLATFORM: '/' },
    'https://files.test/desktop-updates/my-beta/mac',
  ],
])('with the manifest %j and %j the feed is %s', (manifest, env, expected) => {
  writeFileSync(join(root, 'package.json'), manifest === 'broken' ? '{' : JSON.stringify(manifest))
  expect(resolveUpdateFeedUrl(root, env)).toBe(expected)
})

test('a build that carries its metadata needs no environment afterwards', () => {
  writeFileSync(join(root, 'package.json'), JSON.stringify(desktopUpdateBuildMetadata(storage)))
  expect(resolveUpdateFeedUrl(root, {})).toBe('https://files.test/desktop-updates/stable/mac')
})
