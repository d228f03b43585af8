import { randomUUID } from 'node:crypto'
import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createDeckDrawer } from '@quillstead/office-engine/deck/deck-drawer'
import type { FileEntry, FileListQuery, FileQueryTarget } from '@quillstead/types/file-reference'
import { createTestPort } from '../../../../shell/agent-runtime-device/product-port/port.fixture.ts'
import type { RuntimeProductPort } from '../../../../shell/agent-runtime-device/product-port/runtime-product-port.ts'
import { openTestDevice, startConversation, type TestDevice, type userOf } from '../conversations.fixture.ts'
import { DEVICE_PROGRAM } from '../device-program.fixture.ts'
import { createWorkplaces } from '../tool-contract/workplaces.ts'
import { TEST_TEXTS } from '../tools/tools.fixture.ts'
import { fileQueryHandlers } from './file-queries.ts'
import { createFolderFiles } from './folder-files.ts'
import { createSlidePreviews } from './slide-previews.ts'

/** A conversation and its folder, with the files of both as pages see them. */
export interface TestFiles {
  device: TestDevice
  port: RuntimeProductPort
  /** The conversation's folder. */
  folder: string
  workspace: FileQueryTarget
  chat: ReturnType<typeof userOf>
  /** What the user has renamed, as the application tells it: present paths by former ones. */
  renamed: Map<string, string>
  /** Creates files, with the folders that they need. */
  write(files: Record<string, string | Uint8Array>): Promise<void>
  /** The names in a list, page after page. */
  names(target: FileQueryTarget, query: FileListQuery): Promise<string[]>
  entry(target: FileQueryTarget, query: FileListQuery, name: string): Promise<FileEntry>
  close(): Promise<void>
}

export async function openTestFiles(options: { hasFolder?: boolean; now?: () => number } = {}): Promise<TestFiles> {
  const { hasFolder = true, now } = options
  const root = await realpath(await mkdtemp(path.join(tmpdir(), 'files-')))
  const folder = path.join(root, 'folder')
  const ownFolder = path.join(root, 'own')
  await Promise.all([folder, ownFolder].map((each) => mkdir(each)))
  const device = openTestDevice({ now })
  const workspaceId = randomUUID()
  const workplaces = createWorkplaces(ownFolder)
  workplaces.update({ workspaceRoots: [{ runtimeScopeId: workspaceId, path: folder }], commandPath: '' })
  const folderFiles = createFolderFiles(workplaces)
  const decks = createDeckDrawer(DEVICE_PROGRAM, path.join(ownFolder, 'drawn-decks'))
  const slides = createSlidePreviews(decks, () => {})
  const renamed = new Map<string, string>()
  const findRenamed = async (_workspaceId: string, formerPath: string) => renamed.get(formerPath)
  const documents = { texts: TEST_TEXTS, slides }
  const files = fileQueryHandlers({ ...device, folderFiles, findRenamed, ...documents, isUser: () => true })
  const port = createTestPort({ ...device.handlers, ...files })
  const chat = await startConversation(port, hasFolder ? { workspace_id: workspaceId } : {})

  async function list(target: FileQueryTarget, query: FileListQuery): Promise<FileEntry[]> {
    const { entries, next_cursor: cursor } = await port.listFiles(target, query)
    return cursor === null ? [...entries] : [...entries, ...(await list(target, { ...query, cursor }))]
  }
  return {
    device,
    port,
    folder,
    workspace: { workspace_id: workspaceId },
    chat,
    renamed,
    async write(contents) {
      for (const [name, content] of Object.entries(contents)) {
        const file = path.join(folder, name)
        await mkdir(path.dirname(file), { recursive: true })
        await writeFile(file, content)
      }
    },
    names: async (target, query) => (await list(target, query)).map(({ name }) => name),
    async entry(target, query, name) {
      const found = (await list(target, query)).find((one) => one.name === name)
      if (!found) throw new Error(`There is no ${name}`)
      return found
    },
    async close() {
      device.close()
      await rm(root, { recursive: true })
    },
  }
}
