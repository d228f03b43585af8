import { createHash } from 'node:crypto'
import { mkdir, readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { replaceFile } from '@quillstead/desktop-host-storage/durable-files'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import type { PluginSkillArchive, PluginSkillArchives } from '@quillstead/types/desktop-commands/application'
import { DeviceHostError } from '../errors.ts'

export interface PluginSkillArchiveManagerOptions {
  /** Ships with the application: a folder for each plug-in, in it one for each skill. */
  packagedSkillsRoot: string
  archiveRoot: string
}

export interface PluginSkillArchiveManager {
  /** The application has one version of each plug-in, which is the one that its pages ask for. */
  prepareArchives(request: { pluginId: string; version: string }): Promise<PluginSkillArchives>
}

export function createPluginSkillArchiveManager({
  packagedSkillsRoot,
  archiveRoot,
}: PluginSkillArchiveManagerOptions): PluginSkillArchiveManager {
  async function pack(pluginId: string, name: string): Promise<PluginSkillArchive> {
    // Few people have such a plug-in, so the shell doesn't start with it.
    const { packSkill } = await import('@quillstead/skill-package/skill-archive')
    const archive = packSkill(await readFiles(path.join(packagedSkillsRoot, pluginId, name)))
    const archivePath = path.join(archiveRoot, pluginId, `${name}.zip`)
    await mkdir(path.dirname(archivePath), { recursive: true })
    await replaceFile(archivePath, archive)
    return { name, archivePath, sha256: createHash('sha256').update(archive).digest('hex') }
  }

  return {
    async prepareArchives({ pluginId, version }) {
      if (!/^[a-z\d-]+$/.test(pluginId)) throw new DeviceHostError('INVALID_PAYLOAD', 'There is no such plug-in')
      const names = await skillsOf(path.join(packagedSkillsRoot, pluginId))
      return { pluginId, version, archives: await Promise.all(names.map((name) => pack(pluginId, name))) }
    },
  }
}

/** Most plug-ins have none. */
async function skillsOf(folder: string): Promise<string[]> {
  try {
    const entries = await readdir(folder, { withFileTypes: true })
    return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name)
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return []
    throw error
  }
}

async function readFiles(folder: string): Promise<Map<string, Uint8Array<ArrayBuffer>>> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  const files = entries.filter((entry) => entry.isFile())
  return new Map(
    await Promise.all(
      files.map(async ({ parentPath, name }) => {
        const file = path.join(parentPath, name)
        const inPackage = path.relative(folder, file).split(path.sep).join('/')
        return [inPackage, new Uint8Array(await readFile(file))] as const
      }),
    ),
  )
}
