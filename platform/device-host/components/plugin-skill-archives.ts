import { unavailable } from '../errors.ts'

export interface PluginSkillArchiveManagerOptions {
  packagedSkillsRoot: string
  archiveRoot: string
}

export interface PluginSkillArchives {
  pluginId: string
  version: string
  /** One for each skill of this plug-in version; `sha256` in lower-case hexadecimal digits. */
  archives: readonly { name: string; archivePath: string; sha256: string }[]
}

export interface PluginSkillArchiveManager {
  prepareArchives(request: { pluginId: string; version: string }): Promise<PluginSkillArchives>
}

export function createPluginSkillArchiveManager(_options: PluginSkillArchiveManagerOptions): PluginSkillArchiveManager {
  return { prepareArchives: unavailable('The skills of bundled plug-ins') }
}
