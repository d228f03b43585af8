/*
 * Runs the blocker with small Node scripts in place of the system's program: one stays until its
 * input ends, one fails at once, and one holds a connection open so that its end can be seen from
 * outside.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer, type AddressInfo, type Socket } from 'node:net'
import { expect, test, vi } from 'vitest'
import { createChildProcesses } from './child-processes.ts'
import { createPowerSaveBlocker } from './power-save-blocker.ts'

test('a blocker is started until it is stopped or its process ends', async () => {
  const program = { file: process.execPath, args: ['-e', 'process.stdin.resume()'] }
  const run = async () => ({ stdout: '', stderr: '' })
  // Any message to the log fails this test.
  const power = createPowerSaveBlocker({ run, log: expect.unreachable, program })
  const [first, second] = [power.start('any'), power.start('any')]
  // Ids count up from 1, so these two are 1 and 2, and 99 was never given out.
  expect([power.isStarted(first), power.isStarted(second), power.isStarted(99)]).toEqual([true, true, false])
  power.stop(first)
  expect([power.isStarted(first), power.isStarted(second)]).toEqual([false, true])
  power.close()
  expect(power.isStarted(second)).toBe(false)
})

test('where the system refuses, a blocker is not started from the first moment, and only who wants one hears of it', async () => {
  const log = vi.fn()
  const program = { file: process.execPath, args: ['-e', "console.error('no bus'); process.exit(1)"] }
  const run = vi.fn(createChildProcesses().run)
  const power = createPowerSaveBlocker({ run, log, program })
  power.tryOut()
  // `start` knows of the refusal only after the trial has failed.
  await expect(run.mock.results[0]!.value).rejects.toThrow()
  expect(log).not.toHaveBeenCalled()
  // An id comes back even now, but no child stands behind it.
  expect(power.isStarted(power.start('any'))).toBe(false)
  expect(log).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('no bus'))

  // An id has been given out by now, so this failure is logged without another `start`.
  power.tryOut()
  await vi.waitFor(() => expect(log).toHaveBeenCalledTimes(2))
})

test('a killed shell leaves no blocker behind', async () => {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  // The connection is unreferenced, so only the open input keeps this process alive.
  const blocker = `require('node:net').connect(${port}, '127.0.0.1').unref(); process.stdin.resume()`
  const shell = `
    import { createPowerSaveBlocker } from ${JSON.stringify(new URL('./power-save-blocker.ts', import.meta.url))}
    const program = { file: process.execPath, args: ['-e', ${JSON.stringify(blocker)}] }
    createPowerSaveBlocker({ run: async () => {}, log() {}, program }).start('any')`
  const child = spawn(process.execPath, ['--input-type=module', '-e', shell], { stdio: 'inherit' })
  const [socket] = (await once(server, 'connection')) as [Socket]
  const gone = once(socket.on('error', () => {}).resume(), 'close')
  // SIGKILL leaves the shell no moment to clean up; the system closes its end of the pipe.
  child.kill('SIGKILL')
  await gone
  server.close()
})
