/*
 * Defines the terminal values of the renderer and builds them from untyped answers of the device.
 * Ids, states, cursors and output bytes that can't be read raise an error, since guessing would
 * mix up terminals or their output. Sizes fall back to defaults, optional numbers are left out,
 * and flags count only if they are exactly true. Each decoder builds a new object from the members
 * it knows, so others don't get through.
 */
import { type WordOf, valueOf, wordOf } from '@quillstead/agent-protocol/enum-words'
import * as device from '@quillstead/agent-protocol/local_runtime'
import { isJsonObject, membersOrNone, type Untested } from '@quillstead/types/json-object'

// What the device tells of terminals, checked.

/** The first two take input. */
export type TerminalSessionState = WordOf<typeof device.TerminalSessionState>

export interface TerminalSession {
  readonly sessionId: string
  readonly workspaceId: string
  readonly cwd: string
  readonly program: string
  readonly processId?: number
  readonly rows: number
  readonly cols: number
  readonly state: TerminalSessionState
  readonly exitCode?: number
  /** Something was typed, but not sent off. */
  readonly hasUnsubmittedInput: boolean
  /** One of each conversation is. */
  readonly selected: boolean
}

/** A piece of output as it came from the program. The cursors of a terminal count 1, 2, 3 and so on. */
export interface TerminalOutputChunk {
  readonly cursor: bigint
  readonly data: Uint8Array
}

export interface TerminalReadResult {
  readonly sessionId: string
  readonly chunks: readonly TerminalOutputChunk[]
  /** Read after this one next time. */
  readonly nextCursor: bigint
  /** The device no longer has all that was asked for. */
  readonly truncatedBeforeCursor: boolean
  readonly state: TerminalSessionState
  readonly exitCode?: number
}

export interface TerminalCommandResult {
  readonly sessionId: string
  readonly state: TerminalSessionState
}

const MAX_SIDE = 1000
const DEFAULT_ROWS = 24
const DEFAULT_COLS = 80

export function decodeTerminalSession(message: unknown): TerminalSession {
  if (!isJsonObject(message)) throw new Error('The device has not answered a terminal')
  const value: Untested<device.TerminalSession> = message
  const processId = optionalSafeInteger(value.processId)
  const exitCode = optionalSafeInteger(value.exitCode)
  // A workspaceId that is absent becomes an empty string, whereas sessionId, cwd and program must
  // hold text. An exit code of 0 is kept, because only undefined leaves the member out.
  return {
    sessionId: requireTerminalText(value.sessionId, 'sessionId'),
    workspaceId: textOrDigits(value.workspaceId),
    cwd: requireTerminalText(value.cwd, 'cwd'),
    program: requireTerminalText(value.program, 'program'),
    ...(processId !== undefined && { processId }),
    ...terminalSize(value),
    state: decodeTerminalSessionState(value.state),
    ...(exitCode !== undefined && { exitCode }),
    hasUnsubmittedInput: value.hasUnsubmittedInput === true,
    selected: value.selected === true,
  }
}

/** Comes as a number or as a word. */
export function decodeTerminalSessionState(value: unknown): TerminalSessionState {
  const number = typeof value === 'string' ? valueOf(device.TerminalSessionState, value as TerminalSessionState) : value
  // Where the look-up of a word gives nothing, the text itself is read as a number, so "2" is
  // treated like 2.
  const state = wordOf(device.TerminalSessionState, Number(number ?? value))
  if (!state) throw new Error(`Unknown state of a terminal: ${textOrDigits(value)}`)
  return state
}

export function decodeTerminalReadResult(value: unknown): TerminalReadResult {
  const answer = membersOrNone<device.TerminalReadResponse>(value)
  // Anything but a list counts as no output.
  const chunks: readonly unknown[] = Array.isArray(answer.chunks) ? answer.chunks : []
  const exitCode = optionalSafeInteger(answer.exitCode)
  return {
    ...decodeTerminalCommandResult(answer),
    chunks: chunks.map((chunk) => {
      // A chunk that isn't an object has no data, so decoding throws and the whole answer fails
      // instead of losing a piece unnoticed.
      const { cursor, dataBase64 } = isJsonObject(chunk) ? chunk : {}
      return { cursor: terminalCursor(cursor), data: decodeTerminalOutputBytes(dataBase64) }
    }),
    nextCursor: terminalCursor(answer.nextCursor),
    truncatedBeforeCursor: answer.truncatedBeforeCursor === true,
    ...(exitCode !== undefined && { exitCode }),
  }
}

export function decodeTerminalCommandResult(value: unknown): TerminalCommandResult {
  const { sessionId, state } = membersOrNone<device.TerminalSessionResponse>(value)
  return { sessionId: requireTerminalText(sessionId, 'sessionId'), state: decodeTerminalSessionState(state) }
}

export function decodeTerminalOutputBytes(text: unknown): Uint8Array {
  // atob alone would also take white space and absent padding. An empty text passes and gives no
  // bytes.
  if (typeof text !== 'string' || text.length % 4 !== 0 || !/^[A-Za-z0-9+/]*={0,2}$/.test(text)) {
    throw new Error('The output of the terminal is not valid base64')
  }
  const characters = atob(text)
  const bytes = new Uint8Array(characters.length)
  // atob gives one character for each byte. The bytes aren't decoded to text here, since a UTF-8
  // character may be split between two chunks.
  for (let index = 0; index < bytes.length; index++) bytes[index] = characters.charCodeAt(index)
  return bytes
}

export function requireTerminalText(value: unknown, field: string): string {
  // Text of nothing but spaces counts as absent, while the number 0 becomes "0" and passes.
  const text = textOrDigits(value).trim()
  if (!text) throw new Error(`A terminal needs its ${field}`)
  return text
}

/** A panel that isn't laid out yet gets the usual size. */
export function terminalSize(size: { readonly rows?: unknown; readonly cols?: unknown }): {
  rows: number
  cols: number
} {
  return { rows: terminalDimension(size.rows, DEFAULT_ROWS), cols: terminalDimension(size.cols, DEFAULT_COLS) }
}

export function terminalDimension(value: unknown, fallback: number): number {
  const side = Number(value)
  // "120" gives 120 and 5000 gives 1000, while 0, 12.5 and undefined give the fallback.
  return Number.isInteger(side) && side >= 1 ? Math.min(side, MAX_SIDE) : fallback
}

export function terminalCursor(value: unknown): bigint {
  try {
    // 7, "7" and 7n all give 7n. Absent and negative values give 0n, and "1.5" throws.
    const cursor = typeof value === 'bigint' ? value : BigInt(textOrDigits(value) || 0)
    return cursor > 0n ? cursor : 0n
  } catch (cause) {
    throw new Error(`Invalid cursor of a terminal: ${textOrDigits(value)}`, { cause })
  }
}

function optionalSafeInteger(value: unknown): number | undefined {
  // Number() turns null and an empty text into 0, which would make a program without an exit code
  // look as if it had succeeded.
  const number = value === undefined || value === null || value === '' ? NaN : Number(value)
  return Number.isSafeInteger(number) ? number : undefined
}

function textOrDigits(value: unknown): string {
  // Other types give an empty text, not something like "[object Object]" that would pass as an id.
  return ['string', 'number', 'bigint'].includes(typeof value) ? String(value) : ''
}
