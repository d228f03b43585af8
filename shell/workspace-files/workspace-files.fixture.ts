import { lstat, mkdir, mkdtemp, realpath, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type {
  DocumentImageStored,
  LocalOpenMethod,
  WorkspaceDirectoryListing,
  WorkspaceFileChange,
  WorkspaceFileChunk,
  WorkspaceFileContent,
  WorkspaceFileNode,
  WorkspaceFileRemoved,
  WorkspaceFileRenamed,
  WorkspaceFileStatus,
  WorkspaceFileTree,
  WorkspaceOutputListing,
  WorkspacePresentationBundle,
  WorkspaceSearchResults,
  WorkspaceTextSaved,
} from '@quillstead/types/workspace-files'
import { onTestFinished, vi } from 'vitest'
import type { WorkspaceFileCommandDependencies } from '../commands/workspace-files.ts'
import { isInvalidCommandPayloadResult } from '../registry/command-results.ts'
import { createFileCommands } from './commands.fixture.ts'

/** A registered workspace in a folder of its own, with the commands that pages have for it. */
export async function createWorkspaceRoom(overrides: Partial<WorkspaceFileCommandDependencies> = {}) {
  const folder = await realpath(await mkdtemp(path.join(tmpdir(), 'workspace-')))
  onTestFinished(() => rm(folder, { recursive: true, force: true }))
  const at = (...names: string[]) => path.join(folder, 'ws', ...names)
  await mkdir(at())

  const changes: WorkspaceFileChange[] = []
  const system = {
    openExternal: vi.fn<(url: string) => Promise<void>>(async () => {}),
    openPath: vi.fn<(filePath: string) => Promise<string>>(async () => ''),
    showInFolder: vi.fn<(filePath: string) => void>(),
  }
  const registered = [{ id: 'notes', path: at() }]
  const { helpers, registry } = createFileCommands(folder, {
    quillsteadWorkspaceDomain: { handleCommand: async () => ({ handled: true, value: registered }) },
    emitToRenderer: (_event, change) => changes.push(change as WorkspaceFileChange),
    logger: { warn: vi.fn<Console['warn']>() },
    ...overrides,
    shell: system,
  })
  onTestFinished(() => void helpers.closeAllWorkspaceWatchers())

  return {
    /** Beside the workspace, which is its folder "ws". */
    folder,
    at,
    registered,
    registry,
    system,
    changes,
    /** Files by their names, with their folders. */
    async write(files: Record<string, string | Uint8Array>) {
      for (const [name, content] of Object.entries(files)) {
        await mkdir(path.dirname(at(name)), { recursive: true })
        await writeFile(at(name), content)
      }
    },
    /** A command on this workspace. In place of a defect its message comes back. */
    async call<Command extends keyof Replies>(command: Command, payload: object = {}): Promise<Replies[Command]> {
      const answer = await registry.dispatch(command, { workspace_id: 'notes', ...payload })
      if (!isInvalidCommandPayloadResult(answer)) return answer as Replies[Command]
      return answer.error.message.replace(`Invalid payload for ${command}: `, '') as never
    },
  }
}

interface Replies {
  workspace_open_external_url: void
  workspace_open_local_file: void
  workspace_reveal_local_file: void
  workspace_dir_pick_directory: string | null
  workspace_list_file_tree: WorkspaceFileTree
  workspace_list_directory: WorkspaceDirectoryListing
  workspace_search_files: WorkspaceSearchResults
  workspace_get_file_node: { node: WorkspaceFileNode }
  workspace_create_local_preview_url: { previewUrl: string }
  workspace_read_presentation: WorkspacePresentationBundle
  workspace_read_local_file: WorkspaceFileContent
  workspace_write_local_text_file: WorkspaceTextSaved
  workspace_store_document_image: DocumentImageStored
  workspace_read_local_file_chunk: WorkspaceFileChunk
  workspace_stat_local_file: WorkspaceFileStatus
  workspace_rename_local_file: WorkspaceFileRenamed
  workspace_delete_local_file: WorkspaceFileRemoved
  workspace_list_local_open_apps: LocalOpenMethod[]
  watch_workspace_directory: string
  stop_watching: boolean
  list_workspace_outputs: WorkspaceOutputListing
  export_outputs: true
  clear_workspace_outputs: true
  delete_workspace_output: true
}

/** Replaces a folder by a link to another one and back again, until it is gone or the answer is called. */
export function keepSwappingFolder(folder: string, elsewhere: string): () => Promise<void> {
  const [aside, link] = [path.join(folder, '../.aside'), path.join(folder, '../.link')]
  const someTime = async () => {
    for (let steps = Math.random() * 8; steps > 0; steps -= 1) await lstat(elsewhere)
  }
  let isSwapping = true
  const swapping = (async () => {
    await symlink(elsewhere, link)
    while (isSwapping) {
      await rename(folder, aside)
      await rename(link, folder)
      await someTime()
      await rename(folder, link)
      await rename(aside, folder)
      await someTime()
    }
  })().catch(() => {})
  return () => {
    isSwapping = false
    return swapping
  }
}
