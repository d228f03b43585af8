/*
 * Builds complete skill records for tests, one kind for this device and one for the market. Ids,
 * identifiers and raw fields are derived from the name, so a test can predict them: "quotes" gives
 * "runtime:quotes" locally and "public:listing-quotes" when published.
 */
import type { SkillMarketItem } from '../../plugins/index.ts'

const NOTHING = {
  canInspect: true,
  canBind: false,
  canUnbind: false,
  canToggle: false,
  canUpdate: false,
  canCheckRequirements: false,
}

/** A skill on this device. */
export function localSkill(name: string, change: Partial<SkillMarketItem> = {}): SkillMarketItem {
  // Whether it is installed is settled first, because status, location and capabilities follow
  // from it. The raw record is taken out so that it can be merged over the default one; spreading
  // the change alone would replace it whole.
  const { installed = true, raw } = change
  return {
    id: `runtime:${name}`,
    name,
    displayName: name,
    description: '',
    source: 'rust-local',
    sourceType: 'local',
    category: '本地技能',
    tags: [],
    trust: '本地',
    identifier: `id-${name}`,
    enabled: installed,
    boundToProfile: installed,
    boundProfileIds: [],
    status: installed ? 'installed' : 'not_installed',
    packageLocation: installed ? 'profile' : 'catalog',
    capabilities: { ...NOTHING, canInstall: !installed, canDelete: !installed, canUninstall: installed },
    ...change,
    installed,
    raw: { skillId: `id-${name}`, skillRef: `${name}@1`, pointerVersion: '1', ...(raw as object) },
  }
}

/** A skill that is published. */
export function publicSkill(name: string, change: Partial<SkillMarketItem> = {}): SkillMarketItem {
  // Unlike in localSkill, status and capabilities don't follow a changed `installed` here; a test
  // that needs them to agree has to pass them too.
  const listing = { id: `listing-${name}`, display_name: name, current_version_id: 'v1' }
  return {
    id: `public:${listing.id}`,
    name,
    displayName: name,
    description: '',
    source: 'quillstead-public',
    sourceType: 'external',
    category: '公开技能',
    tags: [],
    trust: '',
    identifier: listing.id,
    installed: false,
    enabled: true,
    boundToProfile: false,
    boundProfileIds: [],
    status: 'not_installed',
    packageLocation: 'remote',
    capabilities: { ...NOTHING, canInstall: true, canDelete: false, canUninstall: false },
    ...change,
    raw: { ...listing, ...(change.raw as object) },
  }
}
