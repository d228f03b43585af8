import { appendFile, mkdir, rename, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'

export const terminalSessionDiagnosticsSchemaVersion = 'quillstead.desktop.terminal-session-diagnostics.v1'

export interface TerminalSessionDiagnostics {
  readonly enabled: boolean
  readonly path: string
  /** Answers at once; the line is written later. */
  record(event: string, details?: object): void
  /** Resolves when everything recorded so far is written. */
  flush(): Promise<void>
}

export interface TerminalSessionDiagnosticsOptions {
  logRoot: string
  enabled?: boolean
  now?: () => number
  maxBytes?: number
}

/** Tells the steps of terminal sessions to developers, and nothing of what was typed or printed there. */
export function createTerminalSessionDiagnostics({
  logRoot,
  enabled = false,
  now = Date.now,
  maxBytes = 2 * 1024 * 1024,
}: TerminalSessionDiagnosticsOptions): Readonly<TerminalSessionDiagnostics> {
  const file = path.join(logRoot, 'terminal-session-diagnostics.ndjson')
  let lastWrite = Promise.resolve()

  async function append(line: string): Promise<void> {
    try {
      await mkdir(logRoot, { recursive: true })
      await rotate(file, Buffer.byteLength(line), maxBytes)
      await appendFile(file, line, { mode: 0o600 })
    } catch (error) {
      const { code } = error as { code?: unknown }
      console.warn('[terminal-diagnostics] failed to append diagnostics', { code: String(code ?? 'WRITE_FAILED') })
    }
  }

  return Object.freeze({
    enabled: enabled === true,
    path: file,
    record(event, details = {}) {
      if (enabled !== true) return
      const line = JSON.stringify({
        schemaVersion: terminalSessionDiagnosticsSchemaVersion,
        timestampMs: now(),
        event: cleaned(event, 96),
        details: sanitized(details, 0),
      })
      lastWrite = lastWrite.then(() => append(`${line}\n`))
    },
    flush: () => lastWrite,
  } satisfies TerminalSessionDiagnostics)
}

/** One older file remains. */
async function rotate(file: string, incomingBytes: number, maxBytes: number): Promise<void> {
  if (!Number.isSafeInteger(maxBytes) || maxBytes < 1024) return
  const size = await stat(file).then(
    (status) => status.size,
    (error: unknown) => {
      if (hasCode(error, 'ENOENT')) return 0
      throw error
    },
  )
  if (size + incomingBytes <= maxBytes) return
  await rm(`${file}.1`, { force: true })
  await rename(file, `${file}.1`).catch((error: unknown) => {
    if (!hasCode(error, 'ENOENT')) throw error
  })
}

const SECRET_KEY = /command|content|data|input|secret|token|value/i
const MAX_DEPTH = 5
const MAX_ENTRIES = 128

function sanitized(value: unknown, depth: number, key = ''): unknown {
  // This one only tells of "content" by its name.
  if (SECRET_KEY.test(key) && key !== 'senderWebContentsId') return '[REDACTED]'
  if (depth > MAX_DEPTH) return '[DEPTH_LIMIT]'
  if (value == null) return null
  if (typeof value === 'boolean' || typeof value === 'number') return value
  if (Array.isArray(value)) return value.slice(0, MAX_ENTRIES).map((item) => sanitized(item, depth + 1))
  if (typeof value !== 'object') return cleaned(value, 256)
  return Object.fromEntries(
    Object.entries(value)
      .slice(0, MAX_ENTRIES)
      .map(([name, member]) => [cleaned(name, 96), sanitized(member, depth + 1, name)]),
  )
}

/** Without control characters, which could forge lines on a terminal that shows the file. */
function cleaned(value: unknown, length: number): string {
  return (
    String(value)
      // oxlint-disable-next-line no-control-regex
      .replace(/[\x00-\x1f\x7f]/g, '')
      .slice(0, length)
  )
}
