import type { RuntimeServiceClient } from '@quillstead/native-device-host/runtime/runtime-service-client'
import { safeIdentifier } from './command-error.ts'
import type { Payload, Routes } from './handler-state.ts'

export interface TerminalDependencies {
  runtime: { runtimeServiceClient(): RuntimeServiceClient }
  /** Unless it says that it isn't enabled, it gets a record of each step. */
  terminalDiagnostics: { readonly enabled?: boolean; record(event: string, details: object): void }
}

/** Terminals live in the device. They outlast the page that has opened them, and the application. */
export function terminalRoutes({ runtime, terminalDiagnostics }: TerminalDependencies): Routes {
  async function invokeTerminal(operation: TerminalOperation, payload: Payload): Promise<unknown> {
    const isRecorded = terminalDiagnostics.enabled !== false
    const details = isRecorded ? requestDetails(operation, payload) : {}
    function record(step: 'received' | 'completed' | 'failed', more?: object): void {
      if (isRecorded) terminalDiagnostics.record(`terminal_${operation}_${step}`, { ...details, ...more })
    }

    if (RECORDED_WHOLE.has(operation)) record('received')
    try {
      const call = runtime.runtimeServiceClient()[METHODS[operation]] as (request: unknown) => Promise<Response>
      const response = await call(payload.request)
      if (isRecorded && (RECORDED_WHOLE.has(operation) || hasOutput(operation, response))) {
        record('completed', responseDetails(operation, response))
      }
      return operation === 'read' ? readableOutput(response) : response
    } catch (failure) {
      const { code } = (failure ?? {}) as { code?: unknown }
      record('failed', { errorCode: String(code ?? 'TERMINAL_OPERATION_FAILED') })
      throw failure
    }
  }

  const answer = (operation: TerminalOperation) => (payload: Payload) =>
    invokeTerminal(operation, payload) as Promise<never>
  return {
    agent_runtime_terminal_session_open: answer('open'),
    agent_runtime_terminal_session_list: answer('list'),
    agent_runtime_terminal_session_select: answer('select'),
    agent_runtime_terminal_session_read: answer('read'),
    agent_runtime_terminal_session_write: answer('write'),
    agent_runtime_terminal_session_resize: answer('resize'),
    agent_runtime_terminal_session_close: answer('close'),
  }
}

const METHODS = {
  open: 'terminalOpen',
  list: 'terminalList',
  select: 'terminalSelect',
  read: 'terminalRead',
  write: 'terminalWrite',
  resize: 'terminalResize',
  close: 'terminalClose',
} as const

type TerminalOperation = keyof typeof METHODS

/** Their steps are recorded always. The others come many times a second, or change nothing. */
const RECORDED_WHOLE: ReadonlySet<TerminalOperation> = new Set(['open', 'write', 'close'])

/** What is read of the device's answers. */
interface Response {
  sessionId?: unknown
  state?: unknown
  session?: { sessionId?: unknown; state?: unknown }
  chunks?: unknown
  nextCursor?: unknown
  truncatedBeforeCursor?: unknown
}

interface Chunk {
  cursor?: unknown
  data?: unknown
}

/** Control bytes reach the page as they are. */
function readableOutput(response: Response): Response {
  const { chunks } = response
  if (!Array.isArray(chunks)) return response
  return {
    ...response,
    chunks: chunks.map(({ cursor, data }: Chunk) => {
      const bytes = terminalBytes(data)
      const dataBase64 = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64')
      return { cursor, dataBase64 }
    }),
  }
}

function hasOutput(operation: TerminalOperation, { chunks, truncatedBeforeCursor }: Response): boolean {
  return operation === 'read' && (listOf(chunks).length > 0 || truncatedBeforeCursor === true)
}

function requestDetails(operation: TerminalOperation, payload: Payload): object {
  const request = (payload.request ?? {}) as Partial<Record<string, unknown>>
  const diagnostic = (payload.diagnostic ?? {}) as Partial<Record<string, unknown>>
  const bytes = operation === 'write' ? terminalBytes(request.data) : new Uint8Array()
  return {
    operation,
    senderWebContentsId: safeInteger(payload.senderWebContentsId),
    surfaceId: safeIdentifier(diagnostic.surfaceId),
    sequence: safeInteger(diagnostic.sequence),
    conversationId: safeIdentifier(request.conversationId),
    sessionId: safeIdentifier(request.sessionId),
    afterCursor: cursorText(request.afterCursor),
    byteLength: bytes.length,
    printableByteCount: bytes.reduce((count, byte) => count + (isControlByte(byte) ? 0 : 1), 0),
    controlBytes: controlBytesOf([bytes]),
  }
}

function responseDetails(operation: TerminalOperation, response: Response): object {
  if (operation !== 'read') {
    return {
      responseSessionId: safeIdentifier(response.sessionId ?? response.session?.sessionId),
      state: safeInteger(response.state ?? response.session?.state),
    }
  }
  const chunks = listOf(response.chunks) as Chunk[]
  const outputs = chunks.map(({ data }) => terminalBytes(data))
  return {
    responseSessionId: safeIdentifier(response.sessionId),
    chunkCount: chunks.length,
    chunkCursors: chunks.slice(0, 256).map(({ cursor }) => cursorText(cursor)),
    responseByteLength: outputs.reduce((length, output) => length + output.length, 0),
    responseControlBytes: controlBytesOf(outputs),
    nextCursor: cursorText(response.nextCursor),
    truncatedBeforeCursor: response.truncatedBeforeCursor === true,
  }
}

/** Each control byte once, in the order in which they first came. */
function controlBytesOf(outputs: readonly Uint8Array[]): number[] {
  const found: number[] = []
  // A look into a table is all that there's time for with each byte of a long output.
  const isWanted = Uint8Array.from({ length: 256 }, (_, byte) => (isControlByte(byte) ? 1 : 0))
  for (const output of outputs) {
    for (let index = 0; index < output.length; index++) {
      const byte = output[index]!
      if (isWanted[byte] === 0) continue
      isWanted[byte] = 0
      found.push(byte)
    }
  }
  return found
}

function isControlByte(byte: number): boolean {
  return byte < 0x20 || byte === 0x7f
}

/** Bytes may come as they are written in JSON. */
function terminalBytes(value: unknown): Uint8Array {
  if (value instanceof Uint8Array) return value
  if (Array.isArray(value)) return Uint8Array.from(value as number[])
  const { type, data } = (value ?? {}) as { type?: unknown; data?: unknown }
  return type === 'Buffer' && Array.isArray(data) ? Uint8Array.from(data as number[]) : new Uint8Array()
}

function cursorText(value: unknown): string {
  if (value == null || value === '') return ''
  try {
    return String(BigInt(value as string))
  } catch {
    return 'invalid'
  }
}

function safeInteger(value: unknown): number {
  const number = Number(value)
  return Number.isSafeInteger(number) && number >= 0 ? number : 0
}

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}
