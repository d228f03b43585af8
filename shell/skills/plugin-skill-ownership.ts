import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { normalizeObject, text } from '../environment/shared-helpers.ts'

/** By this file a skill's folder tells which plug-in the skill belongs to. */
export const QUILLSTEAD_PLUGIN_SKILL_MARKER = '.quillstead-plugin-skill.json'
/** Of older releases. Nobody writes it any more. */
export const LEGACY_TAVEL_PLUGIN_SKILL_MARKER = '.tavel-plugin-skill.json'

export interface PluginSkillOwnership {
  ownerType: 'quillstead_plugin'
  ownerId: string
  skillName: string
  /** Empty when it isn't known. */
  version: string
}

/** Null for a skill that belongs to no plug-in, or whose marker can't be read. */
export async function readQuillsteadPluginSkillOwnership(skillPath: string): Promise<PluginSkillOwnership | null> {
  for (const name of [QUILLSTEAD_PLUGIN_SKILL_MARKER, LEGACY_TAVEL_PLUGIN_SKILL_MARKER]) {
    try {
      const marker = normalizeObject(JSON.parse(await readFile(path.join(skillPath, name), 'utf8')))
      const [ownerId, skillName] = [text(marker.pluginId), text(marker.skillName)]
      if (!ownerId || !skillName) return null
      return { ownerType: 'quillstead_plugin', ownerId, skillName, version: text(marker.version) }
    } catch (error) {
      if (!hasCode(error, 'ENOENT')) return null
    }
  }
  return null
}
