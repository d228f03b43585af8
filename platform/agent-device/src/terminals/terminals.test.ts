import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createInterface } from 'node:readline'
import { TerminalSessionState } from '@quillstead/agent-protocol/local_runtime'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { inMemoryClient } from '../in-memory-client.fixture.ts'
import { createWorkplaces } from '../tool-contract/workplaces.ts'
import { runCommand } from '../tools/terminal/run-command.ts'
import { terminalHandlers } from './terminal-handlers.ts'
import { createTerminalSessions, type TerminalSessions } from './terminal-sessions.ts'

const conversationId = 'conversation'
const workspaceId = 'workspace'
const { RUNNING, EXITED, CLOSED } = TerminalSessionState

let folder: string
let sessions: TerminalSessions
let client: ReturnType<typeof inMemoryClient>

beforeEach(() => {
  vi.stubEnv('SHELL', '/bin/sh')
  vi.stubEnv('QUILLSTEAD_SECRET', '1')
  folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'terminals-')))
  mkdirSync(path.join(folder, 'own'))
  mkdirSync(path.join(folder, 'work/inside'), { recursive: true })
  const workplaces = createWorkplaces(path.join(folder, 'own'))
  const workspaceRoots = [{ runtimeScopeId: workspaceId, path: path.join(folder, 'work') }]
  workplaces.update({ workspaceRoots, commandPath: '/usr/bin:/bin' })
  sessions = createTerminalSessions()
  client = inMemoryClient(terminalHandlers(sessions, workplaces))
})
afterEach(async () => {
  await sessions.closeAll()
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

async function open(part: object = {}) {
  const request = { conversationId, workspaceId, cwd: '.', rows: 30, cols: 100, ...part }
  return (await client.terminalOpen(request)).session!
}

const run = (script: string) => open({ program: 'sh', arguments: ['-c', script] })
const read = (sessionId: string, afterCursor = 0n, maxBytes = 2n ** 30n) =>
  client.terminalRead({ conversationId, sessionId, afterCursor, maxBytes })

async function textOf(sessionId: string): Promise<string> {
  return Buffer.concat((await read(sessionId)).chunks.map(({ data }) => data)).toString()
}

const type = (sessionId: string, text: string) =>
  client.terminalWrite({ conversationId, sessionId, data: Buffer.from(text) })
const shows = (sessionId: string, text: string | RegExp) =>
  vi.waitFor(async () => expect(await textOf(sessionId)).toMatch(text))
const ended = ({ sessionId }: { sessionId: string }) =>
  vi.waitFor(async () => {
    const { state, exitCode } = await read(sessionId, 2n ** 50n)
    expect(state).toBe(EXITED)
    return exitCode
  })

test('a terminal has the user’s shell, its folder, and nothing of the device', async () => {
  await open()
  const session = await open({ cwd: 'inside', environment: { GREETING: '你好' } })
  expect(session).toMatchObject({
    program: '/bin/sh',
    workspaceId,
    rows: 30,
    cols: 100,
    state: RUNNING,
    selected: true,
  })
  const { sessionId } = session
  await type(sessionId, 'pwd; echo "$TERM $PATH $QUILLSTEAD_SECRET. $GREETING"; stty size\r')
  await shows(sessionId, /work\/inside\r\nxterm-256color \/usr\/bin:\/bin \. 你好\r\n30 100\r\n/)
  // Not even the other terminal. Shells keep some files at numbers of their own.
  const files = execFileSync('ls', ['-l', `/proc/${session.processId}/fd`]).toString()
  expect(files).not.toMatch(/ptmx|pipe|socket/)
  await client.terminalResize({ conversationId, sessionId, rows: 5, cols: 2000 })
  await type(sessionId, 'stty size\r')
  await shows(sessionId, '\r\n5 1000\r\n')
  await type(sessionId, 'exit 3')
  expect((await client.terminalList({ conversationId })).sessions).toMatchObject([
    { selected: false },
    { hasUnsubmittedInput: true },
  ])
  await type(sessionId, '\r')
  expect(await ended(session)).toBe(3)
  expect(await type(sessionId, 'too late')).toEqual({ sessionId, state: EXITED })
})

test('commands get nothing of the device either', async () => {
  await open()
  const options = { folder, searchPath: '', timeoutMs: 60_000, signal: new AbortController().signal }
  const { stdout } = await runCommand({ ...options, command: 'env; ls -l /proc/$$/fd' })
  expect(stdout).toContain('PATH=')
  expect(stdout).not.toMatch(/QUILLSTEAD_|ptmx/)
})

test('output comes in numbered chunks that fit into any read, and the last of it is kept', async () => {
  const session = await run('stty -opost; seq 2000000')
  const { sessionId } = session
  await ended(session)
  expect((await textOf(sessionId)).slice(-16)).toBe('1999999\n2000000\n')
  const { chunks, truncatedBeforeCursor, nextCursor } = await read(sessionId)
  expect(truncatedBeforeCursor).toBe(true)
  const cursors = chunks.map(({ cursor }) => cursor)
  expect(cursors).toEqual(cursors.map((_, index) => nextCursor - BigInt(cursors.length - 1 - index)))
  const sizes = chunks.map(({ data }) => data.length)
  expect(Math.max(...sizes)).toBe(16 * 1024)
  const kept = sizes.reduce((one, other) => one + other)
  expect(kept).toBeGreaterThan(8 * 2 ** 20 - 16 * 1024)
  expect(kept).toBeLessThanOrEqual(8 * 2 ** 20)

  const middle = cursors.at(-3)!
  const small = await read(sessionId, middle, 1n)
  expect(small).toMatchObject({
    chunks: [{ cursor: middle + 1n }],
    nextCursor: middle + 1n,
    truncatedBeforeCursor: false,
  })
  expect(await read(sessionId, nextCursor)).toMatchObject({ chunks: [], nextCursor })
})

test('a conversation shows the terminal that was opened or chosen last, and has no way to those of others', async () => {
  const [one, two, three] = [await open(), await open(), await open()]
  const selected = async () =>
    (await client.terminalList({ conversationId })).sessions.flatMap((each) => (each.selected ? each.sessionId : []))
  expect(await selected()).toEqual([three.sessionId])
  await client.terminalSelect({ conversationId, sessionId: one.sessionId })
  expect(await selected()).toEqual([one.sessionId])
  expect(await client.terminalClose({ conversationId, sessionId: one.sessionId })).toMatchObject({ state: CLOSED })
  expect(await selected()).toEqual([three.sessionId])

  const foreign = { conversationId: 'other', sessionId: two.sessionId }
  await expect(client.terminalWrite({ ...foreign, data: new Uint8Array() })).rejects.toThrow('does not exist')
  await expect(client.terminalClose({ conversationId, sessionId: one.sessionId })).rejects.toThrow('does not exist')
  expect(await client.terminalList({ conversationId: 'other' })).toMatchObject({ sessions: [] })
})

test.each([
  [{ workspaceId: 'unknown' }, 'WORKSPACE_UNAVAILABLE'],
  [{ cwd: 'missing' }, 'WORKSPACE_UNAVAILABLE'],
  [{ program: 'no-such-program' }, 'INVALID_REQUEST'],
  [{ program: './inside' }, 'INVALID_REQUEST'],
])('%j is refused', async (part, code) => {
  await expect(open(part)).rejects.toMatchObject({ code })
  expect(sessions.list(conversationId)).toEqual([])
})

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

test('closing ends what is on the screen, also if it doesn’t care, but not what was detached', async () => {
  const { sessionId, processId } = await open()
  await type(sessionId, 'nohup sleep 60 >/dev/null 2>&1 & echo "detached $!"\r')
  await shows(sessionId, /detached \d+/)
  const detached = Number(/detached (\d+)/.exec(await textOf(sessionId))![1])
  await type(sessionId, `sh -c 'trap "" HUP; echo "stubborn $$"; while :; do sleep 1; done'\r`)
  await shows(sessionId, /stubborn \d+/)
  const stubborn = Number(/stubborn (\d+)/.exec(await textOf(sessionId))![1])
  expect(sessions.isBusy()).toBe(true)
  await client.terminalClose({ conversationId, sessionId })
  expect(sessions.isBusy()).toBe(false)
  await vi.waitFor(() => expect([processId!, stubborn].filter(isAlive)).toEqual([]))
  expect(isAlive(detached)).toBe(true)
  process.kill(detached)
})

test('terminals end with the device, however that ends', async () => {
  const program = `
    import { createTerminalSessions } from ${JSON.stringify(path.join(import.meta.dirname, 'terminal-sessions.ts'))}
    const sessions = createTerminalSessions()
    const place = { conversationId: 'a', workspaceId: '', openedBy: 'user' }
    const order = { folder: '.', program: 'sleep', arguments: ['60'], commandPath: '/bin', size: { rows: 9, cols: 9 } }
    for (let count = 0; count < 3; count++) console.log((await sessions.open(place, order)).terminal.processId)`
  const device = spawn(process.execPath, ['--input-type=module', '-e', program], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  const programs: number[] = []
  for await (const line of createInterface(device.stdout)) {
    programs.push(Number(line))
    if (programs.length === 3) break
  }
  expect(programs.filter(isAlive)).toEqual(programs)
  device.kill('SIGKILL')
  await once(device, 'exit')
  await vi.waitFor(() => expect(programs.filter(isAlive)).toEqual([]))
})
