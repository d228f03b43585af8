/*
 * Turns a skill record from the device into the entry that the market lists. The record is
 * validated first and the fields are read from the validated item, while the record as received
 * travels along in `raw.runtimeItem` for later validation. Source, category and trust words come
 * from the tables at the end.
 */
import {
  keyOfSkillRef,
  type SkillOrigin,
  type SkillTrust,
  validateRuntimeSkillItem,
} from '@quillstead/skill-package/skill-contract'
import type { SkillMarketItem } from '../records.ts'

/** A skill of the agent as the market lists it. */
export interface RuntimeLibrarySkill extends SkillMarketItem {
  readonly raw: {
    /** As the device has sent it. */
    readonly runtimeItem: unknown
    readonly skillId: string
    readonly skillRef: string
    /**
     * Kept as text; the catalog sends it back as the expected version when availability changes.
     */
    readonly pointerVersion: string | undefined
    readonly version: string
    readonly whenToUse: string
    readonly optionalTools: readonly string[]
    readonly saved: boolean
  }
}

export function toRuntimeLibrarySkill(runtimeItem: unknown): RuntimeLibrarySkill {
  const item = validateRuntimeSkillItem(runtimeItem)
  const { skillId, skillRef, origin, installed, mutable, saved } = item
  const { pointerVersion, version, whenToUse, optionalTools } = item
  // A mutable, saved skill that isn't installed can be installed or deleted. Once installed it can
  // be toggled or uninstalled instead, so deleting takes an uninstall first. One that isn't
  // mutable can only be inspected.
  return {
    id: `runtime:${skillId}`,
    name: keyOfSkillRef(skillRef),
    displayName: item.title,
    description: item.description,
    source: SOURCES[origin],
    sourceType: origin === 'builtin' || origin === 'local' ? origin : 'external',
    category: item.category || (CATEGORIES[origin] ?? '已安装技能'),
    tags: [...item.requiredTools],
    trust: TRUST_WORDS[item.trust],
    identifier: skillId,
    installed,
    enabled: item.enabled,
    boundToProfile: installed,
    boundProfileIds: [],
    status: installed ? 'installed' : 'not_installed',
    packageLocation: installed ? 'profile' : 'catalog',
    capabilities: {
      canInstall: mutable && !installed,
      canDelete: mutable && saved && !installed,
      canToggle: mutable && installed,
      canUninstall: mutable && installed,
      canInspect: true,
      canBind: false,
      canUnbind: false,
      canUpdate: false,
      canCheckRequirements: false,
    },
    raw: { runtimeItem, skillId, skillRef, pointerVersion, version, whenToUse, optionalTools, saved },
  }
}

/**
 * The catalog recognises skills of plug-ins by the word given here for `plugin`, so both places
 * have to change together.
 */
const SOURCES: Readonly<Record<SkillOrigin, string>> = {
  builtin: 'rust-builtin',
  local: 'rust-local',
  marketplace: 'quillstead-public',
  hub: 'hub',
  github: 'github',
  url: 'url',
  plugin: 'quillstead-plugin',
}

// Words that records carry are translated where they are drawn.
const CATEGORIES: Readonly<Partial<Record<SkillOrigin, string>>> = { builtin: '内置技能', local: '本地技能' }
const TRUST_WORDS: Readonly<Record<SkillTrust, string>> = {
  official: '官方',
  verified: '已验证',
  community: '社区',
  local: '本地',
}
