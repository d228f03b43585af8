import { invokeNativeWorkspaceFileRemoval } from '@quillstead/native-device-client/workspace-file-removal'
import type { AnswerOf, CommandHandler, Given } from '@quillstead/types/desktop-commands'
import type { WorkspaceCommands } from '@quillstead/types/desktop-commands/workspaces'
import type { HostDialogs, HostSystem, HostWindow } from '../host/desktop-host.ts'
import { finishBeforeQuit } from '../quit/finish-before-quit.ts'
import type { SiteAddresses } from '../protocols/site-addresses.ts'
import type { CommandRegistration } from '../registry/command-registry.ts'
import type { PresentationWorkspaceService } from '../workspace-files/quillstead-presentation-workspace-service.ts'
import type { WorkspaceFileCommandHelpers } from '../workspace-files/quillstead-workspace-file-commands.ts'
import { createDocumentImages } from '../workspace-files/document-images.ts'
import { type RenamedFileDependencies, createRenamedFiles } from '../workspace-files/renamed-files.ts'
import { type RenameAndRemovalDependencies, createRenameAndRemoval } from '../workspace-files/rename-and-removal.ts'
import { createTextSaveQueue } from '../workspace-files/text-save-queue.ts'
import { createTextSave } from '../workspace-files/text-save.ts'
import {
  type WorkspaceAuthorizationDependencies,
  createWorkspaceAuthorization,
} from '../workspace-files/workspace-authorization.ts'
import { openWebLink } from '../workspace-files/workspace-open-with.ts'
import {
  clearWorkspaceOutputs,
  deleteWorkspaceOutput,
  exportWorkspaceOutputs,
} from '../workspace-files/workspace-outputs.ts'
import type { AuthorizedPayload } from '../workspace-files/workspace-paths.ts'
import { createWorkspaceReads } from '../workspace-files/workspace-reads.ts'

export { registerWorkspaceFileCommands as register }

export interface WorkspaceFileCommandDependencies
  extends
    Pick<WorkspaceFileCommandHelpers, UsedHelpers>,
    Pick<WorkspaceAuthorizationDependencies, 'quillsteadWorkspaceDomain'>,
    Pick<RenamedFileDependencies, 'renamedFileMemory'>,
    Pick<RenameAndRemovalDependencies, 'resolveDeviceBinaryForStartup'> {
  removeNativeWorkspaceFile?: RenameAndRemovalDependencies['removeNativeWorkspaceFile']
  createLocalPreviewUrl(filePath: string): string
  createSiteUrl: SiteAddresses['createSiteUrl']
  guessMime(filePath: string): string
  dialog: Pick<HostDialogs, 'open'>
  getMainWindow(): HostWindow | null
  shell: Pick<HostSystem, 'openExternal'>
  quillsteadPresentationWorkspaceService?: PresentationWorkspaceService | null
  logger?: Pick<Console, 'warn'> & Partial<Pick<Console, 'debug'>>
}

type UsedHelpers =
  | 'closeWorkspaceWatcher'
  | 'defaultQuillsteadWorkspaceDir'
  | 'getWorkspaceFileNode'
  | 'listLocalOpenAppsFor'
  | 'listWorkspaceDirectory'
  | 'listWorkspaceFileTree'
  | 'listWorkspaceOutputFiles'
  | 'openWorkspaceTarget'
  | 'payloadPath'
  | 'resolveScopedWorkspacePath'
  | 'resolveWorkspaceDir'
  | 'revealWorkspaceTarget'
  | 'searchWorkspaceFiles'
  | 'watchWorkspaceDirectory'
  | 'whenWatching'

type InWorkspace<Name extends keyof WorkspaceCommands> = (payload: AuthorizedPayload) => Given<AnswerOf<Name>>

/** Commands on the files of a registered workspace. All but a few name it, and get nowhere else. */
export function registerWorkspaceFileCommands(
  registry: CommandRegistration,
  deps: WorkspaceFileCommandDependencies,
): void {
  const { payloadPath, resolveScopedWorkspacePath, logger = console } = deps
  const { withAuthorizedWorkspacePayload } = createWorkspaceAuthorization(deps)
  const reads = createWorkspaceReads(deps)
  const serializeTextSave = createTextSaveQueue(logger)
  const writeLocalTextFile = createTextSave({ resolveScopedWorkspacePath, serializeTextSave, logger })
  const { renameLocalFile, deleteLocalFile } = createRenameAndRemoval({
    resolveScopedWorkspacePath,
    serializeTextSave,
    resolveDeviceBinaryForStartup: deps.resolveDeviceBinaryForStartup,
    removeNativeWorkspaceFile: deps.removeNativeWorkspaceFile ?? invokeNativeWorkspaceFileRemoval,
  })
  const renamedFiles = createRenamedFiles({ ...deps, logger })
  const chooseFolder = async () => (await deps.dialog.open(deps.getMainWindow(), { folders: true }))[0] ?? null

  const inWorkspace = <Name extends keyof WorkspaceCommands>(command: Name, handle: InWorkspace<Name>) =>
    registry.register(command, ((payload) =>
      withAuthorizedWorkspacePayload(command, payload, handle)) as CommandHandler<Name>)
  /** Finds or shows what is named in a conversation, and changes nothing. */
  const showInWorkspace = <Name extends keyof WorkspaceCommands>(command: Name, handle: InWorkspace<Name>) =>
    registry.register(command, ((payload) =>
      withAuthorizedWorkspacePayload(command, payload, async (authorized) =>
        handle(await renamedFiles.follow(authorized)),
      )) as CommandHandler<Name>)
  // An editor may save in the very moment in which its window closes, and the application with it.
  const finish = finishBeforeQuit('workspace-file-changes')
  const changeInWorkspace = <Name extends keyof WorkspaceCommands>(command: Name, handle: InWorkspace<Name>) =>
    registry.register(command, ((payload) =>
      finish(withAuthorizedWorkspacePayload(command, payload, handle))) as CommandHandler<Name>)

  registry.register('workspace_open_external_url', ({ url }) => openWebLink(String(url), deps.shell))
  showInWorkspace('workspace_open_local_path', deps.openWorkspaceTarget)
  showInWorkspace('workspace_open_local_file', deps.openWorkspaceTarget)
  showInWorkspace('open_in_explorer', deps.openWorkspaceTarget)
  showInWorkspace('workspace_reveal_local_file', deps.revealWorkspaceTarget)
  registry.register('workspace_dir_pick_directory', chooseFolder)
  inWorkspace('workspace_list_file_tree', deps.listWorkspaceFileTree)
  inWorkspace('workspace_list_directory', deps.listWorkspaceDirectory)
  inWorkspace('workspace_search_files', deps.searchWorkspaceFiles)
  showInWorkspace('workspace_get_file_node', deps.getWorkspaceFileNode)
  showInWorkspace('workspace_create_local_preview_url', reads.createPreviewUrl)
  inWorkspace('workspace_read_presentation', reads.readPresentation)
  inWorkspace('workspace_read_local_file', reads.readLocalFile)
  changeInWorkspace('workspace_write_local_text_file', writeLocalTextFile)
  changeInWorkspace('workspace_store_document_image', createDocumentImages(deps))
  inWorkspace('workspace_read_local_file_chunk', reads.readLocalFileChunk)
  inWorkspace('workspace_stat_local_file', reads.statLocalFile)
  changeInWorkspace('workspace_rename_local_file', (payload) =>
    renamedFiles.remember(payload, () => renameLocalFile(payload)),
  )
  changeInWorkspace('workspace_delete_local_file', (payload) =>
    renamedFiles.forget(payload, () => deleteLocalFile(payload)),
  )
  showInWorkspace('workspace_list_local_open_apps', async (payload) =>
    deps.listLocalOpenAppsFor(await reads.confinedFilePath(payload)),
  )
  inWorkspace('watch_workspace_directory', async (payload) => {
    const watcherId = deps.watchWorkspaceDirectory(payload)
    await deps.whenWatching(watcherId)
    return watcherId
  })
  registry.register('stop_watching', (payload) =>
    deps.closeWorkspaceWatcher(payloadPath(payload, 'watcherId', 'watcher_id')),
  )
  registry.register('select_export_folder', chooseFolder)
  inWorkspace('list_workspace_outputs', ({ workspace_root }) => deps.listWorkspaceOutputFiles(workspace_root))
  changeInWorkspace('export_outputs', (payload) =>
    exportWorkspaceOutputs(payload.workspace_root, payloadPath(payload, 'targetPath', 'target_path')),
  )
  changeInWorkspace('clear_workspace_outputs', ({ workspace_root }) => clearWorkspaceOutputs(workspace_root))
  changeInWorkspace('delete_workspace_output', ({ workspace_root, filename }) =>
    deleteWorkspaceOutput(workspace_root, String(filename)),
  )
}
