import { yieldToEventLoop } from '@quillstead/desktop-host-storage/yield-to-event-loop'
import { convert } from 'html-to-text'

export interface PageText {
  title: string
  text: string
}

/** Converting as much as this takes 100 ms, and nothing else of the device runs meanwhile. */
const PORTION = 200_000
/** Pages that are meant to be read are far from it. Others would take seconds. */
const DEEPEST = 1000

/** What there is to read on a page. Its links are told whole, so that the agent can follow them. */
export async function pageText(html: string, address: string): Promise<PageText> {
  const title = /<title[^<>]*>([^<]{0,1000})/i.exec(html)?.[1] ?? ''
  const texts: string[] = []
  for (const part of partsOf(withoutPrograms(html))) {
    texts.push(depthOf(part) > DEEPEST ? part.replace(/(<[^<>]*>|\s)+/g, ' ') : convert(part, optionsFor(address)))
    await yieldToEventLoop()
  }
  return { title: convert(title).replace(/\s+/g, ' ').trim(), text: texts.join('\n\n') }
}

/** Each begins where the page has a new paragraph or row, if there is one. */
function partsOf(html: string): string[] {
  const parts: string[] = []
  let isInTable = false
  for (let start = 0; start < html.length;) {
    const portion = html.slice(start, start + PORTION)
    const isLast = start + PORTION >= html.length
    const end = isLast ? portion.length : lastBreakIn(portion)
    const part: string = (isInTable ? '<table>' : '') + portion.slice(0, end)
    parts.push(part)
    isInTable = part.toLowerCase().lastIndexOf('<table') > part.toLowerCase().lastIndexOf('</table')
    start += end
  }
  return parts
}

function lastBreakIn(html: string): number {
  const breaks = [...html.matchAll(/<(?:p|h[1-6]|div|section|article|table|tr|ul|ol|li|pre)\b/gi)]
  const last = breaks.at(-1)?.index || html.lastIndexOf('<')
  return last > 0 ? last : html.length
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

/** Many pages are mostly scripts and pictures. Without its end, one takes the rest of the page. */
function withoutPrograms(page: string): string {
  const html = page.replace(/\bdata:[\w/+.;=-]*,[^"'\s<>)]*/g, '')
  const parts: string[] = []
  let start = 0
  for (const begin = /<(?:(script|style|svg)\b|!--)/gi; ;) {
    begin.lastIndex = start
    const program = begin.exec(html)
    parts.push(html.slice(start, program?.index))
    if (!program) return parts.join('')
    const end = program[1] ? new RegExp(`</${program[1]}\\s*>`, 'gi') : /-->/g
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
