import { markdownGrammar } from './markdown-grammar.ts'
import type { MarkdownNode } from './markdown-node.ts'
import { nodesOf, type MarkdownToken } from './token-nodes.ts'
import { completeSource } from './unfinished-text.ts'

export interface MarkdownBlock {
  text: string
  isHeading: boolean
  /** A long list or table as several short ones. */
  runs?: string[]
}

/**
 * The top level of a text. Each block can be parsed by itself, unless the text defines references: those work from
 * anywhere to anywhere.
 */
export function splitBlocks(text: string): { blocks: MarkdownBlock[]; definesReferences: boolean } {
  const grammar = markdownGrammar()
  const definitions: Record<string, unknown> = {}
  const tokens: MarkdownToken[] = []
  // These rules know one kind of line end only. The lines keep their numbers.
  grammar.block.parse(text.replaceAll('\r\n', '\n'), grammar, definitions, tokens)

  const lines = lineStarts(text)
  const openings = [...tokens.entries()].filter(([, { level, nesting, map }]) => level === 0 && nesting >= 0 && map)
  const blocks = openings.map(([index, { type, map }], position) => {
    const [nextIndex, next] = openings[position + 1] ?? []
    const start = position === 0 ? 0 : lines[map![0]]!
    const block = { text: text.slice(start, next && lines[next.map![0]]), isHeading: type === 'heading_open' }
    if (block.text.length < 2 * RUN_LENGTH) return block
    const rows = tokens.slice(index, nextIndex).filter((token) => ROW_LEVELS[token.type] === token.level)
    const rowStarts = rows.map((row) => lines[row.map![0]]! - start)
    return { ...block, runs: splitRuns(block.text, rowStarts, type === 'table_open') }
  })
  return { blocks, definesReferences: 'references' in definitions || 'footnotes' in definitions }
}

/**
 * Parses the blocks of one text again and again while it grows: what was there before comes as the same nodes, so that
 * nothing happens to what the user is reading.
 */
export function createBlockReader(): (blocks: readonly MarkdownBlock[], final: boolean) => MarkdownNode[] {
  // Equal texts have nodes of their own, since the renderer tells nodes apart by their identity.
  let known = new Map<string, MarkdownNode[][]>()

  return (blocks, final) => {
    const read = new Map<string, MarkdownNode[][]>()

    function readOnce(text: string, parse: () => MarkdownNode[]): MarkdownNode[] {
      const equal = read.get(text) ?? []
      const nodes = known.get(text)?.[equal.length] ?? parse()
      read.set(text, equal)
      equal.push(nodes)
      return nodes
    }

    function readText(text: string, isComplete: boolean): MarkdownNode[] {
      return isComplete ? readOnce(text, () => parseBlock(text, true)) : parseBlock(text, false)
    }

    const nodes = blocks.flatMap(({ text, runs }, index) => {
      const isComplete = final || index < blocks.length - 1
      return runs
        ? joinRuns(runs.map((run, position) => readText(run, isComplete || position < runs.length - 1)))
        : readText(text, isComplete)
    })
    known = read
    return nodes
  }
}

/** Long enough that parsing it by itself costs little more. */
const RUN_LENGTH = 1000

/** What lists and tables consist of, and the level at which it begins. */
const ROW_LEVELS: Partial<Record<string, number>> = { list_item_open: 1, tr_open: 2 }

function splitRuns(text: string, rows: number[], isTable: boolean): string[] | undefined {
  const starts = [0]
  for (const row of rows) if (row - starts.at(-1)! >= RUN_LENGTH) starts.push(row)
  if (starts.length === 1) return undefined
  const head = isTable ? text.slice(0, rows[1]) : ''
  return starts.map((start, index) => (index === 0 ? '' : head) + text.slice(start, starts[index + 1]))
}

function joinRuns(runs: MarkdownNode[][]): MarkdownNode[] {
  const [first, ...others] = runs.flat()
  if (!first) return []
  const continuing = others.filter(({ type }) => type === first.type)
  const whole = { ...first, loading: others.at(-1)?.loading }
  if (first.items) whole.items = [first, ...continuing].flatMap(({ items = [] }) => items)
  if (first.rows) whole.rows = [first, ...continuing].flatMap(({ rows = [] }) => rows)
  return [whole, ...others.filter((node) => !continuing.includes(node))]
}

function lineStarts(text: string): number[] {
  const starts = [0]
  for (let at = text.indexOf('\n'); at !== -1; at = text.indexOf('\n', at + 1)) starts.push(at + 1)
  return starts
}

function parseBlock(text: string, isComplete: boolean): MarkdownNode[] {
  return nodesOf(markdownGrammar().parse(isComplete ? text : completeSource(text), {}), !isComplete)
}
