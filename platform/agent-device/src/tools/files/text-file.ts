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

const LARGEST_FILE = 20 * 1024 * 1024

/** Whole, with its line ends as they are. */
export async function readTextFile({ real, shown }: Place): Promise<TextFile> {
  // Opening it at once would wait for the other end of a pipe.
  await using file = await open(real, constants.O_RDONLY | constants.O_NONBLOCK)
  const status = await file.stat({ bigint: true })
  if (!status.isFile()) throw new ToolFailure(`${shown} is no file`)
  if (status.size > LARGEST_FILE) throw new ToolFailure(`${shown} is too large (${status.size} bytes). Use a command.`)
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

const LONGEST_LINE = 2000

/** A single line may be a whole file. */
export function shortLine(line: string): string {
  if (line.length <= LONGEST_LINE) return line
  return `${line.slice(0, LONGEST_LINE)}… [${line.length - LONGEST_LINE} characters more]`
}
