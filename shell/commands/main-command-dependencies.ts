/*
 * Describes, as types alone, what the registrars of main commands can be given. The bag is an
 * intersection, so one object has to satisfy all of its parts at once, while a registrar can
 * narrow it with `Pick`, as the local attachment commands do. Some parts are declared here and
 * others beside the registrar or owner that reads them. Since the imports are type-only and vanish
 * at run time, naming those modules here loads none of them.
 */
import type { BrowserUseCommandDependencies } from '@quillstead/native-device-host/browser-use/browser-use-commands'
import type { DeviceToolProviderRuntime } from '@quillstead/native-device-host/device-tools/provider-runtime'
import type { ClearedAttachments, LocalAttachment, LocalAttachmentListing } from '@quillstead/types/workspace-files'
import type { QuillsteadRuntimeEnvironment } from '../environment/runtime-environment.ts'
import type { ChildProcesses, HostDialogs, HostScreen, HostSystem, HostWindow } from '../host/desktop-host.ts'
import type { AppUpdater } from '../owners/app-updater.ts'
import type { DamageReports } from '../owners/damage-reports.ts'
import type { TaskHubExternalLinkDependencies } from '../owners/task-hub-external-links.ts'
import type { SiteAddresses } from '../protocols/site-addresses.ts'
import type { SkillArchiveDownloader } from '../skills/skill-archive-downloader.ts'
import type { PresentationWorkspaceService } from '../workspace-files/quillstead-presentation-workspace-service.ts'
import type { RenamedFileDependencies } from '../workspace-files/renamed-files.ts'
import type { WorkspaceFileCommandHelpers } from '../workspace-files/quillstead-workspace-file-commands.ts'
import type { QuillsteadWorkspaceDomain } from '../workspaces/quillstead-workspace-domain.ts'
import type { ComputerUseCommandDependencies } from './computer-use.ts'
import type { DesktopCommandDependencies } from './desktop.ts'
import type { ModelConnectionCommandDependencies } from './model-connections.ts'

/**
 * The one bag that every command registrar gets. Each registrar declares the members that it reads; owners that may
 * change or come later are read through the bag at each call.
 */
export type MainCommandDependencies = DesktopCommandDependencies &
  BrowserUseCommandDependencies &
  ComputerUseCommandDependencies &
  ModelConnectionCommandDependencies &
  TaskHubExternalLinkDependencies &
  ShellFacilities &
  ShellOwners &
  WorkspaceFileCommandHelpers &
  LocalAttachmentFunctions

/**
 * `shell` and `clipboard` share one type, so a single host object can fill both places.
 */
interface ShellFacilities {
  dialog: HostDialogs
  screen: HostScreen
  shell: HostSystem
  clipboard: HostSystem
  /** Null where the system asks for no such permission. */
  systemPreferences: { isAccessibilityTrusted(prompt: boolean): boolean } | null
  execFileAsync: ChildProcesses['run']
  logger: Pick<Console, 'info' | 'warn' | 'error'>
  /** ISO date-time text in UTC. */
  now(): string
  runtimeEnv: QuillsteadRuntimeEnvironment
  /** Broadcasts to every window; answers how many it reached. */
  emitToRenderer(event: string, payload: unknown): number
  /**
   * Can be null, so a command has to ask at the time of the call and cope with having no window.
   */
  getMainWindow(): HostWindow | null
  /** For commands that call other commands. */
  invokeCommand(command: string, payload?: unknown): Promise<unknown>
  guessMime(filePath: string): string
  createLocalPreviewUrl(filePath: string): string
  createSiteUrl: SiteAddresses['createSiteUrl']
  renamedFileMemory: RenamedFileDependencies['renamedFileMemory']
}

/**
 * Note that `componentHostClient` is a property and not a function: code that copies it out of the
 * bag at registration keeps the value of that moment, null included.
 */
interface ShellOwners {
  appUpdater: AppUpdater
  damageReports: DamageReports
  agentRuntimeDeviceCommands: {
    /**
     * The type parameter carries the mutation's own result through to `value`, beside the flag
     * that tells whether the runtime was reloaded.
     */
    mutateDeviceProcessBootstrap<Value>(
      mutation: () => Promise<Value>,
      options: { reason: string },
    ): Promise<{ value: Value; runtimeReloaded: boolean }>
  }
  /**
   * Typed as a bare object, so code can pass it on but cannot read a member without narrowing it
   * first.
   */
  deviceCapabilityReconciler: object
  deviceToolProviderRuntime: Pick<DeviceToolProviderRuntime, 'status' | 'setEnabled' | 'computerPermissions'>
  /** Changes with the account's device slot. */
  readonly componentHostClient: object | null
  quillsteadPresentationWorkspaceService: PresentationWorkspaceService
  quillsteadWorkspaceDomain: QuillsteadWorkspaceDomain
  skillArchiveDownloader: SkillArchiveDownloader
  defaultBrowserSessionId: string
  resolveDeviceBinaryForStartup(): Promise<string>
}

/**
 * The functions that work on stored attachments take the root as their first argument, so the
 * caller decides which store is meant. The two pickers take none.
 */
export interface LocalAttachmentFunctions {
  clearLocalAttachments(userDataRoot: string, options: { category?: string }): Promise<ClearedAttachments>
  /**
   * Answers a path at once and promises nothing about the folder; the command that opens it
   * creates the folder first.
   */
  getLocalAttachmentRoot(userDataRoot: string): string
  listLocalAttachments(userDataRoot: string): Promise<LocalAttachmentListing>
  /**
   * `bytes` is `unknown` because the command forwards it without narrowing, so an implementation
   * has to check its form before use.
   */
  storeLocalAttachment(
    userDataRoot: string,
    request: { bytes: unknown; fileName?: string; mimeType?: string },
  ): Promise<LocalAttachment>
  storeLocalAttachmentFromPath(
    userDataRoot: string,
    filePath: string,
    request: { fileName?: string; mimeType?: string },
  ): Promise<LocalAttachment>
  /**
   * Cancelling is an ordinary answer and not a rejection. Look at `canceled` before the paths,
   * which are present in the type either way.
   */
  pickLocalAttachmentFiles(): Promise<{ canceled: boolean; filePaths: string[] }>
  pickLocalSkillArchiveFile(): Promise<{ canceled: boolean; filePath: string }>
}
