/*
 * Tests the rules for skills, their files and their archives. Most refusals start from a sound
 * object or archive and change one thing, so that the expected field or reason points to one rule.
 * Archives are zipped in memory and read back.
 */
import { zipSync } from 'fflate'
import { expect, test } from 'vitest'
import { packSkill, readSkillArchive } from './skill-archive.ts'
import {
  isSkillRef,
  validateRuntimeSkillItem,
  validateSkillResource,
  validateSkillResources,
} from './skill-contract.ts'

/**
 * Saved but not installed, so that setting enabled alone already breaks the rules of availability.
 */
const ITEM = {
  skillId: '01982f80-0000-7000-8000-000000000001',
  skillRef: 'notes.outline@2',
  title: 'Outline',
  description: 'Outlines notes',
  whenToUse: 'For notes',
  origin: 2,
  trust: 4,
  version: 2n,
  pointerVersion: 1n,
  saved: true,
  installed: false,
  enabled: false,
  mutable: true,
  requiredTools: ['read_file@1'],
  optionalTools: [],
}
const RESOURCE = {
  path: 'references/a.md',
  mediaType: 'text/markdown',
  byteLength: 3n,
  sha256: '0'.repeat(64),
  role: 2,
  modelReadable: true,
}

test('a sound skill is taken with numbers as text', () => {
  expect(validateRuntimeSkillItem(ITEM)).toMatchObject({ origin: 'local', version: '2', pointerVersion: '1' })
})

// Each row names the field in the message and the members that replace those of ITEM. 4294967296
// is one above the highest version, and "notes@7" is a valid reference that disagrees with version
// 2.
test.each([
  ['skillId', { skillId: ITEM.skillId.replace('7000', '9000') }],
  ['versionedKey', { skillRef: 'Notes@2' }],
  ['versionedKey', { skillRef: 'notes@4294967296' }],
  ['counter', { version: 0n }],
  ['version', { skillRef: 'notes@7' }],
  ['origin', { origin: 8 }],
  ['boolean', { saved: 1 }],
  ['availability', { enabled: true }],
  ['availability', { pointerVersion: undefined }],
  ['availability', { origin: 1, installed: true, enabled: true, mutable: false }],
  ['title', { title: ' ' }],
  ['tool references', { requiredTools: ['a@1', 'a@1'] }],
])('a skill is refused for its %s: %o', (field, part) => {
  expect(() => validateRuntimeSkillItem({ ...ITEM, ...part })).toThrow(`violates Skill ${field}`)
})

// Role 3 fails because modelReadable stays true from RESOURCE. The digest of capital letters has
// the right length but the wrong case.
test.each([
  ['resource.path', { path: 'a/../b' }],
  ['resource.path', { path: String.raw`a\b` }],
  ['resource.disclosure', { role: 3 }],
  ['resource.disclosure', { modelReadable: false }],
  ['resource.byteLength', { byteLength: 16 * 1024 * 1024 + 1 }],
  ['resource.sha256', { sha256: 'A'.repeat(64) }],
])('a file is refused for its %s: %o', (field, part) => {
  expect(() => validateSkillResource({ ...RESOURCE, ...part })).toThrow(`violates Skill ${field}`)
})

test('a list of files names each path once', () => {
  expect(validateSkillResources([RESOURCE])).toHaveLength(1)
  // Each entry is valid by itself; only the check of the whole list refuses the pair.
  expect(() => validateSkillResources([RESOURCE, RESOURCE])).toThrow('Skill resources')
})

test('references end at 192 characters', () => {
  expect([190, 191].map((length) => isSkillRef(`${'a'.repeat(length)}@1`))).toEqual([true, false])
})

const text = (value: string): Uint8Array<ArrayBuffer> => new TextEncoder().encode(value) as Uint8Array<ArrayBuffer>
const SKILL = text('---\nname: Quotes\ndescription: "Compares quotes"\n---\nRead them all.')

test('an archive is read without the folder around it, and what systems add', () => {
  // The copy under __MACOSX has to go first, or "quotes/" wouldn't be around every file and would
  // stay.
  const archive = zipSync({ 'quotes/SKILL.md': SKILL, 'quotes/a/b.txt': text('b'), '__MACOSX/quotes/SKILL.md': SKILL })
  const { files, frontMatter } = readSkillArchive(archive)
  // Sorted by character code, which puts capital letters before small ones.
  expect([...files.keys()]).toEqual(['SKILL.md', 'a/b.txt'])
  expect(frontMatter).toEqual({ name: 'Quotes', description: 'Compares quotes' })
  expect([...readSkillArchive(packSkill(files)).files]).toEqual([...files])
})

test('a colon in a description costs nothing', () => {
  // The second colon makes this invalid YAML, so the lines are read one by one and split at their
  // first colon.
  const { frontMatter } = readSkillArchive(zipSync({ 'SKILL.md': text('---\ndescription: Use it: always\n---\nDo.') }))
  expect(frontMatter).toEqual({ description: 'Use it: always' })
})

test('a front matter that would take long to parse is passed over', () => {
  // Longer than the 32768 characters that are parsed, but below the 1 MiB allowed for
  // instructions, so the file itself is accepted.
  const endless = text(`---\na: ${'['.repeat(500_000)}\n---\nDo.`)
  expect(readSkillArchive(zipSync({ 'SKILL.md': endless })).frontMatter).toEqual({})
})

/**
 * Empty files, so that their number breaks the limit of 512 and not their size.
 */
const many = Object.fromEntries(Array.from({ length: 600 }, (_, index) => [`${index}`, new Uint8Array()]))

// The 17 MiB of zeros shrink to little in the archive, so this row is about unpacked size.
test.each([
  ['archive_unreadable', () => text('no archive')],
  ['archive_too_large', () => zipSync({ 'SKILL.md': SKILL, zeros: new Uint8Array(17 * 1024 * 1024) })],
  ['archive_too_large', () => zipSync({ 'SKILL.md': SKILL, ...many }, { level: 0 })],
  ['unsafe_path', () => zipSync({ 'SKILL.md': SKILL, '../x': SKILL })],
  ['unsafe_path', () => zipSync({ 'SKILL.md': SKILL, '/etc/x': SKILL })],
  ['path_twice', () => zipSync({ 'SKILL.md': SKILL, 'skill.md': SKILL })],
  ['path_twice', () => zipSync({ 'SKILL.md': SKILL, a: SKILL, 'a/b': SKILL })],
  ['path_twice', () => twice()],
  ['no_instructions', () => zipSync({ 'README.md': SKILL })],
  ['instructions_unreadable', () => zipSync({ 'SKILL.md': new Uint8Array([0xff, 0xfe]) })],
])('an archive is refused: %s', (reason, archive) => {
  expect(() => readSkillArchive(archive())).toThrow(expect.objectContaining({ reason }))
})

/** Two entries of one name, which no packer writes by itself. */
function twice(): Uint8Array {
  // Object keys are unique, so the second b.txt is packed as c.txt and renamed afterwards.
  const archive = zipSync({ 'SKILL.md': SKILL, 'b.txt': text('1'), 'c.txt': text('2') })
  // Latin-1 maps each byte to one character and back. The new name is as long as the old, so the
  // offsets in the archive still hold, and replaceAll reaches both places where ZIP keeps a name.
  return Buffer.from(Buffer.from(archive).toString('latin1').replaceAll('c.txt', 'b.txt'), 'latin1')
}
