import type { MarkdownNode } from './markdown-node.ts'

/** The source of a block that is being written, without what would make something else of it for a moment. */
export function completeSource(source: string): string {
  const [, head] = /^(\|[ \t][^\n]*)(?:\n[|:\- \t]*)?$/.exec(source) ?? []
  // The first line of a table
  if (head) return `${head}\n${'|-'.repeat(cellCount(head))}|`
  return (
    source
      // A line of which only marks are there would underline the paragraph above it as a heading.
      .replace(/\n[ \t]*[-=+*_#>~`|]+[ \t]*$/, '\n')
      // The first half of a closing mark would close something else.
      .replace(/(?<=\S)[*_~`]+$/, '')
  )
}

/** Marks that have no end yet take effect at once, and those that have only begun don't show. */
export function closeUnfinishedText(nodes: MarkdownNode[], depth = 0): MarkdownNode[] {
  const last = nodes.at(-1)
  if (last?.type !== 'text') return nodes
  const ending = { ...last, content: hideBeginning(last.content ?? '') }
  const texts = [...nodes.slice(0, -1), ending].filter(({ type, content }) => type !== 'text' || content)

  const position = texts.findIndex(({ type, content }) => type === 'text' && OPENING.test(content!))
  if (position === -1 || depth === MAX_NESTED) return texts
  const { content = '' } = texts[position]!
  const { index, 0: mark } = OPENING.exec(content)!
  const inside = [{ type: 'text', raw: '', content: content.slice(index + mark.length) }, ...texts.slice(position + 1)]
  const before = index > 0 ? [{ type: 'text', raw: '', content: content.slice(0, index) }] : []
  return [...texts.slice(0, position), ...before, wrap(mark, inside, depth)]
}

const MAX_NESTED = 3
/** Pairs have become nodes already, so what is left has no end. */
const OPENING = /(?<![\w*~`\\])(?:\*\*|~~|`|\*)(?=[^\s*~`])/
const WRAPPERS: Record<string, string> = { '**': 'strong', '*': 'emphasis', '~~': 'strikethrough' }

function wrap(mark: string, inside: MarkdownNode[], depth: number): MarkdownNode {
  if (mark === '`') return { type: 'inline_code', raw: '', code: inside.map(({ content }) => content).join('') }
  return { type: WRAPPERS[mark]!, raw: '', children: closeUnfinishedText(inside, depth + 1) }
}

function hideBeginning(text: string): string {
  return text
    .replace(/!\[[^[\]]*(?:\](?:\([^()]*)?)?$/, '')
    .replace(/\[([^[\]]{2,})(?:\](?:\([^()]*)?)?$/, '$1')
    .replace(/(?:\*{1,3}|~{1,2}|`)$/, '')
}

function cellCount(row: string): number {
  return Math.max(
    1,
    row
      .replace(/\\\|/g, '')
      .replace(/\|\s*$/, '')
      .split('|').length - 1,
  )
}
