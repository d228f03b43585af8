import { findScrolledOut } from '@quillstead/types/scrolled-out'
import { getLogger } from '../../shell/diagnostics/logger.ts'
import { translate } from '../../shell/text/translate.ts'
import { DEFAULT_READ_BYTES, type TerminalSessionTarget } from './terminal-client.ts'
import type { TerminalEmulator, TerminalEmulatorEvents, TerminalSize } from './terminal-emulator.ts'
import { concatTerminalChunks, type TerminalReconciliation } from './terminal-output-store.ts'
import type { TerminalStores } from './terminal-stores.ts'
import type { TerminalReadResult, TerminalSession } from './terminal-values.ts'
import { isTerminalReply } from './typed-input.ts'

/** A terminal of the device, with the emulator that shows it. */
export interface AttachedTerminal {
  readonly emulator: TerminalEmulator
  /** Draws what is new. Whoever asks meanwhile gets the same answer. */
  read(): Promise<TerminalNews>
  dispose(): void
}

export interface TerminalNews {
  readonly output: TerminalReadResult
  readonly hasOutput: boolean
  /** The device had more than fits in one answer. */
  readonly hasMore: boolean
}

export interface AttachedTerminalOptions extends Pick<TerminalEmulatorEvents, 'onTitle' | 'onLink' | 'onLeave'> {
  readonly session: TerminalSession
  /** The program has said nothing yet that anybody has seen. */
  readonly isNew: boolean
  readonly target: TerminalSessionTarget
  readonly surfaceId: string
  readonly stores: Pick<TerminalStores, 'client' | 'output'>
  /** The device still takes input for it. */
  isLive(): boolean
  onTyped(data: string | Uint8Array): void
  onError(error: unknown): void
  createEmulator(size: TerminalSize, events: TerminalEmulatorEvents): TerminalEmulator
}

export function attachTerminal(options: AttachedTerminalOptions): AttachedTerminal {
  const { session, target, surfaceId, stores, isLive, onTyped, onError, onTitle, onLink, onLeave } = options
  const { client, output } = stores
  const { sessionId } = session
  const { conversationId } = target
  /** While old output is drawn the emulator answers the questions in it, which programs have long had answered. */
  let isRepainting = !options.isNew
  const emulator = options.createEmulator(session, {
    onInput(data) {
      if (data.length === 0 || !isLive()) return
      if (isRepainting && typeof data === 'string' && isTerminalReply(data)) return
      onTyped(data)
      waiting.push(data)
      void sendInput()
    },
    onResize: () => void sendSize(),
    onTitle,
    onLink,
    onLeave,
  })

  const waiting: (string | Uint8Array)[] = []
  let isSending = false
  let inputSequence = 0

  /** One after another. When one fails, the rest would be a command with a hole in it. */
  async function sendInput(): Promise<void> {
    if (isSending) return
    isSending = true
    try {
      for (let data = waiting.shift(); data !== undefined; data = waiting.shift()) {
        inputSequence += 1
        await client.writeTerminalInput(target, sessionId, data, { surfaceId, sequence: inputSequence })
      }
    } catch (error) {
      waiting.length = 0
      onError(error)
    } finally {
      isSending = false
    }
  }

  let isResizing = false

  /** One at a time, so that the last size holds. */
  async function sendSize(): Promise<void> {
    if (isResizing) return
    isResizing = true
    try {
      for (let sent: TerminalSize | undefined; isLive() && !isSame(sent, emulator.size());) {
        sent = emulator.size()
        await client.resizeTerminalSession(target, sessionId, sent)
      }
    } catch (error) {
      logger().warn('The size of a terminal was refused', { sessionId, error })
    } finally {
      isResizing = false
    }
  }

  let readSequence = 0
  let reading: Promise<TerminalNews> | undefined
  const earlier = output.snapshot(conversationId, sessionId)
  let cursor = earlier.nextCursor
  repaint(concatTerminalChunks(earlier.chunks))

  function repaint(shown: Uint8Array): void {
    const { start, end, colours } = findScrolledOut(shown)
    for (const part of [shown.subarray(0, start), colours, shown.subarray(end)]) void emulator.write(part)
  }

  async function read(): Promise<TerminalNews> {
    readSequence += 1
    const diagnostic = { surfaceId, sequence: readSequence }
    const { output: answer, reconciliation } = await output.refresh(target, sessionId, diagnostic)
    logAnomalies(sessionId, answer, reconciliation)
    const { chunks, nextCursor } = output.snapshot(conversationId, sessionId, cursor)
    cursor = nextCursor
    if (answer.truncatedBeforeCursor) {
      void emulator.write(`\r\n${translate('desktop.vnext.surface.terminal.outputDropped')}\r\n`)
    }
    // Waits, so that a program that prints without end is read no faster than it is drawn.
    await emulator.write(concatTerminalChunks(chunks))
    const hasMore = isFull(answer)
    if (!hasMore) isRepainting = false
    return { output: answer, hasOutput: chunks.length > 0, hasMore }
  }

  return {
    emulator,
    read() {
      reading ??= read().finally(() => (reading = undefined))
      return reading
    },
    dispose: () => emulator.dispose(),
  }
}

const MAX_CHUNK_BYTES = 16 * 1024

/** No further chunk of the usual size would have fitted. */
function isFull({ chunks }: TerminalReadResult): boolean {
  return chunks.reduce((length, { data }) => length + data.length, 0) + MAX_CHUNK_BYTES > DEFAULT_READ_BYTES
}

function isSame(one: TerminalSize | undefined, other: TerminalSize): boolean {
  return one?.rows === other.rows && one.cols === other.cols
}

function logAnomalies(
  sessionId: string,
  { truncatedBeforeCursor }: TerminalReadResult,
  { staleChunkCount, outOfOrderChunkCount, cursorRegressed }: TerminalReconciliation,
): void {
  if (!truncatedBeforeCursor && !cursorRegressed && staleChunkCount + outOfOrderChunkCount === 0) return
  const details = { sessionId, truncatedBeforeCursor, staleChunkCount, outOfOrderChunkCount, cursorRegressed }
  logger().warn('Output of a terminal has a gap or comes twice', details)
}

const logger = () => getLogger('TerminalSurfaceDiagnostics')
