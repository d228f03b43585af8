import { micromark } from 'micromark'
import { gfm, gfmHtml } from 'micromark-extension-gfm'
// Names the signs of tables.
import type {} from 'micromark-extension-gfm-table'
import { listOf } from '../remarks.ts'
import { withLoneNumbers } from './lone-numbers.ts'

/** What Markdown means, for a document in which no word may get lost. */
export function htmlOfMarkdown(markdown: string): { html: string; remarks: string[] } {
  const usual = gfmHtml()
  const lost: string[] = []
  let mostColumns = 0
  let ownLinesEnd = 0
  const html = micromark(hideLiterals(withLoneNumbers(markdown)), {
    extensions: [gfm()],
    htmlExtensions: [
      usual,
      {
        enter: {
          table(token) {
            mostColumns = Math.max(mostColumns, token._align?.length ?? 0)
            usual.enter!.table!.call(this, token)
          },
          content(token) {
            ownLinesEnd = isWrapped(this.sliceSerialize(token)) ? 0 : token.end.offset
          },
          lineEnding({ end }) {
            if (end.offset < ownLinesEnd && !this.getData('inCodeText')) this.tag('<br />')
          },
          tableData(token) {
            if (this.getData('tableColumn')! >= this.getData('tableAlign')!.length) {
              lost.push(
                `“${showLiterals(this.sliceSerialize(token))
                  .replace(/^\||\|$/g, '')
                  .trim()}”`,
              )
            }
            usual.enter!.tableData!.call(this, token)
          },
        },
      },
    ],
    // Models write tags where Markdown has nothing, such as `<br>` in the cells of tables.
    allowDangerousHtml: true,
    // What could do harm in a document is left out of it later.
    allowDangerousProtocol: true,
  })
  const remarks = [
    ...(lost.length > 0 ? [`These cells were left out: ${listOf(lost)}. ${HOW_TO_WRITE_BARS}`] : []),
    ...(mostColumns > MAX_COLUMNS
      ? [`${mostColumns} columns are too narrow to read on a page. ${HOW_TO_HAVE_MORE}`]
      : []),
  ]
  const formulas = formulasIn(markdown)
  if (formulas.length > 0) {
    const told = listOf(formulas.map((formula) => `“${formula}”`))
    remarks.push(
      `Documents have no formulas of this kind, and show them as they are written: ${told}. ${HOW_TO_CALCULATE}`,
    )
  }
  const whole = showLiterals(html, '&lt;')
    .replace(/(<br ?\/?>)<br \/>/g, '$1')
    // Without a paragraph of its own an empty cell is higher than the others.
    .replace(/(<t[dh]\b[^>]*>)(?=<\/t[dh]>)/g, '$1<p></p>')
  return { html: whole, remarks }
}

/** In the language of TeX. Prices have such signs, too. */
function formulasIn(markdown: string): string[] {
  const text = markdown.replace(/```[\s\S]*?(```|$)|`[^`\n]*`/g, '')
  return (
    text.match(/\$\$[^$]+\$\$|\$[^$\n]*(\\[a-z]+|[\^_]\{)[^$\n]*\$|\\\[[^\]]*\\[a-z]+[\s\S]*?\\\]|\\\(.*?\\\)/gi) ?? []
  )
}

/** To Markdown the lines of an address are one. But only a line without room for the next word was ended by a width. */
function isWrapped(paragraph: string): boolean {
  const lines = paragraph.split('\n').map((line) => line.trim())
  const width = Math.max(60, ...lines.map(({ length }) => length))
  const isFull = (line: string, next: string) => line.length + 1 + next.split(' ', 1)[0]!.length > width
  return width <= 120 && lines.slice(1).every((next, index) => isFull(lines[index]!, next))
}

/** Each has room for a short word then. */
const MAX_COLUMNS = 12
const HOW_TO_HAVE_MORE = 'Write a workbook for such a table, or several tables.'
const HOW_TO_CALCULATE = 'Write signs such as ∑, √, ≤, x² and a/b instead.'
const HOW_TO_WRITE_BARS = 'Their rows have more than the first row of the table. A “|” within a cell is written “\\|”.'

// No text may have these two signs, so they can stand for others while the text is read.
const STAR = '\ufdd0'
const LESS = '\ufdd1'

/** To Markdown 2*3*4 has an emphasised number, and "Dear <Name>" a tag that says nothing. */
function hideLiterals(markdown: string): string {
  const closed = new Set(Array.from(markdown.matchAll(/<\/([a-z][\w-]*)\s*>/gi), ([, name]) => name!.toLowerCase()))
  const isTag = (name: string, rest: string): boolean =>
    (TAGS.has(name) || closed.has(name)) && /^\s*(open\s*)?\/?$|=/.test(rest)
  return markdown
    .replace(/(?<=\d)\*(?=\d)/g, STAR)
    .replace(/(?<!\\)<(?=([a-z][\w-]*)((?:\s[^<>]*|\/)?)>)/gi, (sign, name: string, rest: string) =>
      isTag(name.toLowerCase(), rest) ? sign : LESS,
    )
}

function showLiterals(text: string, less = '<'): string {
  return text.replaceAll(STAR, '*').replaceAll(LESS, less)
}

/** Those that need no end, or that nobody takes for a word to fill in. */
const TAGS = new Set(
  (
    'a abbr b blockquote br caption center code col colgroup dd del details div dl dt em figcaption figure font h1 h2 h3 ' +
    'h4 h5 h6 hr i img ins kbd li mark ol p pre q s small span strike strong sub summary sup table tbody td tfoot th ' +
    'thead tr tt u ul video wbr'
  ).split(' '),
)
