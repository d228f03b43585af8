/*
 * Covers two separate matters: which plug-in a skill's marker file names, tried with real files in
 * a temporary folder, and whether a gateway's reported capabilities meet the marketplace contract.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import {
  assertMarketplaceGatewayCompatibility,
  MARKETPLACE_AUTHORING_CAPABILITIES,
  MARKETPLACE_CONTRACT_VERSION,
  MARKETPLACE_RUNTIME_CAPABILITIES,
  marketplaceGatewayCompatibility,
} from './marketplace-runtime-contract.ts'
import {
  LEGACY_TAVEL_PLUGIN_SKILL_MARKER,
  QUILLSTEAD_PLUGIN_SKILL_MARKER,
  readQuillsteadPluginSkillOwnership,
} from './plugin-skill-ownership.ts'

/**
 * The spaces around the id have to be gone from the result, and the missing version has to come
 * out as an empty text.
 */
const older = JSON.stringify({ pluginId: ' figma ', skillName: 'review' })
const ownership = { ownerType: 'quillstead_plugin', ownerId: 'figma', skillName: 'review' }

// The columns are the title, the present marker, the older marker and the result; null means that
// the file isn't written. In the row with both, `{}` would give null if it were read, so version
// '2' proves that the present marker wins. The last two rows show that a faulty present marker
// doesn't fall back to the older one.
test.each<[string, string | null, string | null, object | null]>([
  ['no marker', null, null, null],
  ['a marker of an older release', null, older, { ...ownership, version: '' }],
  [
    'both',
    JSON.stringify({ pluginId: 'figma', skillName: 'review', version: 2 }),
    '{}',
    { ...ownership, version: '2' },
  ],
  ['a present marker without a skill', JSON.stringify({ pluginId: 'figma', skillName: ' ' }), older, null],
  ['a damaged present marker', '{', older, null],
])('%s tells which plug-in has a skill', async (_, present, legacy, expected) => {
  const folder = await mkdtemp(path.join(tmpdir(), 'skill-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  if (present !== null) await writeFile(path.join(folder, QUILLSTEAD_PLUGIN_SKILL_MARKER), present)
  if (legacy !== null) await writeFile(path.join(folder, LEGACY_TAVEL_PLUGIN_SKILL_MARKER), legacy)
  expect(await readQuillsteadPluginSkillOwnership(folder)).toEqual(expected)
})

test('only a gateway that meets the contract runs or makes what is in the marketplace', () => {
  // Passes only if the version is trimmed and the value that isn't a list gives way to the other
  // spelling.
  const gateway = {
    marketplace_contract_version: ` ${MARKETPLACE_CONTRACT_VERSION} `,
    marketplaceCapabilities: 'all',
    marketplace_capabilities: [...MARKETPLACE_RUNTIME_CAPABILITIES],
  }
  expect(marketplaceGatewayCompatibility(gateway)).toMatchObject({ compatible: true })
  expect(marketplaceGatewayCompatibility(gateway, { authoring: true })).toEqual({
    compatible: false,
    hasSameVersion: true,
    missingCapabilities: MARKETPLACE_AUTHORING_CAPABILITIES,
  })
  expect(() => assertMarketplaceGatewayCompatibility({ ...gateway, marketplace_contract_version: '0' })).toThrow(
    'another version than 1',
  )
  // Null is judged like a gateway that reports nothing, so the error names a capability and isn't
  // a TypeError.
  expect(() => assertMarketplaceGatewayCompatibility(null)).toThrow('it lacks skill.install')
})
