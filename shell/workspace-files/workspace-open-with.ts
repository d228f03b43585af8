/** Hands files and folders of a workspace to other applications. */
import { mkdir } from 'node:fs/promises'
import type { LocalOpenMethod } from '@quillstead/types/workspace-files'
import type { ChildProcesses, HostSystem } from '../host/desktop-host.ts'
import type { CommandPayload } from '../registry/command-registry.ts'
import { type ConfinedEntry, confinedStatus, unlessMissing } from './confined-file.ts'
import { type OpenApplication, readLaunchServicesOpenApplications } from './launch-services.ts'
import { SYSTEM_DEFAULT_METHOD, buildLocalOpenMethods } from './local-open-methods.ts'
import { type WorkspacePaths, payloadPath, payloadText } from './workspace-paths.ts'

export interface WorkspaceOpenWith {
  /** With the preferred application, where the system can do that, or else with the default one. */
  openWorkspaceTarget(payload: CommandPayload): Promise<void>
  /** Opens a folder, and shows a file selected in its folder. */
  revealWorkspaceTarget(payload: CommandPayload): Promise<void>
  /**
   * Takes a plain path instead of a payload, so the caller resolves it first. Off macOS, for an
   * empty path or after a failed query, the default method is the only one.
   */
  listLocalOpenAppsFor(filePath: string): Promise<LocalOpenMethod[]>
}

export interface WorkspaceOpenWithDependencies {
  paths: WorkspacePaths
  shell: Pick<HostSystem, 'openPath' | 'showInFolder'>
  /**
   * Runs both the query for applications and the open command on macOS.
   */
  execFileAsync: ChildProcesses['run']
  resolveApplicationIconDataUrl?(application: OpenApplication): Promise<string | null>
  logger?: Pick<Console, 'warn'>
  platform?: NodeJS.Platform
}

export function createWorkspaceOpenWith({
  paths,
  shell,
  execFileAsync,
  resolveApplicationIconDataUrl,
  logger = console,
  platform = process.platform,
}: WorkspaceOpenWithDependencies): WorkspaceOpenWith {
  return {
    async openWorkspaceTarget(payload) {
      const { filePath } = await findTarget(payload)
      const preferredApp = payloadText(payload, 'preferred_app', 'preferredApp')
      // Off macOS the preferred application is ignored without an error.
      if (platform !== 'darwin' || !preferredApp) return openWithDefault(filePath)
      // Arguments go as a list, so a name such as "Visual Studio Code" stays one argument. If the
      // command fails or exceeds ten seconds, the call rejects; it doesn't fall back to the
      // default application.
      await execFileAsync('/usr/bin/open', ['-a', preferredApp, filePath], { timeoutMs: 10_000 })
    },

    async revealWorkspaceTarget(payload) {
      const { filePath, found } = await findTarget(payload)
      // For a missing target found is null, so it takes the branch for files.
      if (found?.status.isDirectory()) await openWithDefault(filePath)
      else shell.showInFolder(filePath)
    },

    async listLocalOpenAppsFor(filePath) {
      if (!filePath || platform !== 'darwin') return [SYSTEM_DEFAULT_METHOD]
      try {
        const applications = await readLaunchServicesOpenApplications(filePath, { run: execFileAsync, platform })
        // The await keeps a rejection inside this try; a bare return would let it pass the catch.
        return await buildLocalOpenMethods(applications, { loadIconDataUrl })
      } catch (error) {
        logger.warn('[workspace] failed to query LaunchServices open apps', error)
        return [SYSTEM_DEFAULT_METHOD]
      }
    },
  }

  /** By its real path where it exists, so that a link can't be pointed elsewhere before the application opens it. */
  async function findTarget(payload: CommandPayload): Promise<{ filePath: string; found: ConfinedEntry | null }> {
    const root = paths.workspaceRootOf(payload)
    const raw = payloadPath(payload, ...TARGET_FIELDS)
    if (!raw) throw new Error('路径为空')
    // Only the exact word "workspace" stands for the root. An entry of that name is reached as
    // "./workspace".
    const target = raw === 'workspace' ? root : paths.resolveScopedWorkspacePath(payload, ...TARGET_FIELDS)
    // The default workspace may not exist yet, so it is made before its status is read. Other
    // missing targets aren't created.
    if (target === paths.defaultQuillsteadWorkspaceDir()) await mkdir(target, { recursive: true })
    const found = await unlessMissing(confinedStatus(target, root), target, root)
    // A missing target has no real path and keeps the resolved one, which revealing can still use.
    return { filePath: found?.realPath ?? target, found }
  }

  async function openWithDefault(filePath: string): Promise<void> {
    // openPath doesn't reject when opening fails: it resolves to a message, empty on success.
    const failure = await shell.openPath(filePath)
    if (failure) throw new Error(failure)
  }

  // An icon that can't be loaded costs only the icon; the method is still offered. No resolver and
  // a null result both give the empty text.
  async function loadIconDataUrl(application: OpenApplication): Promise<string> {
    try {
      return (await resolveApplicationIconDataUrl?.(application)) ?? ''
    } catch (error) {
      logger.warn(`[workspace] failed to load application icon for ${application.path}`, error)
      return ''
    }
  }
}

/** Other schemes could start any program that is installed. */
export async function openWebLink(url: string, shell: Pick<HostSystem, 'openExternal'>): Promise<void> {
  const { protocol } = URL.parse(url) ?? {}
  if (protocol !== 'http:' && protocol !== 'https:') throw new Error('仅支持 http 或 https 链接')
  await shell.openExternal(url)
}

const TARGET_FIELDS = ['path', 'filePath', 'file_path', 'local_path', 'localPath']
