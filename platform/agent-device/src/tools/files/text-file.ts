import { isUtf8 } from 'node:buffer'
import { type BigIntStats, constants } from 'node:fs'
import { open } from 'node:fs/promises'
import { ToolFailure } from '../tool-failure.ts'
import type { Place } from '../workplace.ts'

export interface TextFile {
  text: string
  /** Of the moment of reading. */
  status: BigIntStats
}

const MAX_FILE = 20 * 1024 * 1024

/** Whole, with its line ends as they are. */
export async function readTextFile({ real, shown }: Place): Promise<TextFile> {
  // Opening it at once would wait for the other end of a pipe.
  await using file = await open(real, constants.O_RDONLY | constants.O_NONBLOCK)
  const status = await file.stat({ bigint: true })
  if (!status.isFile()) throw new ToolFailure(`${shown} is no file`)
  if (status.size > MAX_FILE) throw new ToolFailure(`${shown} is too large (${status.size} bytes). Use a command.`)
  const bytes = await file.readFile()
  if (!isText(bytes)) throw new ToolFailure(`${shown} is no UTF-8 text`)
  return { text: bytes.toString(), status }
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
