/*
 * Turns the catalog's calls into the actions of the market on this device. Installing,
 * uninstalling and deleting all go through one call of the catalog and differ just in the flags
 * they pass. Nothing is kept between calls: listing asks the catalog and counts its answer on the
 * spot, which is why reloading has nothing to do.
 */
import type { SkillMarketDetail, SkillMarketItem } from '../records.ts'
import type { RuntimeLibrarySkill } from './runtime-library-skill.ts'
import type { ImportedSkill, RuntimeSkillCatalog } from './runtime-skill-catalog.ts'

/** The skills of this device, as the market uses them. */
export interface RuntimeSkillLibrary {
  listInstalled(): Promise<InstalledSkills>
  inspect(skill: SkillMarketItem): Promise<SkillMarketDetail>
  /** Lists are always read anew. */
  reload(): Promise<{ reloaded: true }>
  install(skill: SkillMarketItem): Promise<RuntimeLibrarySkill>
  /** Keeps it on this device. */
  uninstall(skill: SkillMarketItem): Promise<RuntimeLibrarySkill>
  importArchive(archive: { archivePath: string; category?: string; displayName?: string }): Promise<ImportedSkill>
  deleteLocal(skill: SkillMarketItem): Promise<RuntimeLibrarySkill>
}

export interface InstalledSkills {
  readonly items: readonly RuntimeLibrarySkill[]
  readonly stats: {
    readonly totalSkills: number
    readonly enabledSkills: number
    readonly disabledSkills: number
    readonly sourceCounts: Readonly<Record<string, number>>
  }
  readonly raw: null
}

export function createRuntimeSkillLibrary(catalog: RuntimeSkillCatalog): RuntimeSkillLibrary {
  // Taken off the catalog, and so called without it as `this`, like `inspectRuntimeSkill` below. A
  // catalog whose functions need `this` would break here.
  const { setRuntimeSkillAvailability } = catalog
  return {
    async listInstalled() {
      const items = await catalog.listRuntimeSkills()
      const enabledSkills = items.filter(({ enabled }) => enabled).length
      const sourceCounts: Record<string, number> = {}
      // Counts per source, starting from nothing: sources a, b, a give { a: 2, b: 1 }. A source
      // without skills has no entry, not a zero.
      for (const { source } of items) sourceCounts[source] = (sourceCounts[source] ?? 0) + 1
      const totalSkills = items.length
      const stats = { totalSkills, enabledSkills, disabledSkills: totalSkills - enabledSkills, sourceCounts }
      return { items, stats, raw: null }
    },
    inspect: catalog.inspectRuntimeSkill,
    reload: async () => ({ reloaded: true }),
    install: (skill) => setRuntimeSkillAvailability(skill, { installed: true, enabled: true }),
    uninstall: (skill) => setRuntimeSkillAvailability(skill, { installed: false, enabled: false }),
    importArchive: (archive) => catalog.importRuntimeSkillArchive({ ...archive, source: 'local' }),
    // Differs from uninstalling by `saved: false` alone.
    deleteLocal: (skill) => setRuntimeSkillAvailability(skill, { installed: false, enabled: false, saved: false }),
  }
}
