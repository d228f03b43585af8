import { readFile, stat } from 'node:fs/promises'
import path from 'node:path'
import { decodeSitePath } from '@quillstead/types/site-rules'

/** A file that the web page names and that lies beside it; null when the page is whole by itself. */
export async function findPagePart(page: string): Promise<string | null> {
  const text = await readFile(page, 'utf8')
  for (const [, quoted, apostrophed, bare] of text.matchAll(NAMES)) {
    const name = (quoted ?? apostrophed ?? bare ?? '').trim().replace(/[?#].*/s, '')
    if (name === '' || /^([a-z][a-z\d+.-]*:|\/\/)/i.test(name)) continue
    // Some paths begin at the folder of the site.
    const found = await stat(path.join(path.dirname(page), decodeSitePath(name))).catch(() => null)
    if (found?.isFile()) return name
  }
  return null
}

const NAMES = /\s(?:src|href|poster)\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+))/gi
