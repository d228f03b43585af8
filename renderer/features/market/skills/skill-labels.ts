/*
 * Turns a skill record into what the market shows of it: status, source, name, description, cover
 * and the title of its delete button. The functions keep no state and derive everything from the
 * record, mostly as keys under one translation prefix. Status text and status class apply the same
 * catalogue test, so they agree on what counts as being on this device.
 */
import type { StateMark } from '../../../shell/kit/state-marks.ts'
import { memberOf } from '../../../shell/diagnostics/thrown-values.ts'
import { translate, translateValue } from '../../../shell/text/translate.ts'
import { runtimeSkillDisplay } from '../../../workbench-surfaces/tool-results/runtime-skills.ts'
import type { SkillMarketItem } from '../../plugins/index.ts'
import { PUBLIC_SOURCE } from '../service/public-skill-item.ts'

const TEXTS = 'desktop.skillMarket'

export function isPublicSkill({ id }: Pick<SkillMarketItem, 'id'>): boolean {
  return id.startsWith('public:')
}

/**
 * The first match wins. A built-in skill that is not installed reads 'builtin' if its package is
 * in the profile, but 'imported' if it is in the catalog.
 */
export function statusText(skill: SkillMarketItem): string {
  const { installed, sourceType, packageLocation } = skill
  if (installed) return translate(`${TEXTS}.status.installed`)
  if (sourceType === 'builtin' && packageLocation === 'profile') return translate(`${TEXTS}.status.builtin`)
  if (isCatalogued(skill)) return translate(`${TEXTS}.status.imported`)
  return translate(`${TEXTS}.status.${packageLocation === 'profile' ? 'availableToAdd' : 'notInstalled'}`)
}

/** Whether a skill is in use, only on this device, or neither. */
export function statusClass(skill: SkillMarketItem): 'installed' | 'local' | 'not_installed' {
  if (skill.installed) return 'installed'
  // A profile package counts as local even where the text says 'availableToAdd'.
  return isCatalogued(skill) || skill.packageLocation === 'profile' ? 'local' : 'not_installed'
}

/**
 * Two classes share the mark 'open', so only the text tells them apart. A class added to
 * statusClass without a mark here fails the type check.
 */
export const STATUS_MARKS = {
  installed: 'reached',
  local: 'open',
  not_installed: 'open',
} as const satisfies Record<ReturnType<typeof statusClass>, StateMark>

export function sourceText(skill: SkillMarketItem): string {
  const { source, sourceType } = skill
  // Either sign is enough, the source or the prefix of the id, and both come before sourceType.
  if (source === PUBLIC_SOURCE || isPublicSkill(skill)) return translate(`${TEXTS}.source.public`)
  return sourceType === 'hub' ? 'Hub' : translate(`${TEXTS}.source.${sourceType}`)
}

/** Its name, and what it is for. Skills that come with the application are told in every language. */
export function skillWords({ name, displayName, description, sourceType }: SkillWords) {
  // Only built-in skills are looked up, so another skill with the same name keeps its own words.
  const key = sourceType === 'builtin' ? runtimeSkillDisplay(name).localizationKey : undefined
  if (!key) return { name: displayName, description: description || translate(`${TEXTS}.noDescription`) }
  // Label and description come from the same key, so a key needs both texts.
  const texts = `desktop.vnext.conversation.composer.runtimeSkills.${key}` as const
  return { name: translate(`${texts}.label`), description: translate(`${texts}.description`) }
}

type SkillWords = Pick<SkillMarketItem, 'name' | 'displayName' | 'description' | 'sourceType'>

/** Records carry some words in Chinese. All others are shown as they are. */
export function translateRecordWord(word: string): string {
  return translateValue(`${TEXTS}.recordWords`, RECORD_WORDS[word] ?? '', undefined, word)
}

/**
 * A word has to match a key exactly, since nothing is trimmed or normalized before the lookup.
 */
const RECORD_WORDS: Readonly<Partial<Record<string, string>>> = {
  内置技能: 'builtinSkill',
  本地技能: 'localSkill',
  已安装技能: 'installedSkill',
  公开技能: 'publicSkill',
  官方: 'official',
  已验证: 'verified',
  社区: 'community',
  本地: 'local',
  推荐: 'recommended',
}

/**
 * Gives an empty string if the record has no cover or its address is not a string.
 */
export function coverUrl({ raw }: SkillMarketItem): string {
  const url = memberOf(memberOf(raw, 'cover_asset'), 'public_url')
  return typeof url === 'string' ? url.trim() : ''
}

/**
 * A skill that is bound to even one profile can't be deleted, whatever its capabilities say.
 */
export function canDeleteLocalSkill({ capabilities, boundProfileIds }: SkillMarketItem): boolean {
  return capabilities.canDelete && boundProfileIds.length === 0
}

/** What deleting does, or why it can't be done. */
export function deleteSkillTitle(skill: SkillMarketItem): string {
  if (canDeleteLocalSkill(skill)) return translate(`${TEXTS}.deleteLocalSkillData`)
  // Bound profiles are named first. With canDelete false and one profile bound, the title is
  // 'deleteInstalledFirst', not 'deleteUnsupported'.
  return translate(skill.boundProfileIds.length > 0 ? `${TEXTS}.deleteInstalledFirst` : `${TEXTS}.deleteUnsupported`)
}

/**
 * The id counts as well, so a record with the 'catalog:' prefix is catalogued whatever its
 * packageLocation.
 */
function isCatalogued({ id, packageLocation }: SkillMarketItem): boolean {
  return packageLocation === 'catalog' || id.startsWith('catalog:')
}
