import { existsSync, readdirSync, rmSync } from 'node:fs'
import { mkdir, readdir, rename, rm } from 'node:fs/promises'
import path from 'node:path'
import { contentOf, syncDirectory, writeNewFile } from '@quillstead/desktop-host-storage/durable-files'

/**
 * The files of templates. Each has a folder with the file that it is made of, as long as that is needed, and a folder
 * for each version, which is written once.
 */
export interface TemplateFolders {
  /** Takes a copy of the file that a template, or its next version, is to be made of. */
  bring(template: string, file: string): Promise<void>
  uploadOf(template: string): string
  workOf(template: string, generation: number): string
  /** An empty folder for one attempt. */
  beginWork(template: string, generation: number): Promise<string>
  /** Nothing is left to be made. */
  forgetUpload(template: string): Promise<void>
  /** The outcome of an attempt becomes a version. */
  keep(work: string, template: string, version: number): Promise<void>
  versionOf(template: string, version: number): string
  /** Removes the folders that there are now of other templates, and in those of finished ones all but their versions. */
  tidy(templates: readonly { id: string; isFinished: boolean }[]): Promise<void>
}

/** The .pptx in the folder of a version, and of an attempt. */
export const TEMPLATE_FILE = 'template.pptx'

/** Of a page, from 1, in the same folders: as it came, and as new slides are made of it. */
export function pictureOf(folder: string, page: number, kind: 'original' | 'converted'): string {
  return path.join(folder, `${kind}-${page}.png`)
}

/** The process of a killed device may still write there for a moment. */
const WITH_RETRIES = { recursive: true, force: true, maxRetries: 20, retryDelay: 50 }

export function createTemplateFolders(ownFolder: string): TemplateFolders {
  const root = path.join(ownFolder, 'templates')

  const folders: TemplateFolders = {
    uploadOf: (template) => path.join(root, template, 'upload.pptx'),
    workOf: (template, generation) => path.join(root, template, `work-${generation}`),
    versionOf: (template, version) => path.join(root, template, String(version)),

    async bring(template, file) {
      const upload = folders.uploadOf(template)
      await mkdir(path.dirname(upload), { recursive: true, mode: 0o700 })
      await rm(upload, { force: true })
      await writeNewFile(upload, contentOf(file), { mode: 0o600 })
      await syncDirectory(root)
    },

    async beginWork(template, generation) {
      for (const name of await readdir(path.join(root, template))) {
        if (name.startsWith('work-')) await rm(path.join(root, template, name), WITH_RETRIES)
      }
      const work = folders.workOf(template, generation)
      await mkdir(work, { recursive: true, mode: 0o700 })
      return work
    },

    forgetUpload: (template) => rm(folders.uploadOf(template), { force: true }),

    async keep(work, template, version) {
      const place = folders.versionOf(template, version)
      await syncDirectory(work)
      // Left by a process that was killed before it could write down the version.
      await rm(place, { recursive: true, force: true })
      await rename(work, place)
      await syncDirectory(path.dirname(place))
    },

    async tidy(templates) {
      // Before anybody can bring a new one.
      const left = namesIn(root).filter((name) => !templates.some(({ id }) => id === name))
      for (const { id } of templates.filter(({ isFinished }) => isFinished)) {
        const folder = path.join(root, id)
        for (const name of namesIn(folder)) {
          if (!isVersion(name)) rmSync(path.join(folder, name), { recursive: true, force: true })
        }
      }
      for (const name of left) await rm(path.join(root, name), { recursive: true, force: true })
    },
  }
  return folders
}

const namesIn = (folder: string): string[] => (existsSync(folder) ? readdirSync(folder) : [])
const isVersion = (name: string): boolean => /^\d+$/.test(name)
