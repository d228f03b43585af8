import { isUtf8 } from 'node:buffer'
import { type BigIntStats, constants } from 'node:fs'
import { open } from 'node:fs/promises'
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

export function textIn(bytes: Buffer, { shown }: Place): string {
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
export function shortLine(line: string): string {
  if (line.length <= MAX_LINE) return line
  return `${line.slice(0, MAX_LINE)}… [${line.length - MAX_LINE} characters more]`
}
