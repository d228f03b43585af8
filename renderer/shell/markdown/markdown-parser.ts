import { neutraliseResourceNodes } from './inert-nodes.ts'
import { createBlockReader, splitBlocks } from './markdown-blocks.ts'
import type { MarkdownNode } from './markdown-node.ts'

export { neutraliseResourceNodes }
export type { MarkdownNode }

export interface MarkdownParserOptions {
  /** "inert" turns links, images and HTML into text, for documents of strangers. */
  resourceLinks?: 'active' | 'inert'
}

export interface MarkdownParser {
  /**
   * Unless `final`, the text may end in the middle of something. What didn't change since the last call comes as the
   * same nodes.
   */
  parse(content: string, options?: { final?: boolean }): MarkdownNode[]
}

export function createMarkdownParser({ resourceLinks = 'active' }: MarkdownParserOptions = {}): MarkdownParser {
  const readBlocks = createBlockReader()
  return {
    parse(content, { final = true } = {}) {
      const { blocks, definesReferences } = splitBlocks(content)
      const nodes = readBlocks(definesReferences ? [{ text: content, isHeading: false }] : blocks, final)
      return resourceLinks === 'inert' ? neutraliseResourceNodes(nodes) : nodes
    },
  }
}
