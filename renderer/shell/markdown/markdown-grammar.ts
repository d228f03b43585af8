import { getMarkdown, type MarkdownIt } from 'markstream-vue'
import { addFormulas, type InlineState } from './formula-syntax.ts'

/** The markdown that people know from elsewhere, with tables, footnotes, struck-out text and formulas. */
export function markdownGrammar(): MarkdownIt {
  return (grammar ??= createGrammar())
}

let grammar: MarkdownIt | undefined

function createGrammar(): MarkdownIt {
  const markdown = getMarkdown('quillstead', {
    enableMath: false,
    enableContainers: false,
    enableFixIndentedCodeBlock: false,
    markdownItOptions: { html: false, linkify: false, typographer: false, stream: false },
  })
  // They would swallow ordinary text: "x==1 and y==2", "i++ or j++", "list[0]", "while i <n do".
  markdown.inline.ruler.disable(['reference', 'ins', 'mark', 'sub', 'sup', 'footnote_inline'])
  markdown.core.ruler.disable(GUESSES)
  markdown.inline.ruler.before('autolink', 'line_break_tag', readLineBreakTag)
  addFormulas(markdown)
  return markdown
}

/** What the library makes of texts that are unclear or half written, at a cost that long ones feel. */
const GUESSES = [
  'fix_html_inline_streaming',
  'fix_html_inline_tokens',
  'fix_link_tokens',
  'fix_list_item_tokens',
  'fix_strong_tokens',
  'fix_table_tokens',
  'github-task-lists',
]

/** The only tag that isn't shown as text: cells of a table have no other way to begin a line. */
function readLineBreakTag(state: InlineState, silent: boolean): boolean {
  const [tag] = /^<br ?\/?>/i.exec(state.src.slice(state.pos, state.pos + 6)) ?? []
  if (!tag) return false
  if (!silent) state.push('hardbreak', 'br', 0)
  state.pos += tag.length
  return true
}
