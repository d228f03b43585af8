import { Type } from '@sinclair/typebox'
import { ToolFailure } from '../tool-failure.ts'
import { createMatcher } from './patterns.ts'

const MAX_MATCHES = 100
const MAX_LINE = 400

/** What every tool takes that searches texts line by line. */
export const SEARCH_PARAMETERS = {
  pattern: Type.String({ minLength: 1, description: 'A JavaScript regular expression' }),
  ignore_case: Type.Optional(Type.Boolean()),
  context_lines: Type.Optional(Type.Integer({ minimum: 0, maximum: 5, description: 'Before and after each match' })),
}

export interface SearchedText {
  /** As the user knows it. */
  shown: string
  lines: string[]
}

export interface FoundLines {
  matches: Match[]
  /** Whether there may be more. */
  scan_truncated: boolean
}

interface Line {
  line_number: number
  text: string
}

interface Match extends Line {
  path: string
  text_truncated: boolean
  before: Line[]
  after: Line[]
}

export interface LineSearch {
  /** Some texts at a time: a pattern that takes too long for them fails. */
  search(texts: readonly SearchedText[]): void
  isFull(): boolean
  found(): FoundLines
}

export function createLineSearch(pattern: string, ignoreCase = false, context = 0): LineSearch {
  const match = createMatcher(compile(pattern, ignoreCase ? 'i' : ''))
  const matches: Match[] = []
  return {
    search(texts) {
      match(texts.map(({ lines }) => lines)).forEach((found, index) => {
        const { shown, lines } = texts[index]!
        for (const line of found.slice(0, MAX_MATCHES + 1)) matches.push(matchAt(shown, lines, line, context))
      })
    },
    isFull: () => matches.length > MAX_MATCHES,
    found: () => ({ matches: matches.slice(0, MAX_MATCHES), scan_truncated: matches.length > MAX_MATCHES }),
  }
}

export function tellMatches({ matches, scan_truncated }: FoundLines): string {
  return [
    ...matches.map(({ path: file, line_number, text, before, after }) =>
      [
        ...before.map((line) => `${file}-${line.line_number}- ${line.text}`),
        `${file}:${line_number}: ${text}`,
        ...after.map((line) => `${file}-${line.line_number}- ${line.text}`),
      ].join('\n'),
    ),
    ...(matches.length === 0 ? ['Nothing matches.'] : []),
    ...(scan_truncated ? ['[There may be more]'] : []),
  ].join('\n')
}

function matchAt(file: string, lines: readonly string[], index: number, context: number): Match {
  const line = (at: number): Line => ({ line_number: at + 1, text: lines[at]!.slice(0, MAX_LINE) })
  const range = (from: number, to: number): Line[] =>
    Array.from({ length: Math.max(0, to - from) }, (_, offset) => line(from + offset))
  return {
    path: file,
    ...line(index),
    text_truncated: lines[index]!.length > MAX_LINE,
    before: range(Math.max(0, index - context), index),
    after: range(index + 1, Math.min(lines.length, index + context + 1)),
  }
}

function compile(pattern: string, flags: string): RegExp {
  try {
    return new RegExp(pattern, flags)
  } catch (error) {
    throw new ToolFailure((error as Error).message)
  }
}
