/*
 * Builds whole HTML pages as strings for shared notes, plain texts, presentations and two notices.
 * The stylesheet and the fonts are read from disk once, when the pages are created, and then
 * written into the pages themselves, which is how a page gets by with a policy that allows no
 * outside styles or fonts. Whatever the kind of page, its body goes through one template, which
 * escapes the title but takes the body as finished HTML, so escaping a body is up to whoever makes
 * it.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { LINK_OVER, SHARED_PAGE_FAILED, type Language, type Text } from '../texts.ts'

/** What strangers read behind a link. Each page is one file, which needs nothing else. */
export interface SharedPages {
  /** `html` is what the note was drawn as. */
  note(title: string, html: string): string
  /**
   * Takes raw text and escapes it, whereas `html` of a note goes in unchanged and must be harmless
   * already.
   */
  text(title: string, text: string): string
  /** The pages of a presentation, one below the other. */
  pictures(title: string, addresses: readonly string[]): string
  over(language: Language): string
  failed(language: Language): string
}

/** These pages run nothing, and load nothing but the pictures of a presentation. */
export const PAGE_POLICY = [
  "default-src 'none'",
  "style-src 'unsafe-inline'",
  'font-src data:',
  "img-src 'self' data:",
  "base-uri 'none'",
  "form-action 'none'",
].join('; ')

export function createSharedPages(): SharedPages {
  const styles = readFileSync(path.join(import.meta.dirname, 'shared-page.css'), 'utf8')
  // `letters` has no g flag, so testing it keeps no position from one page to the next.
  const faces = FACES.map(({ letters, family, file }) => {
    const bytes = readFileSync(path.join(FONTS, file)).toString('base64')
    const source = `url("data:font/woff2;base64,${bytes}") format("woff2")`
    return {
      letters,
      rule: `@font-face { font-family: "${family}"; src: ${source}; font-weight: 100 900; font-style: oblique 0deg 12deg; }`,
    }
  })

  function page(title: string, body: string, language?: Language): string {
    // The tags in the body count too, so the Latin face is in whatever page is made. A title such
    // as "План" adds the Cyrillic one.
    const rules = faces.filter(({ letters }) => letters.test(title + body)).map(({ rule }) => rule)
    return `<!doctype html>
<html${language ? ` lang="${language}"` : ''}>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${escape(title)}</title>
<link rel="icon" href="data:,">
<style>
${[...rules, styles].join('\n')}</style>
<body>
${body}
</body>
</html>
`
  }

  // Title and text of a notice stand in its body unescaped, so the texts must be fit for HTML.
  const notice = ({ title, text }: Record<'title' | 'text', Text>) => {
    return (language: Language) =>
      page(
        title[language],
        `<main class="is-over">\n<i></i>\n<h1>${title[language]}</h1>\n<p>${text[language]}</p>\n</main>`,
        language,
      )
  }

  return {
    note: (title, html) => page(title, `<main dir="auto">\n${html}\n</main>`),
    text: (title, text) => page(title, `<main dir="auto" class="is-text">${escape(text)}</main>`),
    pictures(title, addresses) {
      const pictures = addresses.map((address, index) => `<img src="${escape(address)}" alt="${index + 1}">`)
      return page(title, `<main>\n${pictures.join('\n')}\n</main>`)
    },
    over: notice(LINK_OVER),
    failed: notice(SHARED_PAGE_FAILED),
  }
}

const FONTS = path.join(import.meta.dirname, '../../../renderer/shell/kit/fonts')
/** Most notes need the first one alone. */
const FACES = [
  { family: 'Quillstead Sans', file: 'quillstead-sans-latin.woff2', letters: /[a-z]/i },
  {
    family: 'Quillstead Sans Extended',
    file: 'quillstead-sans-latin-ext.woff2',
    letters: /[\u0100-\u024f\u1e00-\u1eff]/,
  },
  { family: 'Quillstead Sans Cyrillic', file: 'quillstead-sans-cyrillic.woff2', letters: /[\u0400-\u052f]/ },
]

/**
 * The ampersand has to go first, or the "&" of a fresh "&lt;" would be escaped again. A ">" stays,
 * as it opens no tag, and a single quote stays too, so attributes need double quotes around them.
 */
function escape(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('"', '&quot;')
}
