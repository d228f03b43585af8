import { getMarkdown, type MarkdownIt } from 'markstream-vue'
import { addFormulas, type InlineState } from './formula-syntax.ts'

/**
 * The markdown that people know from elsewhere, with tables, task lists, footnotes, struck-out text and formulas. What
 * the library reads beyond that would swallow ordinary text: "x==1 and y==2", "i++ or j++", "while i <n do".
 */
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
  markdown.inline.ruler.disable(['reference', 'ins', 'mark', 'sub', 'sup', 'footnote_inline'])
  markdown.core.ruler.disable(['fix_html_inline_streaming', 'fix_html_inline_tokens'])
  markdown.inline.ruler.before('autolink', 'line_break_tag', readLineBreakTag)
  addFormulas(markdown)
  return markdown
}

/** The only tag that isn't shown as text: cells of a table have no other way to begin a line. */
function readLineBreakTag(state: InlineState, silent: boolean): boolean {
  const [tag] = /^<br ?\/?>/i.exec(state.src.slice(state.pos, state.pos + 6)) ?? []
  if (!tag) return false
  if (!silent) state.push('hardbreak', 'br', 0)
  state.pos += tag.length
  return true
}
