import { readFile } from 'node:fs/promises'
import { replaceFile } from '@quillstead/desktop-host-storage/durable-files'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'

/** Which folders were shown as web sites. They stay sites of their own, with all that people have entered there. */
export interface KnownSites {
  has(workspaceId: string, folder: string): Promise<boolean>
  add(workspaceId: string, folder: string): Promise<void>
}

/** What can't be read or written is told, and stops nobody from looking at a page. */
export function createKnownSites(filePath: string, logger: Pick<Console, 'warn'>): KnownSites {
  let reading: Promise<Set<string>> | undefined
  let writing = Promise.resolve()
  const nameOf = (workspaceId: string, folder: string) => `${workspaceId} ${folder}`

  async function read(): Promise<Set<string>> {
    try {
      const names: unknown = JSON.parse(await readFile(filePath, 'utf8'))
      return new Set(Array.isArray(names) ? names.filter((name) => typeof name === 'string') : [])
    } catch (error) {
      if (!hasCode(error, 'ENOENT')) logger.warn('[sites] the known sites cannot be read', error)
      return new Set()
    }
  }
  const known = () => (reading ??= read())

  return {
    has: async (workspaceId, folder) => (await known()).has(nameOf(workspaceId, folder)),
    async add(workspaceId, folder) {
      const names = await known()
      const name = nameOf(workspaceId, folder)
      if (names.has(name)) return
      names.add(name)
      writing = writing
        .then(() => replaceFile(filePath, JSON.stringify([...names])))
        .catch((error: unknown) => logger.warn('[sites] the known sites cannot be kept', error))
      await writing
    },
  }
}
