import { convert } from 'html-to-text'

export interface PageText {
  title: string
  text: string
}

/** Converting as much as this takes 200 ms, and nothing else of the device runs meanwhile. */
const MAX_HTML = 400_000
/** Pages that are meant to be read are far from it. Others would take seconds. */
const DEEPEST = 1000

/** What there is to read on a page. Its links are told whole, so that the agent can follow them. */
export function pageText(html: string, address: string): PageText {
  const title = /<title[^<>]*>([^<]{0,1000})/i.exec(html)?.[1] ?? ''
  const content = withoutPrograms(html).slice(0, MAX_HTML)
  return {
    title: convert(title).replace(/\s+/g, ' ').trim(),
    text: depthOf(content) > DEEPEST ? content.replace(/(<[^<>]*>|\s)+/g, ' ') : convert(content, optionsFor(address)),
  }
}

const optionsFor = (address: string) => ({
  wordwrap: false as const,
  selectors: [
    {
      selector: 'a',
      options: {
        pathRewrite: (link: string) => (link.startsWith('#') ? link : (URL.parse(link, address)?.href ?? link)),
      },
    },
    ...['img', 'title'].map((selector) => ({ selector, format: 'skip' })),
    { selector: 'table', format: 'dataTable' },
    ...['h1', 'h2', 'h3', 'h4', 'h5', 'h6'].map((selector) => ({ selector, options: { uppercase: false } })),
  ],
})

/** Many pages are mostly scripts. Without its end, one takes the rest of the page. */
function withoutPrograms(html: string): string {
  const parts: string[] = []
  let start = 0
  for (const begin = /<(script|style|svg)\b/gi; ;) {
    begin.lastIndex = start
    const program = begin.exec(html)
    parts.push(html.slice(start, program?.index))
    if (!program) return parts.join('')
    const end = new RegExp(`</${program[1]}\\s*>`, 'gi')
    end.lastIndex = begin.lastIndex
    if (!end.test(html)) return parts.join('')
    start = end.lastIndex
  }
}

/** Elements that need no end. */
const FLAT = /^(area|base|br|col|dd|dt|hr|img|input|li|link|meta|option|p|source|tbody|td|th|thead|tr|wbr)$/i

function depthOf(html: string): number {
  let depth = 0
  let deepest = 0
  for (const [, slash, name] of html.matchAll(/<(\/?)([a-z][a-z0-9]*)/gi)) {
    if (FLAT.test(name!)) continue
    depth += slash ? -1 : 1
    deepest = Math.max(deepest, depth)
  }
  return deepest
}
