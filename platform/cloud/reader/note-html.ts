import { randomUUID } from 'node:crypto'
import katex from 'katex'
import { micromark } from 'micromark'
import { gfm, gfmHtml } from 'micromark-extension-gfm'

/** Tags in the text stay text, and addresses that run something lead nowhere. */
export function htmlOfNote(markdown: string): string {
  const { text, restore } = setAside(markdown)
  const html = micromark(text, { extensions: [gfm()], htmlExtensions: [gfmHtml()] })
  return restore(
    html
      .replaceAll('<table>', '<div class="wide"><table>')
      .replaceAll('</table>', '</table></div>')
      // Whoever serves a picture would learn of each reader, so it is the reader who goes there.
      .replace(/<img src="([^"]*)" alt="([^"]*)"[^>]*>/g, (picture, address: string, name: string) => {
        if (address.startsWith(PICTURE)) return picture
        return address ? `<a href="${address}">${name || address}</a>` : name
      })
      // What lies beside the note isn't shared, and here a link to it would only say that it has ended.
      .replaceAll(/<a href="(?!#|\/\/|[a-z][a-z\d+.-]*:)[^"]*"/gi, '<a'),
  )
}

/** Markdown would drop pictures that the note brings along, and read formulas as something else. */
function setAside(markdown: string) {
  const mark = randomUUID().replaceAll('-', '')
  const aside: string[] = []
  const keep = (html: string) => `${mark}x${aside.push(html) - 1}x`
  const text = markdown
    .replaceAll(BROUGHT_PICTURE, (picture) => `${PICTURE}${keep(picture)}`)
    .replaceAll(FORMULA, (whole: string, ...groups: unknown[]) => {
      const { block, bracketed, inline, rounded, lineBreak } = groups.at(-1) as Record<string, string | undefined>
      const display = block ?? bracketed
      const formula = display ?? inline ?? rounded
      if (lineBreak) return keep('<br>')
      return formula?.trim() ? keep(drawFormula(formula, display !== undefined)) : whole
    })
  const restore = (html: string) =>
    html.replaceAll(new RegExp(`(?:${PICTURE})?${mark}x(\\d+)x`, 'g'), (_mark, index: string) => aside[Number(index)]!)
  return { text, restore }
}

function drawFormula(formula: string, displayMode: boolean): string {
  // Any browser draws it, without further styles.
  const options = {
    output: 'mathml',
    throwOnError: false,
    errorColor: 'currentcolor',
    trust: false,
    maxSize: 20,
  } as const
  return katex.renderToString(formula.trim(), { ...options, displayMode })
}

const PICTURE = 'https://picture.invalid/'
const BROUGHT_PICTURE = /data:image\/[a-z+.-]+;base64,[a-z\d+/]+=*/gi

/** As its owner's page reads them: not in code, and a price isn't one. */
const FORMULA = new RegExp(
  [
    /(?<code>`+)(?!`)[^]*?[^`]\k<code>(?!`)|^~~~[^]*?^~~~/,
    /\\[\\$`]/,
    /\$\$(?<block>[^]{1,2000}?)\$\$/,
    /\\\[(?<bracketed>[^]{1,2000}?)\\\]/,
    /\\\((?<rounded>[^]{1,2000}?)\\\)/,
    /\$(?<inline>(?![\s$])(?:\\[^]|[^$\\\n]|\n(?!\s*\n)){1,2000}?(?<!\s))\$(?!\w)/,
    /(?<lineBreak><br ?\/?>)/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'gim',
)
