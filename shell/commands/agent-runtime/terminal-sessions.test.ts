import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import type { RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createTerminalSessionDiagnostics } from './terminal-session-diagnostics.ts'
import { terminalRoutes } from './terminal-sessions.ts'

async function createTerminals(answers: Partial<Record<string, () => unknown>>, maxBytes?: number) {
  const logRoot = await mkdtemp(path.join(tmpdir(), 'terminals-'))
  onTestFinished(() => rm(logRoot, { recursive: true }))
  const diagnostics = createTerminalSessionDiagnostics({ logRoot, enabled: true, now: () => 5, maxBytes })
  const client = Object.fromEntries(
    Object.entries(answers).map(([method, answer]) => [method, async () => answer?.()]),
  ) as unknown as RuntimeServiceClient
  const routes = new Map<string, (payload: object) => unknown>(
    Object.entries(
      terminalRoutes({ runtime: { runtimeServiceClient: () => client }, terminalDiagnostics: diagnostics }),
    ),
  )
  return {
    diagnostics,
    call: (operation: string, request: object = {}, payload: object = {}) =>
      routes.get(`agent_runtime_terminal_session_${operation}`)!({ request, senderWebContentsId: 1, ...payload }),
    async lines() {
      await diagnostics.flush()
      const text = await readFile(diagnostics.path, 'utf8').catch(() => '')
      return text
        .split('\n')
        .filter(Boolean)
        .map((line) => JSON.parse(line) as { event: string; details: object })
    },
  }
}

test('output reaches the page byte for byte', async () => {
  const bytes = [0x1b, 0x08, 0x0d, 0xff]
  const chunks = [Uint8Array.from(bytes), bytes, { type: 'Buffer', data: bytes }, 'text'].map((data, index) => ({
    cursor: BigInt(index),
    data,
  }))
  const { call, lines } = await createTerminals({
    terminalRead: () => ({ sessionId: 's', chunks, nextCursor: 4n, truncatedBeforeCursor: false }),
  })
  const dataBase64 = Buffer.from(bytes).toString('base64')
  expect(await call('read')).toEqual({
    sessionId: 's',
    chunks: [
      { cursor: 0n, dataBase64 },
      { cursor: 1n, dataBase64 },
      { cursor: 2n, dataBase64 },
      { cursor: 3n, dataBase64: '' },
    ],
    nextCursor: 4n,
    truncatedBeforeCursor: false,
  })
  expect(await lines()).toMatchObject([
    {
      event: 'terminal_read_completed',
      details: {
        chunkCount: 4,
        chunkCursors: ['0', '1', '2', '3'],
        responseByteLength: 12,
        responseControlBytes: [27, 8, 13],
        nextCursor: '4',
      },
    },
  ])
})

test('the log tells what happened, never what was typed', async () => {
  const { call, lines } = await createTerminals({
    terminalWrite: () => ({ sessionId: 's', state: 2 }),
    terminalResize: () => ({ session: { sessionId: 's', state: 1 } }),
    terminalRead: () => ({ chunks: [], truncatedBeforeCursor: false }),
    terminalClose() {
      throw Object.assign(new Error('gone'), { code: 'RUNTIME_NOT_FOUND' })
    },
  })
  const data = Buffer.from('ls\r')
  const diagnostic = { surfaceId: 'a b', sequence: 3 }
  await call('write', { conversationId: 'c', sessionId: 's', afterCursor: 'abc', data }, { diagnostic })
  await call('resize')
  await call('read')
  await expect(call('close')).rejects.toMatchObject({ code: 'RUNTIME_NOT_FOUND' })
  const written = {
    operation: 'write',
    senderWebContentsId: 1,
    surfaceId: '',
    sequence: 3,
    conversationId: 'c',
    sessionId: 's',
    afterCursor: 'invalid',
    byteLength: 3,
    printableByteCount: 2,
    controlBytes: [13],
  }
  expect(await lines()).toMatchObject([
    { event: 'terminal_write_received', details: written, timestampMs: 5 },
    { event: 'terminal_write_completed', details: { ...written, responseSessionId: 's', state: 2 } },
    { event: 'terminal_close_received' },
    { event: 'terminal_close_failed', details: { errorCode: 'RUNTIME_NOT_FOUND' } },
  ])
})

test('a record is cut down to what may be kept', async () => {
  const { diagnostics, lines } = await createTerminals({})
  const deep = { a: { a: { a: { a: { a: { a: 1 } } } } } }
  diagnostics.record('x\n'.repeat(200), {
    accessToken: 't',
    dataBase64: 'd',
    senderWebContentsId: 4,
    text: '\u001b'.repeat(9) + 'y'.repeat(300),
    deep,
    list: Array.from({ length: 200 }, () => 1n),
    nothing: undefined,
  })
  const [{ event, details } = {}] = await lines()
  expect(event).toBe('x'.repeat(96))
  expect(details).toEqual({
    accessToken: '[REDACTED]',
    dataBase64: '[REDACTED]',
    senderWebContentsId: 4,
    text: 'y'.repeat(256),
    deep: { a: { a: { a: { a: { a: '[DEPTH_LIMIT]' } } } } },
    list: Array(128).fill('1'),
    nothing: null,
  })
})

test('the log keeps one older file', async () => {
  const { diagnostics, lines } = await createTerminals({}, 1024)
  await writeFile(`${diagnostics.path}.1`, 'older')
  await writeFile(diagnostics.path, 'x'.repeat(1000))
  diagnostics.record('terminal_open_received')
  expect(await lines()).toHaveLength(1)
  expect((await stat(`${diagnostics.path}.1`)).size).toBe(1000)
})

test('a log that can not be written disturbs nobody', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  const { diagnostics } = await createTerminals({})
  const logRoot = path.join(path.dirname(diagnostics.path), 'file')
  await writeFile(logRoot, '')
  const broken = createTerminalSessionDiagnostics({ logRoot, enabled: true })
  broken.record('terminal_open_received')
  await broken.flush()
  expect(warn).toHaveBeenCalledWith('[terminal-diagnostics] failed to append diagnostics', { code: 'EEXIST' })
})
