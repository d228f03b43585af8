/*
 * Turns a published listing, whose fields may be missing or of another type than expected, into
 * the records that the market draws. `publicSkillItem` builds the item from the name, category and
 * tag helpers, and those helpers can also be called on their own for a detail view. Values pass
 * through `membersOrNone` and `textOrNumber` first, so that an odd field ends as empty text or a
 * fallback.
 */
import { membersOrNone } from '@quillstead/types/json-object'
import { textOrNumber } from '@quillstead/types/untested-values'
import { utf8Length } from '@quillstead/types/utf8'
import type { SkillMarketFile, SkillMarketItem } from '../../plugins/index.ts'
import type { SkillListing } from './skill-market-api.ts'

/** How the market shows a skill that is only published. */

export const PUBLIC_ID = 'public:'
/** It stays the skill's source when that is installed. */
export const PUBLIC_SOURCE = 'quillstead-public'

/**
 * Listing 'l1' becomes item 'public:l1' and keeps the bare 'l1' as its identifier. The whole
 * listing travels along in `raw`, from where a later installation can take it.
 */
export function publicSkillItem(listing: SkillListing): SkillMarketItem {
  const { id, display_name: displayName, description, featured, current_version_id: versionId } = listing
  return {
    id: PUBLIC_ID + id,
    name: publicSkillName(listing),
    displayName: trimmed(displayName),
    description: trimmed(description),
    source: PUBLIC_SOURCE,
    sourceType: 'external',
    category: publicSkillCategory(listing),
    tags: publicSkillTags(listing),
    // Words that records carry are translated where they are drawn.
    trust: featured ? '推荐' : '',
    identifier: id,
    installed: false,
    enabled: true,
    boundToProfile: false,
    boundProfileIds: [],
    status: 'not_installed',
    packageLocation: 'remote',
    capabilities: {
      canInstall: Boolean(versionId || membersOrNone(listing.current_version).id),
      canInspect: true,
      canBind: false,
      canUnbind: false,
      canDelete: false,
      canToggle: false,
      canUninstall: false,
      canUpdate: false,
      canCheckRequirements: false,
    },
    raw: listing,
  }
}

/** What the agent calls it; empty when nothing says so. The first source that has anything decides. */
export function publicSkillRuntimeName(listing: SkillListing): string {
  // The choice falls before the type is looked at: a `current_version` that is only the text 'v1'
  // still keeps `latest_version` out, and then has no members to offer.
  const version = membersOrNone(listing.current_version ?? listing.latest_version)
  const manifest = membersOrNone(version.manifest_json ?? version.manifestJson)
  const names = [
    listing.runtime_name,
    listing.runtimeName,
    version.runtime_name,
    version.runtimeName,
    manifest.name,
    manifest.skill_name,
    manifest.id,
  ]
  // Trimming comes after choosing, so a name of blanks wins and ends as empty.
  return trimmed(names.find((name) => name !== undefined && name !== null && name !== ''))
}

export function publicSkillName(listing: SkillListing): string {
  const { upstream_identifier: upstream, slug, display_name: displayName, id } = listing
  // Trims before choosing, unlike the runtime name, so blanks give way to the next candidate.
  return [publicSkillRuntimeName(listing), upstream, slug, displayName, id].map(trimmed).find(Boolean) ?? ''
}

export function publicSkillCategory(listing: SkillListing): string {
  const { name, slug } = membersOrNone(listing.category)
  return trimmed(name) || trimmed(slug) || '公开技能'
}

export function publicSkillTags({ tags }: SkillListing): string[] {
  // [' a ', ''] gives ['a'].
  return Array.isArray(tags) ? tags.map(trimmed).filter(Boolean) : []
}

/** As much of a skill's files as the service shows before it is installed. */
export function publicSkillFiles(listing: SkillListing): SkillMarketFile[] {
  const { preview_files: files, skill_md_preview: instructions } = membersOrNone(listing.current_version)
  // An empty list of files falls through to the instructions below.
  if (Array.isArray(files) && files.length > 0) {
    return files.map(membersOrNone).map(({ path, content, size, truncated, is_binary: isBinary }) => ({
      path: trimmed(path) || 'file',
      content: isBinary ? '' : textOrNumber(content),
      truncated: Boolean(truncated),
      isBinary: Boolean(isBinary),
      size: typeof size === 'number' ? size : 0,
    }))
  }
  const content = textOrNumber(instructions)
  if (!content) return []
  const size = utf8Length(content)
  // The preview's own text tells whether it was cut. The size is that of the preview in UTF-8
  // bytes, not of the full file.
  return [{ path: 'SKILL.md', content, truncated: content.includes('more lines)'), isBinary: false, size }]
}

function trimmed(value: unknown): string {
  return textOrNumber(value).trim()
}
