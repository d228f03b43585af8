/*
 * Joins the skills of this device with the published listings, and sorts and categorises the
 * result. Matching rests on identity keys: finderIn indexes one list by every key of its skills,
 * and the other list is looked up in it. Matched records are merged into one, except that skills
 * of the account library are held apart from listings. Nothing here keeps state, and the lists
 * passed in are left as they are.
 */
import { memberOf } from '../../../shell/diagnostics/thrown-values.ts'
import type { SkillMarketItem } from '../../plugins/index.ts'
import type { PublicSkillCategory } from '../service/skill-market-api.ts'
import { ACCOUNT_LIBRARY, mergeSkillRecords, skillIdentityKeys } from './skill-identity.ts'

type Skills = readonly SkillMarketItem[]

/** What is published, with how it is on this device. */
export function publicSkills(listings: Skills, installed: Skills): SkillMarketItem[] {
  const findInstalled = finderIn(installed)
  return listings.map((listing) => {
    const skill = findInstalled(listing)
    if (!skill) return listing
    if (skill.source !== ACCOUNT_LIBRARY) return mergeSkillRecords(skill, listing)
    // Only these three fields cross over from an account skill; the id, texts and raw record stay
    // those of the listing.
    return { ...listing, installed: skill.installed, enabled: skill.enabled, status: skill.status }
  })
}

/** What is on this device, told as it is published. */
export function installedSkills(installed: Skills, listings: Skills): SkillMarketItem[] {
  const findListing = finderIn(listings)
  const told = installed.map((skill) => {
    const listing = skill.source === ACCOUNT_LIBRARY ? undefined : findListing(skill)
    return listing ? mergeSkillRecords(skill, listing) : skill
  })
  // Merging with an empty list still sorts, and leaves one entry where several share an id.
  return mergeSkillLists(told, [])
}

/** Each skill once, in the order of lists. */
export function mergeSkillLists(primary: Skills, secondary: Skills): SkillMarketItem[] {
  const findPrimary = finderIn(primary)
  const merged = new Map(primary.map((skill) => [skill.id, skill]))
  for (const skill of secondary) {
    // A match by any key is filed under the id of the primary skill, so a listing with an id of
    // its own joins the entry that is there. The finder knows only the primary list: two secondary
    // skills that match nothing in it are joined only when their ids are equal.
    const id = findPrimary(skill)?.id ?? skill.id
    const held = merged.get(id)
    merged.set(id, held ? mergeSkillRecords(held, skill) : skill)
  }
  return [...merged.values()].toSorted(compareSkillItems)
}

/** What the user can use comes first, then what is newest. */
export function compareSkillItems(one: SkillMarketItem, other: SkillMarketItem): number {
  // A difference of 0 is falsy, so each `||` passes a tie on to the next criterion. Time is
  // subtracted the other way round to put the newest first.
  return rankOf(one) - rankOf(other) || timeOf(other) - timeOf(one) || compare(one.displayName, other.displayName)
}

export function skillCategorySlug({ raw, category }: SkillMarketItem): string {
  const listed = memberOf(raw, 'category')
  // The category in the raw record goes before the plain field, and empty values are skipped: an
  // empty slug gives way to the name.
  const names = [memberOf(listed, 'slug'), memberOf(listed, 'name'), category]
  return String(names.find(Boolean) ?? '').trim()
}

export function skillMatchesCategory(skill: SkillMarketItem, category: PublicSkillCategory | undefined): boolean {
  if (!category) return false
  const names = [category.id, category.slug, category.name].map(plain)
  return names.includes(plain(skillCategorySlug(skill))) || names.includes(plain(skill.category))
}

/**
 * The compare getter of a collator returns a bound function, so it can be taken out and called
 * alone.
 */
const { compare } = new Intl.Collator()

/** When several have a key, the last one counts. */
function finderIn(skills: Skills): (skill: SkillMarketItem) => SkillMarketItem | undefined {
  const byKey = new Map(skills.flatMap((skill) => skillIdentityKeys(skill).map((key) => [key, skill] as const)))
  return (skill) => {
    // The keys are tried in the order in which the skill lists them, so an earlier key wins when
    // two lead to different skills.
    const key = skillIdentityKeys(skill).find((one) => byKey.has(one))
    return key === undefined ? undefined : byKey.get(key)
  }
}

function rankOf({ id, sourceType, installed }: SkillMarketItem): number {
  const isCatalogued = id.startsWith('catalog:')
  if (isCatalogued && sourceType === 'local') return 0
  if (installed) return 1
  return isCatalogued ? 2 : 3
}

const TIMES = ['imported_at', 'modified_at', 'updated_at', 'mtime', 'created_at']

/** In seconds, as most of these times are. */
function timeOf({ raw }: SkillMarketItem): number {
  // The first field that is neither null nor undefined decides, even when a later one holds a more
  // recent time.
  const time = TIMES.map((field) => memberOf(raw, field)).find((value) => value != null)
  if (typeof time === 'number') return time
  if (typeof time !== 'string' || time.trim() === '') return 0
  // "1790000000" is taken as seconds as it stands, while "2026-03-01" is parsed to milliseconds
  // and divided, giving 1772323200. Text that is neither gives NaN, which `|| 0` turns into the
  // oldest time; a NaN would upset the sorting.
  const number = Number(time)
  return Number.isNaN(number) ? Date.parse(time) / 1000 || 0 : number
}

function plain(text: string): string {
  return text
    .trim()
    .toLowerCase()
    .replaceAll(/[\s_-]/g, '')
}
