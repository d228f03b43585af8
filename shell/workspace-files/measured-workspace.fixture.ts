/*
 * Gives benchmarks a temporary workspace whose commands can be called by name, and a way to
 * measure how long work blocks the event loop. The workspace and its database lie in one folder,
 * which disposal removes. The two parts are independent of each other.
 */
import { mkdtemp, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import { closeAllStateDbs } from '../state/quillstead-state-db.ts'
import { createQuillsteadWorkspaceDomain } from '../workspaces/quillstead-workspace-domain.ts'
import { createFileCommands } from './commands.fixture.ts'

/** A workspace with the real catalog behind its commands. */
export async function createMeasuredWorkspace() {
  const folder = await realpath(await mkdtemp(path.join(tmpdir(), 'quillstead-bench-')))
  const root = path.join(folder, 'default')
  const quillsteadWorkspaceDomain = createQuillsteadWorkspaceDomain({
    defaultWorkspaceDir: () => root,
    stateDbPath: () => path.join(folder, 'state.db'),
  })
  await quillsteadWorkspaceDomain.ensureDefaultWorkspace()
  const { registry } = createFileCommands(folder, { quillsteadWorkspaceDomain })
  return {
    root,
    call: (command: string, payload: object = {}) =>
      registry.dispatch(command, { workspace_id: 'workspace-default', ...payload }),
    async [Symbol.asyncDispose]() {
      // The databases lie in the folder, so they are closed before it is deleted.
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
  // Drops what was recorded while the monitor started.
  delay.reset()
  await work()
  // Lets the monitor have a turn, or a block at the very end of the work would go unrecorded.
  await sleep(5)
  delay.disable()
  // The histogram counts in nanoseconds.
  return delay.max / 1e6
}
