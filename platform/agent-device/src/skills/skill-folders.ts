/*
 * Keeps the files of each skill version in a folder of its own below one root, named by the
 * skill's ref. A write builds the whole tree under a temporary name next to its target and renames
 * it at the end, so readers find a complete version there or none. Nothing here looks at the
 * catalog: callers say which refs to write, read and remove, and they join paths as given.
 */
import { chmod, mkdir, readFile, rename, rm } from 'node:fs/promises'
import path from 'node:path'
import { syncDirectory, temporarySibling, writeNewFile } from '@quillstead/desktop-host-storage/durable-files'
import type { SkillFiles } from '@quillstead/skill-package/skill-archive'
import { SKILLS_FOLDER } from '../tool-contract/workplace.ts'

/** The files of skills, each version in a folder that is written once. The agent reads them there, and runs scripts. */
export interface SkillFolders {
  folderOf(skillRef: string): string
  write(skillRef: string, files: SkillFiles): Promise<void>
  read(skillRef: string, file: string): Promise<Buffer>
  readAll(skillRef: string, files: readonly string[]): Promise<Map<string, Uint8Array<ArrayBuffer>>>
  remove(skillRefs: readonly string[]): Promise<void>
}

export function createSkillFolders(ownFolder: string): SkillFolders {
  const root = path.join(ownFolder, SKILLS_FOLDER)

  const folders: SkillFolders = {
    folderOf: (skillRef) => path.join(root, skillRef),

    async write(skillRef, files) {
      const target = folders.folderOf(skillRef)
      const unfinished = temporarySibling(target)
      try {
        for (const [file, bytes] of files) {
          const place = path.join(unfinished, file)
          await mkdir(path.dirname(place), { recursive: true, mode: 0o700 })
          await writeNewFile(place, bytes, { mode: 0o600 })
          // The two bytes are `#!`. A file that starts with them may be run by its owner, the
          // others only read; neither can be written to any more.
          const isProgram = bytes[0] === 0x23 && bytes[1] === 0x21
          await chmod(place, isProgram ? 0o500 : 0o400)
        }
        // For `scripts/lib/a.py` these are the skill's own folder, `scripts` and `scripts/lib`,
        // each once. They are synced before the rename, so that the final name doesn't last longer
        // than what it holds.
        const inner = new Set([...files.keys()].flatMap((file) => foldersAbove(file)))
        for (const folder of inner) await syncDirectory(path.join(unfinished, folder))
        // Left by a process that was killed before it could write down the version.
        await rm(target, { recursive: true, force: true })
        // A rename can't replace a folder that still has files in it, which is why the target is
        // removed first.
        await rename(unfinished, target)
        await syncDirectory(root)
      } catch (error) {
        await rm(unfinished, { recursive: true, force: true })
        throw error
      }
    },

    read: (skillRef, file) => readFile(path.join(folders.folderOf(skillRef), file)),

    async readAll(skillRef, files) {
      const found = new Map<string, Uint8Array<ArrayBuffer>>()
      for (const file of files) found.set(file, new Uint8Array(await folders.read(skillRef, file)))
      return found
    },

    async remove(skillRefs) {
      for (const skillRef of skillRefs) {
        await rm(folders.folderOf(skillRef), { recursive: true, force: true })
      }
    },
  }
  return folders
}

/** The skill's own is the empty one. */
function foldersAbove(file: string): string[] {
  const parts = file.split('/').slice(0, -1)
  return ['', ...parts.map((_, index) => parts.slice(0, index + 1).join('/'))]
}
