import { mkdir, mkdtemp, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import { registerWorkspaceFileCommands } from '../commands/workspace-files.ts'
import { guessMime } from '../protocols/media-types.ts'
import { createCommandRegistry } from '../registry/command-registry.ts'
import { closeAllStateDbs } from '../state/quillstead-state-db.ts'
import { createQuillsteadWorkspaceDomain } from '../workspaces/quillstead-workspace-domain.ts'
import { createQuillsteadWorkspaceFileCommandHelpers } from './quillstead-workspace-file-commands.ts'

/** The commands as the application has them, with its catalog of workspaces, for measuring. */
export async function createMeasuredWorkspace() {
  const folder = await realpath(await mkdtemp(path.join(tmpdir(), 'quillstead-bench-')))
  const root = path.join(folder, 'workspace')
  await mkdir(root)
  const system = { openExternal: async () => {}, openPath: async () => '', showInFolder: () => {} }
  const helpers = createQuillsteadWorkspaceFileCommandHelpers({
    app: { getPath: () => folder },
    emitToRenderer: () => 0,
    execFileAsync: async () => ({ stdout: '', stderr: '' }),
    guessMime,
    runtimeEnv: { workspaceRoot: root, userDataRoot: folder },
    shell: system,
  })
  const registry = createCommandRegistry()
  registerWorkspaceFileCommands(registry, {
    ...helpers,
    quillsteadWorkspaceDomain: createQuillsteadWorkspaceDomain({
      defaultWorkspaceDir: () => root,
      stateDbPath: () => path.join(folder, 'state.db'),
    }),
    resolveDeviceBinaryForStartup: async () => '',
    createLocalPreviewUrl: (filePath) => filePath,
    dialog: { open: async () => [] },
    getMainWindow: () => null,
    guessMime,
    shell: system,
  })
  return {
    folder,
    root,
    call: (command: string, payload: object = {}) =>
      registry.dispatch(command, { workspace_id: 'workspace-default', ...payload }),
    async [Symbol.asyncDispose]() {
      helpers.closeAllWorkspaceWatchers()
      await closeAllStateDbs()
      await rm(folder, { recursive: true })
    },
  }
}

/** For how many milliseconds nobody else got a turn, at worst, while the work went on. */
export async function standstillOf(work: () => Promise<unknown>): Promise<number> {
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  await sleep(5)
  delay.reset()
  await work()
  await sleep(5)
  delay.disable()
  return delay.max / 1e6
}
