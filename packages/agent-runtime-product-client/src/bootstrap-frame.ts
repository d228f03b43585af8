import { invalid } from './scalars.ts'

/** The two replies that open a conversation, and the content that the second one refers to. */
export interface BootstrapParts {
  conversation: Uint8Array
  projectionWindow: Uint8Array
  /** In the order of the projection's references, when it was asked for. */
  content?: Uint8Array[]
}

/** "QSRB" and three zeros; the version follows. */
const MARK = [0x51, 0x53, 0x52, 0x42, 0, 0, 0]
const HEADER_LENGTH = 8
const MIN_FRAME_LENGTH = 16

/**
 * Takes apart the body that carries a whole bootstrap: a header, both replies behind their lengths, and from version 2
 * on a list of content. The replies are views of the frame, the content is copied.
 */
export function decodeConversationBootstrapFrame(frame: Uint8Array): BootstrapParts {
  if (frame.length < MIN_FRAME_LENGTH || MARK.some((byte, index) => frame[index] !== byte)) {
    invalid('Conversation bootstrap frame')
  }
  const version = frame[MARK.length]
  if (version !== 1 && version !== 2) invalid('Conversation bootstrap frame version')

  const reader = new FrameReader(frame, HEADER_LENGTH, 'Conversation bootstrap frame')
  const conversation = reader.bytes(reader.uint32())
  const projectionWindow = reader.bytes(reader.uint32())
  if (version === 1) {
    reader.end()
    return { conversation, projectionWindow }
  }
  return { conversation, projectionWindow, content: contentItems(frame, reader.position) }
}

function contentItems(frame: Uint8Array, start: number): Uint8Array[] {
  const reader = new FrameReader(frame, start, 'Conversation bootstrap content frame')
  const items: Uint8Array[] = []
  // The count may be made up, so the list grows only with what is there.
  for (let left = reader.uint32(); left > 0; left--) {
    const length = reader.uint64()
    if (length > Number.MAX_SAFE_INTEGER) invalid('Conversation bootstrap content length')
    items.push(new Uint8Array(reader.bytes(Number(length))))
  }
  reader.end()
  return items
}

/** Reads big-endian numbers and pieces of a frame, and refuses to read over its end. */
class FrameReader {
  position: number
  readonly #frame: Uint8Array
  readonly #view: DataView
  readonly #part: string

  constructor(frame: Uint8Array, position: number, part: string) {
    this.#frame = frame
    this.#view = new DataView(frame.buffer, frame.byteOffset, frame.byteLength)
    this.#part = part
    this.position = position
  }

  uint32(): number {
    return this.#view.getUint32(this.#advance(4))
  }

  uint64(): bigint {
    return this.#view.getBigUint64(this.#advance(8))
  }

  bytes(length: number): Uint8Array {
    const start = this.#advance(length)
    return this.#frame.subarray(start, start + length)
  }

  end(): void {
    if (this.position !== this.#frame.length) invalid(this.#part)
  }

  #advance(length: number): number {
    const start = this.position
    if (length > this.#frame.length - start) invalid(this.#part)
    this.position += length
    return start
  }
}
