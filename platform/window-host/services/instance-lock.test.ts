/*
 * Exercises `acquireInstanceLock` with real lock files and sockets. Where separate processes
 * matter, `launch` starts children that report on their standard output, which the tests poll; the
 * other tests ask for the lock repeatedly within this process. Each test gets a fresh `root`, and
 * the children are ended before it is deleted.
 */
import { spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { acquireInstanceLock } from './instance-lock.ts'

let root = ''
const launched: ChildProcess[] = []

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'instance-lock-'))
})

afterEach(async () => {
  await Promise.all(launched.splice(0).map(end))
  await rm(root, { recursive: true })
})

/** Another process that asks for the lock; it prints "held" or "refused", and later what it takes over. */
function launch(folder: string, name: string, patienceMs = 10_000) {
  // The interval keeps a holder alive, since the server for launches is unreferenced and would let
  // the process end. A refused child ends by itself.
  const script = `
    import { acquireInstanceLock } from ${JSON.stringify(new URL('./instance-lock.ts', import.meta.url))}
    const lock = await acquireInstanceLock(${JSON.stringify({ folder, commandLine: [name], patienceMs })})
    console.log(lock ? 'held' : 'refused')
    lock?.onLaunch((commandLine) => console.log(commandLine[0]))
    if (lock) setInterval(() => {}, 1000)`
  const child = spawn(process.execPath, ['--input-type=module', '-e', script], { stdio: ['ignore', 'pipe', 'inherit'] })
  launched.push(child)
  const lines: string[] = []
  createInterface(child.stdout).on('line', (line) => lines.push(line))
  return { child, lines }
}

async function end(child: ChildProcess): Promise<void> {
  // A child that is already gone emits no second `exit`, so waiting for it would hang. After a
  // death by signal only `signalCode` is set.
  if (child.exitCode !== null || child.signalCode !== null) return
  // SIGKILL also ends a child frozen by SIGSTOP; SIGTERM would stay pending.
  child.kill('SIGKILL')
  await once(child, 'exit')
}

test('of many launches at one moment exactly one holds the lock and hears of all others', async () => {
  const folder = join(root, 'not', 'there', 'yet')
  const names = ['a', 'b', 'c', 'd', 'e', 'f']
  const launches = names.map((name) => launch(folder, name))
  await vi.waitFor(() => expect(launches.every(({ lines }) => lines.length > 0)).toBe(true))

  const holders = launches.filter(({ lines }) => lines[0] === 'held')
  expect(holders).toHaveLength(1)
  const others = names.filter((_, index) => launches[index] !== holders[0])
  // The first line is "held"; the names after it come in order of arrival, hence the sorting.
  await vi.waitFor(() => expect(holders[0]!.lines.slice(1).sort()).toEqual(others))
})

test('the lock of a killed holder is free at once, that of a frozen one never', async () => {
  // The two long names alone make 160 bytes, more than `MAX_SOCKET_PATH`, so the socket gets its
  // short hashed address outside the folder.
  const folder = join(root, 'deep'.repeat(20), 'deep'.repeat(20))
  const first = launch(folder, 'first')
  await vi.waitFor(() => expect(first.lines).toEqual(['held']))

  // A stopped process keeps its file lock and its listening socket, but never replies, so the
  // second launch runs out of patience.
  first.child.kill('SIGSTOP')
  // `expect.unreachable` throws when called, so anything logged fails the test.
  const options = { folder, commandLine: ['second'], log: expect.unreachable }
  await expect(acquireInstanceLock({ ...options, patienceMs: 300 })).rejects.toMatchObject({
    code: 'INSTANCE_NOT_RESPONDING',
  })
  await end(first.child)
  const lock = await acquireInstanceLock({ ...options, patienceMs: 300 })
  expect(lock).not.toBeNull()
  lock?.release()
})

test('damage to its files does not keep the application from starting', async () => {
  // SQLite reports this text as no database, upon which the file is emptied and locked anew.
  await writeFile(join(root, 'instance.lock'), 'no database, as after a crash of the whole computer')
  // A folder with content in the socket's place has to be removed recursively before the server
  // can listen there.
  await mkdir(join(root, 'launches.sock/something'), { recursive: true })
  const options = { folder: root, commandLine: ['later'], log: expect.unreachable }
  const lock = await acquireInstanceLock(options)
  expect(await acquireInstanceLock(options)).toBeNull()
  lock?.release()
})

test('a launch that comes before anybody listens is kept', async () => {
  const options = { folder: root, log: expect.unreachable }
  const lock = await acquireInstanceLock({ ...options, commandLine: [] })
  // Null means that the holder has confirmed the command line, although no listener is set;
  // `onLaunch` then delivers it at once.
  expect(await acquireInstanceLock({ ...options, commandLine: ['--open', 'quillstead:日本'] })).toBeNull()
  const heard = vi.fn()
  lock?.onLaunch(heard)
  expect(heard).toHaveBeenCalledExactlyOnceWith(['--open', 'quillstead:日本'])

  lock?.release()
  const next = await acquireInstanceLock({ ...options, commandLine: [] })
  expect(next).not.toBeNull()
  next?.release()
})

test('a launch during the end of the application takes its place', async () => {
  const options = { folder: root, commandLine: [], log: expect.unreachable }
  const ending = await acquireInstanceLock(options)
  // This closes the socket but keeps the lock, so the next launch can neither lock nor hand over,
  // and retries until the release 100 ms later.
  ending?.refuseLaunches()
  const heard = vi.fn()
  ending?.onLaunch(heard)
  setTimeout(() => ending?.release(), 100)
  const next = await acquireInstanceLock(options)
  expect(next).not.toBeNull()
  expect(heard).not.toHaveBeenCalled()
  next?.release()
})
