import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import type { Passage } from '../passage.ts'

/** Words for a document that has looks of its own. Models know Markdown for all others, and may write it here too. */
export function newWords({ old, new: text }: Passage): string {
  // They stood in the document before.
  if (/\*\*|\]\(/.test(old)) return text
  if (PICTURE.test(text) || TABLE.test(text)) {
    throw new ToolFailure('Only words can come into a document that somebody else has saved, no pictures or new tables')
  }
  return text
    .replace(/\*\*(?=\S)(.+?)(?<=\S)\*\*/g, '$1')
    .replace(/\[([^\]\n]+)\]\((\w+:[^)\s]+)\)/g, '$1 ($2)')
    .replace(/^\| (.*) \|$/gm, '$1')
}

const PICTURE = /!\[[^\]]*\]\(/
/** The line below the names of its columns. */
const TABLE = /^\|? *:?-{3,}:? *\|/m
