import path from 'node:path'
import { guessMime } from '@quillstead/desktop-host-storage/media-types'
import { type WorkspaceFileCommandDependencies, registerWorkspaceFileCommands } from '../commands/workspace-files.ts'
import { createCommandRegistry } from '../registry/command-registry.ts'
import { createQuillsteadWorkspaceFileCommandHelpers } from './quillstead-workspace-file-commands.ts'

/**
 * The domain is required because nothing here supplies a default for it.
 */
interface FileCommandOptions extends Partial<WorkspaceFileCommandDependencies> {
  quillsteadWorkspaceDomain: WorkspaceFileCommandDependencies['quillsteadWorkspaceDomain']
  emitToRenderer?(event: string, payload: unknown): unknown
}

/** The commands as the application has them. The system's part does nothing, unless it is given. */
export function createFileCommands(folder: string, { emitToRenderer = () => 0, ...overrides }: FileCommandOptions) {
  const shell = { openExternal: async () => {}, openPath: async () => '', showInFolder: () => {}, ...overrides.shell }
  const helpers = createQuillsteadWorkspaceFileCommandHelpers({
    app: { getPath: () => path.join(folder, 'home') },
    emitToRenderer,
    execFileAsync: async () => ({ stdout: '', stderr: '' }),
    guessMime,
    runtimeEnv: { workspaceRoot: path.join(folder, 'default'), userDataRoot: path.join(folder, 'data') },
    shell,
  })
  const registry = createCommandRegistry()
  const memory = new Map<string, unknown>()
  // Later entries win: overrides replace helpers and defaults, but the merged `shell` comes last,
  // or a given `shell` would drop the defaults merged into it.
  registerWorkspaceFileCommands(registry, {
    ...helpers,
    resolveDeviceBinaryForStartup: async () => '/device',
    createLocalPreviewUrl: (filePath) => `quillstead-preview:${filePath}`,
    createSiteUrl: async (pagePath) => `quillstead-preview:${pagePath}`,
    dialog: { open: async () => [] },
    renamedFileMemory: { read: async (key) => memory.get(key), write: async (key, value) => memory.set(key, value) },
    getMainWindow: () => null,
    guessMime,
    ...overrides,
    shell,
  })
  return { helpers, registry }
}
