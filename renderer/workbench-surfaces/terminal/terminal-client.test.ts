/*
 * Runs the terminal client against a scripted device, then the value decoders, the output store
 * and the closing of terminals on their own. The client tests look at both ends: the payload that
 * reaches `invoke` and the decoded value that comes back. The store is given a read function whose
 * answer depends on the cursor it is asked for, so each refresh has to carry the cursor on from
 * the one before. The closing test needs no device, as it deals with what is shown and not with
 * what runs.
 */
import { expect, test, vi } from 'vitest'
import { createTerminalClient, type TerminalSessionTarget } from './terminal-client.ts'
import { TerminalSessionLifecycle } from './terminal-lifecycle.ts'
import { concatTerminalChunks, reconcileTerminalChunks, TerminalOutputStore } from './terminal-output-store.ts'
import {
  decodeTerminalOutputBytes,
  decodeTerminalSessionState,
  terminalCursor,
  terminalSize,
  type TerminalReadResult,
  type TerminalSession,
} from './terminal-values.ts'

const target: TerminalSessionTarget = { conversationId: 'c', runtimeWorkspaceId: 'w', workspacePath: '/w' }
const chunk = (cursor: number, length = 1) => ({ cursor: BigInt(cursor), data: new Uint8Array(length) })

/** A device that answers each command so. */
function clientOver(answers: Record<string, unknown>, state = 'ready') {
  const sent: unknown[] = []
  const ensureControlPlaneReadyForRead = vi.fn(async () => ({}) as never)
  const client = createTerminalClient({
    // Commands are noted under their short name, so `agent_runtime_terminal_session_open` is
    // looked up in `answers` as `open`. An operation without an answer gives undefined.
    async invoke(command, ...[payload]) {
      const operation = command.replace('agent_runtime_terminal_session_', '')
      sent.push([operation, payload])
      return answers[operation] as never
    },
    runtime: { getSnapshot: () => ({ state }) as never, ensureControlPlaneReadyForRead },
  })
  return { client, sent, ensureControlPlaneReadyForRead }
}

// The answer is odd on purpose: 5000 rows are cut to 1000, 0 columns become 80, state 2 reads as
// running, and a `selected` of 1 is not taken for true. The missing workspace becomes an empty
// string.
test('a terminal opens in the folder, once the agent is there', async () => {
  const session = {
    sessionId: 's',
    cwd: '/w',
    program: 'zsh',
    state: 2,
    rows: 5000,
    cols: 0,
    processId: 7,
    selected: 1,
  }
  const { client, sent, ensureControlPlaneReadyForRead } = clientOver(
    { open: { session }, list: { sessions: [] } },
    'starting',
  )
  // 2.5 rows are no usable size, so the request below carries the default 24 by 80.
  expect(await client.openTerminalSession(target, { rows: 2.5 })).toEqual({
    sessionId: 's',
    workspaceId: '',
    cwd: '/w',
    program: 'zsh',
    processId: 7,
    rows: 1000,
    cols: 80,
    state: 'running',
    hasUnsubmittedInput: false,
    selected: false,
  })
  const request = {
    conversationId: 'c',
    workspaceId: 'w',
    cwd: '/w',
    arguments: [],
    environment: {},
    rows: 24,
    cols: 80,
  }
  expect(sent).toEqual([['open', { request }]])
  // The state is `starting`, so the client first waits for readiness and gives the short operation
  // name as its reason.
  expect(ensureControlPlaneReadyForRead).toHaveBeenCalledWith('terminal_surface:open')
  expect(await client.listTerminalSessions(target)).toEqual([])
  // A blank id is refused while the request is being built, so nothing is sent. In the next line
  // the device does answer, but without a session, and decoding that fails.
  await expect(client.openTerminalSession({ ...target, runtimeWorkspaceId: ' ' })).rejects.toThrow('runtimeWorkspaceId')
  await expect(clientOver({ open: {} }).client.openTerminalSession(target)).rejects.toThrow()
})

test('what is typed goes out as bytes, and output comes back as bytes', async () => {
  const chunks = [{ cursor: '3', dataBase64: 'GwgN/w==' }]
  const { client, sent } = clientOver({
    write: { sessionId: 's', state: 'running' },
    read: { sessionId: 's', state: 3n, chunks, nextCursor: 3n, truncatedBeforeCursor: true, exitCode: 0 },
  })
  const diagnostic = { surfaceId: 'p', sequence: 1 }
  await client.writeTerminalInput(target, 's', 'é', diagnostic)
  expect(sent[0]).toEqual([
    'write',
    { request: { conversationId: 'c', sessionId: 's', data: Uint8Array.of(0xc3, 0xa9) }, diagnostic },
  ])
  // A limit of 1 byte is raised to the minimum, 16384, as the request below shows. State `3n`
  // decodes to exited although output still comes with it.
  expect(await client.readTerminalOutput(target, 's', 2n, 1)).toEqual({
    sessionId: 's',
    state: 'exited',
    chunks: [{ cursor: 3n, data: Uint8Array.of(0x1b, 8, 13, 0xff) }],
    nextCursor: 3n,
    truncatedBeforeCursor: true,
    exitCode: 0,
  })
  expect(sent[1]).toEqual([
    'read',
    { request: { conversationId: 'c', sessionId: 's', afterCursor: 2n, maxBytes: 16384n } },
  ])
})

test('odd values are put right or refused', () => {
  expect([-5, undefined, '7', 8n].map(terminalCursor)).toEqual([0n, 0n, 7n, 8n])
  expect(() => terminalCursor('1.5')).toThrow('1.5')
  expect(terminalSize({ rows: '40', cols: -3 })).toEqual({ rows: 40, cols: 80 })
  // In turn: no padding, too little, too much, padding in the middle, a space, and no text at all.
  for (const text of ['QQ', 'QQ=', 'Q===', 'QQ==QQ==', 'Q Q=', null])
    expect(() => decodeTerminalOutputBytes(text)).toThrow()
  for (const state of [0, 7, 'odd', undefined]) expect(() => decodeTerminalSessionState(state)).toThrow()
})

test('each piece of output counts once', () => {
  // Reading on from 4, the first 5 and 6 are taken. The second 6 and the 4 are dropped, one
  // counted as stale and the other as out of order. The device's `3n` lies behind the start, so it
  // is reported as a regression and the last accepted cursor, 6, is used.
  const answer = { chunks: [5, 6, 6, 4].map((cursor) => chunk(cursor)), nextCursor: 3n }
  expect(reconcileTerminalChunks(4n, answer)).toEqual({
    chunks: [chunk(5), chunk(6)],
    nextCursor: 6n,
    staleChunkCount: 1,
    outOfOrderChunkCount: 1,
    cursorRegressed: true,
  })
  expect(concatTerminalChunks([chunk(1, 2), chunk(2, 3)])).toHaveLength(5)
})

test('output is read once for all panels, and its latest 8 MiB are kept', async () => {
  // The index is the cursor read from: 5 MiB, then 4, then 9. After the second read 9 MiB are
  // held, so chunk 1 goes. The third chunk alone is over the limit, yet it stays whole, since the
  // newest piece is kept.
  const answers = [[chunk(1, 5 * 1024 ** 2)], [chunk(2, 4 * 1024 ** 2)], [chunk(3, 9 * 1024 ** 2)]]
  const read = vi.fn(async (_target: unknown, _id: string, after: bigint) => {
    if (after === 3n) throw new Error('gone')
    return {
      sessionId: 's',
      state: 'running',
      chunks: answers[Number(after)]!,
      nextCursor: after + 1n,
      truncatedBeforeCursor: false,
    } satisfies TerminalReadResult
  })
  const store = new TerminalOutputStore(read)
  const kept = () => store.snapshot('c', 's').chunks.map(({ cursor }) => cursor)
  await Promise.all([store.refresh(target, 's'), store.refresh(target, 's')])
  expect(read).toHaveBeenCalledOnce()
  await store.refresh(target, 's')
  expect(kept()).toEqual([2n])
  expect(store.snapshot('c', 's').truncatedBeforeCursor).toBe(true)
  // Whoever has already seen chunk 1 misses nothing, so for this reader the output is not cut off,
  // though it is for one who starts at the beginning.
  expect(store.snapshot('c', 's', 1n)).toMatchObject({ truncatedBeforeCursor: false, nextCursor: 2n })
  await store.refresh(target, 's')
  expect(kept()).toEqual([3n])
  // A failed read leaves the kept output as it was.
  await expect(store.refresh(target, 's')).rejects.toThrow('gone')
  expect(kept()).toEqual([3n])
  store.forget('c', 's')
  expect(kept()).toEqual([])
})

test('a terminal vanishes while it is closed, and comes back when that fails', () => {
  const lifecycle = new TerminalSessionLifecycle()
  const sessions = [{ sessionId: 's' }, { sessionId: 't' }] as TerminalSession[]
  // The second call gets false, so a caller can tell that closing is already under way.
  expect([lifecycle.beginClose('c', 's'), lifecycle.beginClose('c', 's')]).toEqual([true, false])
  expect(lifecycle.visible('c', sessions)).toEqual([{ sessionId: 't' }])
  expect([lifecycle.hasDismissed('c'), lifecycle.hasDismissed('')]).toEqual([true, false])
  lifecycle.closeFailed('c', 's')
  expect(lifecycle.visible('c', sessions)).toEqual(sessions)
})
