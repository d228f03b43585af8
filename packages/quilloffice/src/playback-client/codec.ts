import { type PlaybackKind, PlaybackComputationError, PlaybackStateError } from '../contracts/errors.ts'
import { failuresOf, joinFailures } from '../contracts/failures.ts'
import type { RenderedRaster } from '../contracts/kernel.ts'
import { MAX_FRAME_BYTES, MAX_INPUT_BYTES, MAX_REPLY_BYTES, MAX_REQUEST_BYTES } from '../contracts/limits.ts'

/** What the kernel answers. Nothing is known of it but that it has a status. */
export interface KernelReply {
  status?: unknown
  error?: unknown
  info?: unknown
  [member: string]: unknown
}

export function encode(value: unknown): string {
  const text = jsonOf(value)
  if (text === undefined || !fitsUtf8(text, MAX_REQUEST_BYTES)) throw new PlaybackStateError('INPUT_LIMIT')
  return text
}

export function decode(text: unknown): KernelReply {
  requireResponse(typeof text === 'string' && fitsUtf8(text, MAX_REPLY_BYTES))
  const reply: unknown = JSON.parse(text)
  requireResponse(typeof reply === 'object' && reply !== null)
  return reply as KernelReply
}

/** Counts the bytes only when the length doesn't tell: no sign of a text takes more than three. */
export function fitsUtf8(text: string, limit: number): boolean {
  if (text.length > limit) return false
  return text.length <= Math.floor(limit / 3) || new TextEncoder().encode(text).length <= limit
}

export function inputBytes(value: unknown): Uint8Array<ArrayBuffer> {
  if (!isPlainBytes(value) || value.length > MAX_INPUT_BYTES) throw new PlaybackStateError('INPUT_LIMIT')
  return value
}

export function requireResponse(condition: boolean): asserts condition {
  if (!condition) throw new PlaybackStateError('INVALID_RESPONSE')
}

/** Takes the answer of a call that was to end with this status. */
export function requireStatus(kind: PlaybackKind, text: unknown, status: string): KernelReply {
  const reply = decode(text)
  if (reply.status === 'error') throw new PlaybackComputationError(kind, reply.error)
  requireResponse(reply.status === status)
  return reply
}

export interface FrameReading {
  response: KernelReply
  pixels: Uint8Array<ArrayBuffer>
}

/** Empties a drawn frame, which is of no use afterwards. */
export function takeFrame(frame: RenderedRaster): FrameReading {
  const response = readOrFree(frame, () => decode(frame.metadata), 'Frame read failed and release failed')
  const pixels: unknown = frame.take_pixels()
  requireResponse(isPlainBytes(pixels) && pixels.length <= MAX_FRAME_BYTES)
  return { response, pixels }
}

/** Reads something of an object that is freed when it can't be read. */
export function readOrFree<Value>(owned: { free(): void }, read: () => Value, message: string): Value {
  try {
    return read()
  } catch (error) {
    throw joinFailures(message, [error, ...failuresOf(() => owned.free())])
  }
}

export type FrameSize = readonly [width: number, height: number]

/** `bytes` is what the reply says, as a decimal text. */
export function frameSize(
  width: unknown,
  height: unknown,
  bytes: unknown,
  pixels: Uint8Array,
  expected: FrameSize,
): void {
  const isSide = (side: number): boolean => Number.isSafeInteger(side) && side > 0
  requireResponse(width === expected[0] && height === expected[1] && expected.every(isSide))
  requireResponse(expected[0] * expected[1] * 4 === pixels.length && bytes === String(pixels.length))
}

function isPlainBytes(value: unknown): value is Uint8Array<ArrayBuffer> {
  return value instanceof Uint8Array && value.buffer instanceof ArrayBuffer
}

function jsonOf(value: unknown): string | undefined {
  try {
    return JSON.stringify(value) as string | undefined
  } catch {
    return undefined
  }
}
