import { memberOf } from '../../../shell/diagnostics/thrown-values.ts'
import type { SkillMarketItem } from '../../plugins/index.ts'

// The same skill stands in the list of what is installed and in that of what is published, by other ids, names and
// paths. Two records with one key in common are the same skill.

/** Of the skills of an account, which are known by their ids alone. */
export const ACCOUNT_LIBRARY = 'account-library'

/** Forms of the same name become one: "Web_Search  Tool" and "web-search-tool". */
export function normalizeSkillKey(value: unknown): string {
  const text = typeof value === 'string' ? value : String(value ?? '')
  return text
    .trim()
    .toLowerCase()
    .replaceAll(/[\s_-]+/g, '-')
    .replaceAll(/^-+|-+$/g, '')
}

/** Those that say more come first. */
export function skillIdentityKeys(skill: SkillMarketItem): readonly string[] {
  let keys = knownKeys.get(skill)
  if (!keys) {
    keys = [...new Set(skill.source === ACCOUNT_LIBRARY ? libraryKeys(skill) : otherKeys(skill))]
    knownKeys.set(skill, keys)
  }
  return keys
}

/** Lists are merged again and again, and their records never change. */
const knownKeys = new WeakMap<SkillMarketItem, readonly string[]>()

export function matchesSkillName(skill: SkillMarketItem, name: unknown): boolean {
  const key = normalizeSkillKey(name)
  return key !== '' && skillIdentityKeys(skill).includes(key)
}

/** What is published tells better what a skill is, and what is installed how it is here. */
export function mergeSkillRecords(installed: SkillMarketItem, listed: SkillMarketItem): SkillMarketItem {
  const hasOwnTitle = listed.displayName !== '' && listed.displayName !== listed.name
  return {
    ...listed,
    ...installed,
    displayName: hasOwnTitle ? listed.displayName : installed.displayName || listed.displayName,
    description: listed.description || installed.description,
    source: listed.source || installed.source,
    sourceType: listed.sourceType || installed.sourceType,
    category: listed.category || installed.category,
    trust: listed.trust || installed.trust,
    identifier: listed.identifier || installed.identifier,
    tags: listed.tags.length > 0 ? listed.tags : installed.tags,
    raw: {
      ...(listed.raw as object | null),
      quillsteadInstalledSkill: installed.raw,
      skillId: memberOf(installed.raw, 'skillId'),
      skillRef: memberOf(installed.raw, 'skillRef'),
      pointerVersion: memberOf(installed.raw, 'pointerVersion'),
    },
  }
}

const RAW_NAMES = [
  'name',
  'title',
  'slug',
  'display_name',
  'displayName',
  'runtime_name',
  'runtimeName',
  'identifier',
  'install_path',
  'installPath',
]

function libraryKeys({ id, raw }: SkillMarketItem): string[] {
  const marketplace = memberOf(memberOf(raw, 'skillLibrary'), 'marketplace')
  return [id, ...marketVersionKey(memberOf(marketplace, 'marketSkillId'), memberOf(marketplace, 'marketVersionId'))]
}

function otherKeys({ id, name, displayName, identifier, installPath, raw }: SkillMarketItem): string[] {
  const current = either(raw, 'current_version', 'currentVersion')
  const latest = either(raw, 'latest_version', 'latestVersion')
  const names = [
    id,
    name,
    displayName,
    identifier,
    installPath,
    installPath?.split('/').at(-1),
    ...RAW_NAMES.map((field) => memberOf(raw, field)),
    ...runtimeNames(current),
    ...manifestNames(raw),
    ...manifestNames(current),
    ...runtimeNames(latest),
    ...manifestNames(latest),
  ]
  const listing = memberOf(raw, 'id')
  const version = listing === identifier ? marketVersionKey(listing, memberOf(raw, 'current_version_id')) : []
  return [...version, ...names.map(normalizeSkillKey).filter((key) => key !== '')]
}

function marketVersionKey(skillId: unknown, versionId: unknown): string[] {
  return typeof skillId === 'string' && typeof versionId === 'string' ? [`market:${skillId}:${versionId}`] : []
}

function runtimeNames(version: unknown): unknown[] {
  return [memberOf(version, 'runtime_name'), memberOf(version, 'runtimeName')]
}

function manifestNames(record: unknown): unknown[] {
  const manifest = either(record, 'manifest_json', 'manifestJson')
  return [memberOf(manifest, 'name'), memberOf(manifest, 'skill_name'), memberOf(manifest, 'id')]
}

function either(record: unknown, one: string, other: string): unknown {
  return memberOf(record, one) ?? memberOf(record, other)
}
