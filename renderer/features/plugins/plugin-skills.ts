/*
 * Makes the agent's skill catalog match whether a plug-in is on, and puts the flags back if that
 * fails halfway. A sync notes the skills as they are, imports the archives or switches the skills
 * off, and reads the catalog again to tell whether anything changed. It keeps no state between
 * calls, and nothing here stops two syncs of the same plug-in from overlapping.
 */
import type { PluginSkillArchives } from '@quillstead/types/desktop-commands/application'
import { PluginSkillRollbackError } from './rollback-errors.ts'
import type { RuntimeLibrarySkill } from './skills/runtime-library-skill.ts'
import type { RuntimeSkillCatalog } from './skills/runtime-skill-catalog.ts'

/** Brings the skills of a plug-in to the agent, or takes them out of its use. */
export type SyncPluginSkills = (request: PluginSkillSyncRequest) => Promise<PluginSkillSyncResult>

export interface PluginSkillSyncRequest {
  readonly pluginId: string
  readonly version: string
  readonly skillNames: readonly string[]
  readonly enabled: boolean
}

export interface PluginSkillSyncResult {
  readonly pluginId: string
  readonly enabled: boolean
  /** Some skill is now installed or enabled that wasn't, or the other way round. */
  readonly changed: boolean
  readonly skills: readonly string[]
}

export interface PluginSkillDependencies {
  catalog: Pick<RuntimeSkillCatalog, 'listRuntimeSkills' | 'importRuntimeSkillArchive' | 'setRuntimeSkillAvailability'>
  prepareArchives(plugin: { pluginId: string; version: string }): Promise<PluginSkillArchives>
}

/** What fails leaves the skills as they were. */
export function createPluginSkillSync({ catalog, prepareArchives }: PluginSkillDependencies): SyncPluginSkills {
  // Names that the catalog doesn't know are simply missing from the answer; `flagsOf` later reads
  // them as neither installed nor enabled.
  async function listSkills(names: readonly string[]): Promise<RuntimeLibrarySkill[]> {
    const skills = await catalog.listRuntimeSkills()
    return skills.filter(({ name }) => names.includes(name))
  }

  async function importSkills(pluginId: string, version: string, names: readonly string[]): Promise<void> {
    const prepared = await prepareArchives({ pluginId, version })
    // Must come before the loop: a wrong inventory is then refused while the catalog is still
    // untouched.
    requireInventory(prepared, { pluginId, version, names })
    // One at a time, so a failure stops the ones after it and `restore` isn't run while imports
    // are still under way.
    for (const { name, archivePath, sha256 } of prepared.archives) {
      await catalog.importRuntimeSkillArchive({
        archivePath,
        source: 'marketplace',
        sourceRef: `quillstead-plugin:${pluginId}`,
        publisherRef: 'Quillstead',
        suggestedName: name,
        expectedArchiveSha256: sha256,
      })
    }
  }

  // Reads the catalog anew, since a failed import may have changed it. A skill that wasn't in
  // `before` gets both flags off, and skills that are already as they were aren't written.
  async function restore(names: readonly string[], before: readonly RuntimeLibrarySkill[]): Promise<void> {
    for (const skill of await listSkills(names)) {
      const flags = flagsOf(skill.name, before)
      if (!isSame(skill, flags)) await catalog.setRuntimeSkillAvailability(skill, { ...flags, saved: true })
    }
  }

  return async ({ pluginId, version, skillNames, enabled }) => {
    // Sorted because `requireInventory` compares by position with names sorted the same way.
    // `['review ', 'design', 'design']` becomes `['design', 'review']`.
    const names = [...new Set(skillNames.map((name) => name.trim()).filter(Boolean))].toSorted()
    // Read outside the `try`: if this fails, nothing has been changed yet and there is nothing to
    // restore.
    const before = await listSkills(names)
    try {
      if (enabled) await importSkills(pluginId, version, names)
      else {
        for (const skill of before) {
          // Skills stay installed when the plug-in is switched off, and those already out of use
          // aren't written again.
          if (!skill.installed || !skill.enabled) continue
          await catalog.setRuntimeSkillAvailability(skill, { installed: true, enabled: false, saved: true })
        }
      }
    } catch (failure) {
      // If the way back fails as well, the caller gets both errors in one. Otherwise the first
      // failure is thrown on below, after the flags are back.
      await restore(names, before).catch((rollbackFailure: unknown) => {
        const message = `The skills of the plug-in ${pluginId} could not be changed, and some may have stayed changed`
        throw new PluginSkillRollbackError(message, [failure, rollbackFailure])
      })
      throw failure
    }
    const after = await listSkills(names)
    // Told from the two readings and not from the calls made: "design" going from off to on is a
    // change, while importing a skill that was already on isn't.
    const changed = names.some((name) => !isSame(flagsOf(name, before), flagsOf(name, after)))
    return { pluginId, enabled, changed, skills: names }
  }
}

type SkillFlags = Pick<RuntimeLibrarySkill, 'installed' | 'enabled'>

/** One that isn't there is neither. */
function flagsOf(name: string, skills: readonly RuntimeLibrarySkill[]): SkillFlags {
  const { installed = false, enabled = false } = skills.find((skill) => skill.name === name) ?? {}
  return { installed, enabled }
}

function isSame(one: SkillFlags, other: SkillFlags): boolean {
  return one.installed === other.installed && one.enabled === other.enabled
}

/** Exactly the skills that the plug-in names, each with the digest by which the agent tests it. */
function requireInventory(
  prepared: PluginSkillArchives | null,
  { pluginId, version, names }: { pluginId: string; version: string; names: readonly string[] },
): void {
  // Null counts as no archives and fails the test of the id below, even for a plug-in that names
  // no skills.
  const archives = prepared?.archives ?? []
  // Sorting makes the order of the archives irrelevant. Since `names` has no duplicates, an
  // archive that comes twice fails by length or by position.
  const found = archives.map(({ name }) => name).toSorted()
  const isValid =
    prepared?.pluginId === pluginId &&
    prepared.version === version &&
    found.length === names.length &&
    found.every((name, index) => name === names[index]) &&
    archives.every(({ archivePath, sha256 }) => archivePath && /^[\da-f]{64}$/.test(sha256))
  if (!isValid) throw new Error(`Bundled Skill inventory for Plugin ${pluginId} is invalid`)
}
