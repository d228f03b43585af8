import type { BaseNode } from 'markstream-vue'

/** A part of a parsed text. Which fields it has besides the first two depends on its type. */
export interface MarkdownNode extends BaseNode {
  children?: MarkdownNode[]
  content?: string
  /** Of code blocks */
  language?: string
  /** Of headings */
  level?: number
  /** Of lists */
  ordered?: boolean
  start?: number
  items?: MarkdownNode[]
  /** Of tables */
  header?: MarkdownNode
  rows?: MarkdownNode[]
  cells?: MarkdownNode[]
  align?: string
  /** Of links and images */
  href?: string
  src?: string
  alt?: string
  title?: string | null
  /** Of the marks of a task list */
  checked?: boolean
  /** Of footnotes and what refers to them */
  id?: string
}
