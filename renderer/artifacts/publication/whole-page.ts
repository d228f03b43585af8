/*
 * Rewrites an HTML page so that the files it shows are embedded as data addresses. Every address
 * is resolved against a made-up site origin, which tells local files from the web, and is then
 * looked up in the workspace. Styles and scripts go through the same steps again for the files
 * they name, each relative to its own place. What can't be embedded keeps its address.
 */
import { decodeSitePath } from '@quillstead/types/site-rules'
import type { BroughtFiles, FileBeside } from './brought-files.ts'

/** Where the page lies. Both paths start at the workspace. */
export interface PagePlace {
  readonly page: string
  /** Its addresses begin there. */
  readonly siteFolder: string
}

/** The page with its styles, scripts, pictures and sounds in it. */
export async function writeWholePage(html: string, place: PagePlace, files: BroughtFiles): Promise<string> {
  const page = new DOMParser().parseFromString(html, 'text/html')
  const inside = place.siteFolder ? place.page.slice(place.siteFolder.length + 1) : place.page
  // Page "site/rooms/plan.html" in folder "site" gets the base /rooms/plan.html. Each step is
  // encoded, so a "#" or "?" in a file name isn't taken for a fragment or query.
  const base = new URL(inside.split('/').map(encodeURIComponent).join('/'), SITE)

  /** Undefined for what lies on the web, and stays as it is. */
  function pathsOf(address: string, from: URL): string[] | undefined {
    // An address that can't be parsed gives null, and a data address has another origin; both are
    // left alone like those on the web.
    const url = URL.parse(address.trim(), from)
    if (!address.trim() || address.trim().startsWith('#') || url?.origin !== SITE) return undefined
    const asked = decodeSitePath(url.pathname).slice(1)
    // Candidates go from the site folder up to the workspace: for folder "a/b" and "/x.png" they
    // are a/b/x.png, a/x.png and x.png.
    const folders = [place.siteFolder]
    // As the page finds them on this computer.
    while (folders.at(-1)) folders.push(folders.at(-1)!.replace(/\/?[^/]*$/, ''))
    return folders.map((folder) => (folder ? `${folder}/${asked}` : asked))
  }

  // Gives the address back unchanged when nothing was embedded, which callers compare against. The
  // list holds the paths of the files being written around this one, so a circle of imports ends
  // instead of running forever.
  async function embed(address: string, from: URL, within: readonly string[] = []): Promise<string> {
    const paths = pathsOf(address, from)
    const file = paths && (await files.bring(paths))
    if (!file) return address
    // Files that need each other can't be written into each other.
    if (within.includes(file.path)) {
      files.leave(file.path)
      return address
    }
    const url = new URL(address.trim(), from)
    const text = await textOf(file, url, [...within, file.path])
    // Rewritten text is encoded anew as UTF-8 and says so; other files keep their bytes.
    const base64 = text === undefined ? file.base64 : new TextEncoder().encode(text).toBase64()
    const encoding = text === undefined ? '' : ';charset=utf-8'
    // The fragment is kept, since it can pick a part of the file; the query is dropped.
    return `data:${file.mediaType}${encoding};base64,${base64}${url.hash}`
  }

  /** Styles and scripts name further files. */
  async function textOf({ mediaType, text }: FileBeside, from: URL, within: readonly string[]) {
    if (text === undefined) return undefined
    if (mediaType === 'text/css') return writeStyles(text, from, within)
    if (!mediaType.endsWith('/javascript')) return text
    return replaceEach(text, IMPORTED, async ([whole, , address]) =>
      whole.replace(address!, await embed(address!, from, within)),
    )
  }

  const writeStyles = (styles: string, from: URL, within?: readonly string[]) =>
    replaceEach(styles, ADDRESS_IN_STYLES, async ([whole, , named, , imported]) => {
      const address = (named ?? imported)!
      const embedded = await embed(address, from, within)
      // Returns the match as it was, with its own quotes and spaces.
      if (embedded === address) return whole
      return imported === undefined ? `url("${embedded}")` : `@import "${embedded}"`
    })

  for (const [selector, name] of ADDRESSES) {
    for (const element of page.querySelectorAll(selector)) {
      const address = element.getAttribute(name)!
      const embedded = await embed(address, base)
      if (embedded === address) continue
      element.setAttribute(name, embedded)
      // The integrity hash was made for the original bytes. An embedded style or script may have
      // been rewritten, and the browser would then refuse it.
      element.removeAttribute('integrity')
    }
  }
  for (const element of page.querySelectorAll('[srcset]')) {
    // Splits only at commas followed by a space, so the comma inside a data address doesn't cut it
    // in two.
    const candidates = element.getAttribute('srcset')!.split(/,\s+/)
    const written = candidates.map(async (candidate) => {
      const [address = '', ...size] = candidate.trim().split(/\s+/)
      return [await embed(address, base), ...size].join(' ')
    })
    element.setAttribute('srcset', (await Promise.all(written)).join(', '))
  }
  for (const styles of page.querySelectorAll('style')) styles.textContent = await writeStyles(styles.textContent, base)
  for (const element of page.querySelectorAll('[style*="url("]')) {
    element.setAttribute('style', await writeStyles(element.getAttribute('style')!, base))
  }
  // Inline modules have no file of their own, so their imports are resolved from the page and
  // start a new chain.
  for (const script of page.querySelectorAll('script[type="module"]:not([src])')) {
    const file = { path: '', mediaType: 'text/javascript', text: script.textContent, base64: '' }
    script.textContent = (await textOf(file, base, []))!
  }
  // Linked and framed pages aren't embedded, only reported under their first candidate path. A
  // link to the page itself isn't reported.
  for (const link of page.querySelectorAll('a[href], area[href], iframe[src], object[data]')) {
    const address = link.getAttribute('href') ?? link.getAttribute('src') ?? link.getAttribute('data')!
    const [path] = pathsOf(address, base) ?? []
    if (path && path !== place.page) files.leave(path)
  }
  // The copy is in UTF-8, whatever the page was in.
  for (const encoding of page.querySelectorAll(ENCODING)) encoding.remove()
  // Put first in the head, because browsers look for the encoding only near the start of a page.
  page.head.insertAdjacentHTML('afterbegin', '<meta charset="utf-8">')
  // Taken from the source, as the root element's HTML doesn't include it; without it browsers lay
  // a page out in quirks mode.
  const [doctype = ''] = /<!doctype[^>]*>/i.exec(html) ?? []
  return `${doctype}\n${page.documentElement.outerHTML}`
}

/**
 * The .invalid ending is reserved and belongs to no real site, so no address on the web can share
 * this origin.
 */
const SITE = 'https://site.invalid'

const ENCODING = 'meta[charset], meta[http-equiv="content-type" i]'
const ADDRESSES = [
  ['link[rel~="stylesheet" i][href], link[rel~="icon" i][href]', 'href'],
  ['script[src], img[src], source[src], audio[src], video[src], track[src], embed[src], input[src]', 'src'],
  ['video[poster]', 'poster'],
  ['image[href]', 'href'],
] as const

/**
 * Groups 1 and 3 hold the opening quote so that the closing one must match; groups 2 and 4 hold
 * the address.
 */
const ADDRESS_IN_STYLES = /url\(\s*(["']?)([^"')]*)\1\s*\)|@import\s+(["'])([^"']+)\3/gi
/** Of a module: only paths, since a bare name is no file. */
const IMPORTED = /(\bfrom\s*|\bimport\s*\(?\s*)["'](\.{0,2}\/[^"']+)["']/g

/**
 * Replaces matches with text that has to be awaited, which String.replace can't do. The writes run
 * side by side, but their results are joined in the order of the text.
 */
async function replaceEach(
  text: string,
  pattern: RegExp,
  write: (match: RegExpMatchArray) => Promise<string>,
): Promise<string> {
  const matches = [...text.matchAll(pattern)]
  const written = await Promise.all(matches.map(write))
  let end = 0
  const pieces = matches.flatMap((match, index) => {
    const before = text.slice(end, match.index)
    end = match.index + match[0].length
    return [before, written[index]!]
  })
  return [...pieces, text.slice(end)].join('')
}
