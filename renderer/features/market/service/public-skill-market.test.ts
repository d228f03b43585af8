/*
 * Tests how published listings are read and how the public market installs from them. `openMarket`
 * builds a market on mocked dependencies and hands these back, so that a test can inspect the
 * calls or replace a step. Its `recordEvent` rejects each time, which means that every successful
 * installation here also shows that failed counting does no harm.
 */
import { expect, test, vi } from 'vitest'
import { publicSkillFiles, publicSkillItem, publicSkillRuntimeName } from './public-skill-item.ts'
import { createPublicSkillMarket } from './public-skill-market.ts'
import type { SkillListing, SkillPackageRecord } from './skill-market-api.ts'

/**
 * It has no runtime name, so installing it has to ask `getSkill` for the details.
 */
const listing: SkillListing = { id: 'l1', display_name: 'Quotes', current_version_id: 'v1' }
const archive = { filePath: '/tmp/quotes.zip', fileName: 'quotes.zip', size: 1, sha256: 'aa' }
const imported = { imported: true, name: 'quotes', displayName: 'Quotes', sourceArchive: archive.filePath } as const
const found = { package_url: 'https://skills.test/quotes.zip', version_id: 'v1', version: '1' }

/**
 * The changes are laid over the package record `found`; `detail` is what `getSkill` answers.
 * Setting `owner.hasLeft` later makes the market's next owner check throw.
 */
function openMarket(changes: Partial<SkillPackageRecord> = {}, detail = listing) {
  const owner = { hasLeft: false }
  const api = {
    listCategories: async () => [],
    listSkills: async () => [listing],
    getSkill: vi.fn(async (_id: string) => detail),
    getPackage: vi.fn(async (_id: string) => ({ ...found, ...changes }) as SkillPackageRecord),
    recordEvent: vi.fn(async (_event: object) => Promise.reject(new Error('Nobody counts'))),
  }
  const download = vi.fn(async (_request: object) => archive)
  const importArchive = vi.fn(async (_archive: object) => imported)
  const market = createPublicSkillMarket(
    () => {
      if (owner.hasLeft) throw new Error('Skill Market owner has retired')
    },
    { api, download, importArchive },
  )
  return { market, api, download, importArchive, owner }
}

test('an installation is known again by its place in the market, and fails by nothing that is only counted', async () => {
  const { market, api, download, importArchive } = openMarket({ content_hash: 'aa', filename: 'quotes.zip' })
  // With neither identifier nor listing, the id 'public:l1' is all that is left to find 'l1' by.
  const skill = { ...publicSkillItem(listing), identifier: '', raw: null }
  expect(await market.install({ skill })).toBe(imported)
  expect(api.getSkill).toHaveBeenCalledWith('l1')
  // No size was given, so `maxBytes` is undefined, which `toEqual` treats like a missing field.
  expect(download.mock.calls[0]![0]).toEqual({ url: found.package_url, filename: 'quotes.zip', sha256: 'aa' })
  expect(importArchive).toHaveBeenCalledWith({
    archivePath: archive.filePath,
    source: 'marketplace',
    sourceRef: 'quillstead-marketplace:l1:v1',
    publisherRef: 'quillstead-marketplace',
    expectedArchiveSha256: 'aa',
  })
  await market.recordView(skill)
  expect(api.recordEvent.mock.calls.map(([event]) => event)).toEqual([
    expect.objectContaining({ skill_id: 'l1', event_type: 'install', success: true }),
    expect.objectContaining({ skill_id: 'l1', event_type: 'view' }),
  ])
})

// 10 + 1024 is below one MiB, so the minimum of 1,048,576 holds; 2,000,000 + 1024 is above it and
// counts itself. A size of 0 is taken as unknown, like a missing one.
test.each([
  [undefined, undefined],
  [0, undefined],
  [10, 1_048_576],
  [2_000_000, 2_001_024],
])('a package of %s bytes may have %s', async (size, maxBytes) => {
  const { market, download } = openMarket({ size_bytes: size })
  await market.install({ skill: publicSkillItem(listing) })
  expect(download.mock.calls[0]![0]).toMatchObject({ maxBytes })
})

test('whoever leaves while a skill is downloaded gets nothing more', async () => {
  const { market, download, importArchive, owner } = openMarket()
  // The owner leaves while the download is under way. It still succeeds, and only the check before
  // the import stops the rest.
  download.mockImplementation(async () => {
    owner.hasLeft = true
    return archive
  })
  await expect(market.install({ skill: publicSkillItem(listing) })).rejects.toThrow('owner has retired')
  expect(importArchive).not.toHaveBeenCalled()
})

// In turn: the listing goes before its version and is trimmed, a blank name ends the search, a
// version given as text neither disturbs the listing's name nor lets `latest_version` step in, and
// an empty manifest name is passed over.
test.each<[string, object]>([
  ['quotes', { runtimeName: ' quotes ', current_version: { runtime_name: 'other' } }],
  // What is there decides, even if it says nothing.
  ['', { runtime_name: '  ', runtimeName: 'quotes' }],
  ['quotes', { current_version: 'v1', latest_version: { runtime_name: 'other' }, runtime_name: 'quotes' }],
  ['', { current_version: 'v1', latest_version: { runtime_name: 'other' } }],
  ['quotes', { latest_version: { manifest_json: { name: '', skill_name: 'quotes' } } }],
])('the agent knows as %j what is published as %j', (name, fields) => {
  expect(publicSkillRuntimeName({ ...listing, ...fields })).toBe(name)
})

// This listing names no version in either place, hence nothing to install.
test('a listing tells what there is to install, and what to read before', () => {
  const { capabilities, category, tags } = publicSkillItem({ id: 'l2', category: { slug: 'money' }, tags: [' a ', ''] })
  expect([capabilities.canInstall, category, tags]).toEqual([false, 'money', ['a']])
  expect(publicSkillFiles(listing)).toEqual([])
  // 17 bytes: two for 'é', one for the line break and 14 for the rest. The words 'more lines)'
  // mark it as cut.
  const preview = 'é\n(3 more lines)'
  expect(publicSkillFiles({ ...listing, current_version: { skill_md_preview: preview } })).toEqual([
    { path: 'SKILL.md', content: preview, truncated: true, isBinary: false, size: 17 },
  ])
  // The binary file loses its content, and the empty record shows what stands in for each missing
  // field.
  const files = [{ path: 'a.png', content: 'x', is_binary: true }, {}]
  expect(publicSkillFiles({ ...listing, current_version: { preview_files: files } })).toEqual([
    { path: 'a.png', content: '', truncated: false, isBinary: true, size: 0 },
    { path: 'file', content: '', truncated: false, isBinary: false, size: 0 },
  ])
})
