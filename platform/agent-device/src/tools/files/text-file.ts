import { isUtf8 } from 'node:buffer'
import { type BigIntStats, constants } from 'node:fs'
import { access, open } from 'node:fs/promises'
import { ToolFailure } from '../tool-failure.ts'
import type { Place } from '../workplace.ts'

export interface WholeFile {
  bytes: Buffer
  /** Of the moment of reading. */
  status: BigIntStats
}

export interface TextFile extends Pick<WholeFile, 'status'> {
  text: string
}

const MAX_FILE = 20 * 1024 * 1024

/** With its line ends as they are. */
export async function readTextFile(place: Place): Promise<TextFile> {
  const { bytes, status } = await readWholeFile(place)
  return { text: textIn(bytes, place), status }
}

export async function readWholeFile({ real, shown }: Pick<Place, 'real' | 'shown'>): Promise<WholeFile> {
  // Opening it at once would wait for the other end of a pipe.
  await using file = await open(real, constants.O_RDONLY | constants.O_NONBLOCK)
  const status = await file.stat({ bigint: true })
  if (!status.isFile()) throw new ToolFailure(`${shown} is no file`)
  if (status.size > MAX_FILE) throw new ToolFailure(`${shown} is too large (${status.size} bytes). Use a command.`)
  return { bytes: await file.readFile(), status }
}

export async function readFileIfThere(place: Place): Promise<WholeFile | null> {
  return readWholeFile(place).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return null
    throw error
  })
}

export function isThere(file: string): Promise<boolean> {
  return access(file).then(
    () => true,
    () => false,
  )
}

export function textIn(bytes: Buffer, { shown }: Pick<Place, 'shown'>): string {
  if (isText(bytes)) return bytes.toString()
  throw new ToolFailure(`${shown} is no UTF-8 text`)
}

export function isText(bytes: Uint8Array): boolean {
  return !bytes.includes(0) && isUtf8(bytes)
}

/** Without their ends. One at the end of the text begins no further line. */
export function linesOf(text: string): string[] {
  const lines = text.split(/\r?\n/)
  if (lines.at(-1) === '') lines.pop()
  return lines
}

const MAX_LINE = 2000

/** A single line may be a whole file. */
function shortLine(line: string): string {
  if (line.length <= MAX_LINE) return line
  return `${line.slice(0, MAX_LINE)}… [${line.length - MAX_LINE} characters more]`
}

const MAX_PART = 48 * 1024

export interface TextPart {
  content: string
  line_start: number
  line_end: number
  total_lines: number
}

/** As many of the lines as fit into a result. */
export function partOf(name: string, text: string, start = 1, end = Infinity): TextPart {
  const lines = linesOf(text)
  if (start > 1 && start > lines.length) throw new ToolFailure(`${name} has only ${lines.length} lines`)
  const shown: string[] = []
  let room = MAX_PART
  for (const line of lines.slice(start - 1, end)) {
    const short = shortLine(line)
    // As it goes into the result.
    room -= Buffer.byteLength(JSON.stringify(short))
    if (room < 0) break
    shown.push(short)
  }
  return {
    content: shown.join('\n'),
    line_start: start,
    line_end: start + shown.length - 1,
    total_lines: lines.length,
  }
}

export function tellPart(name: string, { content, line_start, line_end, total_lines }: TextPart): string {
  if (total_lines === 0) return `${name} is empty.`
  const numbered = content.split('\n').map((line, index) => `${line_start + index}\t${line}`)
  const part = line_end < total_lines ? `\n[Lines ${line_start} to ${line_end} of ${total_lines}]` : ''
  return numbered.join('\n') + part
}
