/*
 * Provides the helpers for workspace files as far as they can work on paths and bytes alone.
 * Whatever would list, open, search or watch files refuses, in one of two ways that share a
 * capability text. Only runtimeEnv is taken from the options.
 */
import path from 'node:path'
import { capabilityUnavailable, unavailable } from '@quillstead/native-device-host/errors'
import type { WorkspaceFileFunctions } from '../../commands/main-command-dependencies.ts'
import { fileIdentityFromStat, isChildPathInside, text } from '../../environment/shared-helpers.ts'
import type { QuillsteadRuntimeEnvironment } from '../../environment/runtime-environment.ts'
import type { HostApp, HostSystem } from '../../host/desktop-host.ts'
import type { CommandRegistration } from '../../registry/command-registry.ts'
import { registerUnavailableCommands } from './unavailable-commands.ts'

const CAPABILITY = 'Working with files'

/** Knows paths, but reads and changes nothing. */
export function createQuillsteadWorkspaceFileCommandHelpers({
  runtimeEnv,
}: {
  app: HostApp
  emitToRenderer(event: string, payload: unknown): number
  guessMime(filePath: string): string
  now(): string
  resolveApplicationIconDataUrl(applicationPath: string): Promise<string | null>
  runtimeEnv: QuillsteadRuntimeEnvironment
  shell: HostSystem
}): WorkspaceFileFunctions {
  const refuse = unavailable(CAPABILITY)
  // Throws during the call and returns no promise, for helpers whose callers use the result
  // directly.
  const refuseAtOnce = (): never => {
    throw capabilityUnavailable(CAPABILITY)
  }
  return {
    // Read at the time of the call, so a changed workspaceRoot would be seen.
    defaultQuillsteadWorkspaceDir: () => runtimeEnv.workspaceRoot,
    fileIdentityFromStat,
    fileNameFor: (filePath) => path.basename(filePath),
    isPathInside: isChildPathInside,
    // A single zero byte anywhere decides it. Empty content counts as text, and UTF-16 text with
    // Latin letters counts as binary.
    isProbablyBinary: (bytes) => bytes.includes(0),
    // The order of the fields is their priority: texts of '', '/a' and '/b' give '/a'. If none has
    // a text the result is an empty string, so callers must check for that.
    payloadPath: (payload, ...fields) => fields.map((field) => text(payload[field])).find(Boolean) ?? '',
    listLocalOpenAppsFor: async () => [],
    // False reports that no watcher was closed, as none can have been opened here.
    closeWorkspaceWatcher: () => false,
    getWorkspaceFileNode: refuse,
    listWorkspaceDirectory: refuse,
    listWorkspaceFileTree: refuse,
    listWorkspaceOutputFiles: refuse,
    openWorkspaceTarget: refuse,
    revealWorkspaceTarget: refuse,
    searchWorkspaceFiles: refuse,
    resolveScopedWorkspacePath: refuseAtOnce,
    resolveWorkspaceDir: refuseAtOnce,
    watchWorkspaceDirectory: refuseAtOnce,
    workspaceOutputPath: refuseAtOnce,
  }
}

export function registerWorkspaceFileCommands(registry: CommandRegistration): void {
  registerUnavailableCommands(registry, 'workspace-files', CAPABILITY)
}
