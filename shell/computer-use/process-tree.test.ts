/*
 * Starts a small tree of real shell processes that ignore SIGTERM and checks that listing,
 * collecting and terminating together bring all of it to an end.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createChildProcesses } from '@quillstead/window-host/services/child-processes'
import { expect, onTestFinished, test, vi } from 'vitest'
import { collectDescendantPids, listProcesses, terminateProcessSet } from './process-tree.ts'

test.skipIf(process.platform === 'win32')(
  'a process ends with all that it has started, whatever it ignores',
  async () => {
    const { run, close } = createChildProcesses()
    onTestFinished(close)
    // An ignored signal stays ignored in the children. The `:` after the long sleep gives the
    // inner shell something left to do, so it has to run the sleep as a child of its own.
    const root = spawn('sh', ['-c', `trap '' TERM; sh -c 'sleep 1000; :' & while :; do sleep 0.05; done`])
    onTestFinished(() => void root.kill('SIGKILL'))
    const commandsBelow = async () => {
      const processes = await listProcesses(run)
      const pids = collectDescendantPids(root.pid!, processes)
      return { pids, commands: pids.map((pid) => processes.get(pid)!.command) }
    }
    await vi.waitFor(async () => expect((await commandsBelow()).commands).toContain('sleep 1000'))
    const { pids } = await commandsBelow()
    const ended = once(root, 'exit')
    // The last three must be left out: they mean the test itself, its process group, and every
    // process it may signal.
    await terminateProcessSet([...pids, root.pid!, process.pid, 0, -1])
    expect(await ended).toEqual([null, 'SIGKILL'])
    const left = await listProcesses(run)
    expect(pids.filter((pid) => left.get(pid)?.command === 'sleep 1000')).toEqual([])
  },
)
