import { readFile } from 'node:fs/promises'
import { promisify } from 'node:util'
import { crc32, deflateRaw } from 'node:zlib'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import { Zip, type ZipInputFile } from 'fflate'
import { reportLines, type ReportSpan } from './report-lines.ts'
import type { DiagnosticSource } from './report-service.ts'

export interface ReportArchive {
  bytes: Uint8Array
  eventCount: number
  /** What the logs had and the report hasn't, a text for each file. */
  omissions: string[]
}

export interface ReportContents {
  /** What stands beside the events. */
  facts: object
  /** The newest file of each log first. */
  sources: readonly DiagnosticSource[]
  span: ReportSpan
  signal: AbortSignal
}

/** Makes the report, a ZIP file. All logs together are small enough to be read file by file. */
export async function packReport({ facts, sources, span, signal }: ReportContents): Promise<ReportArchive> {
  const logs: Record<DiagnosticSource['source'], string[]> = { desktop: [], runtime: [] }
  const omissions: string[] = []
  for (const { source, path } of sources.toReversed()) {
    signal.throwIfAborted()
    try {
      const { lines, leftOut } = reportLines(await readFile(path, 'utf8'), span)
      for (const line of lines) logs[source].push(line)
      if (leftOut > 0) omissions.push(`${source}: ${leftOut} lines`)
    } catch (error) {
      if (!hasCode(error, 'ENOENT')) omissions.push(`${source}: unreadable file`)
    }
  }

  const eventCount = logs.desktop.length + logs.runtime.length
  const bytes = await zip({
    'report.json': `${JSON.stringify({ ...facts, eventCount, omissions }, null, 2)}\n`,
    'desktop.jsonl': logs.desktop.map((line) => `${line}\n`).join(''),
    'runtime.jsonl': logs.runtime.map((line) => `${line}\n`).join(''),
  })
  signal.throwIfAborted()
  return { bytes, eventCount, omissions }
}

const deflate = promisify<Buffer, Buffer<ArrayBuffer>>(deflateRaw)
const DEFLATED = 8

/** Node deflates on a thread of its own, so that the shell goes on working. */
async function zip(files: Record<string, string>): Promise<Uint8Array> {
  const { promise, resolve, reject } = Promise.withResolvers<Uint8Array>()
  const parts: Uint8Array[] = []
  const archive = new Zip((error, part, isLast) => {
    if (error) return reject(error)
    parts.push(part)
    if (isLast) resolve(Buffer.concat(parts))
  })
  for (const [filename, text] of Object.entries(files)) {
    const content = Buffer.from(text)
    const file: ZipInputFile = { filename, size: content.length, crc: crc32(content), compression: DEFLATED }
    const deflated = await deflate(content)
    archive.add(file)
    file.ondata?.(null, deflated, true)
  }
  archive.end()
  return promise
}
