import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { appendToRotatingLog } from '@quillstead/desktop-host-storage/rotating-log'
import { currentDiagnosticContext } from './diagnostic-context.ts'
import type { DiagnosticEvent } from './diagnostic-event.ts'
import { diagnosticLine } from './diagnostic-line.ts'

export interface DiagnosticRecorderOptions {
  /** The folder of the log; made when the first event is written. */
  root: string
  now?: () => number
  maxFileBytes?: number
  maxPendingBytes?: number
}

export interface DiagnosticRecorder {
  /** One run of the application. */
  bootId: string
  health(): RecorderHealth
  /** Never throws and never waits: lines are written in the background, and dropped when the disk can't keep up. */
  record(event: DiagnosticEvent): void
  /** Resolves when everything recorded so far has been written or given up. */
  flush(): Promise<void>
  /** Writes what is left; later events are ignored. */
  close(): Promise<void>
}

export interface RecorderHealth {
  state: 'ready' | 'degraded' | 'closed'
  written: number
  dropped: number
  /** The system's code of the last write when it failed. */
  failure: string | null
}

const DIAGNOSTIC_LOG_NAME = 'desktop.jsonl'

const WRITE_DELAY_MS = 250

export function createDiagnosticRecorder(options: DiagnosticRecorderOptions): DiagnosticRecorder {
  const { root, now = Date.now, maxFileBytes = 2 * 1024 * 1024, maxPendingBytes = 1024 * 1024 } = options
  const path = join(root, DIAGNOSTIC_LOG_NAME)
  const bootId = randomUUID()
  let sequence = 0
  let written = 0
  let dropped = 0
  let droppedSinceLastLine = 0
  let failure: string | null = null
  let closed = false
  let waiting: string[] = []
  let pendingBytes = 0
  let timer: NodeJS.Timeout | null = null
  let writing = Promise.resolve()

  return { bootId, health, record, flush, close }

  function health(): RecorderHealth {
    return { state: closed ? 'closed' : failure === null ? 'ready' : 'degraded', written, dropped, failure }
  }

  function record(event: DiagnosticEvent): void {
    if (closed) return
    try {
      const place = { occurredAt: new Date(now()).toISOString(), bootId, sequence: sequence + 1, droppedSinceLastLine }
      const line = diagnosticLine(place, event, currentDiagnosticContext())
      if (pendingBytes + line.length > maxPendingBytes) {
        drop(1)
        return
      }
      sequence += 1
      droppedSinceLastLine = 0
      pendingBytes += line.length
      waiting.push(line)
      timer ??= setTimeout(writeWaiting, WRITE_DELAY_MS).unref()
    } catch {
      drop(1)
    }
  }

  function flush(): Promise<void> {
    writeWaiting()
    return writing
  }

  function close(): Promise<void> {
    closed = true
    return flush()
  }

  function writeWaiting(): void {
    if (timer) clearTimeout(timer)
    timer = null
    if (waiting.length === 0) return
    const lines = waiting
    waiting = []
    writing = writing.then(() => write(lines))
  }

  async function write(lines: string[]): Promise<void> {
    const text = lines.join('')
    try {
      await appendToRotatingLog(path, text, maxFileBytes)
      written += lines.length
      failure = null
    } catch (error) {
      drop(lines.length)
      failure = (error as NodeJS.ErrnoException).code ?? 'WRITE_FAILED'
    } finally {
      pendingBytes -= text.length
    }
  }

  function drop(count: number): void {
    dropped += count
    droppedSinceLastLine += count
  }
}
