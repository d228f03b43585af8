import { readMember } from './untested-values.ts'

// What a page and the window host tell each other about a site in a frame. The site itself could say all of it, too.

/** To the frame: its files are others now. */
export const SITE_CHANGED = 'site-changed'

/** To the frame: the user wants to see the page before this one. */
export const SITE_BACK = 'site-back'

/**
 * From the frame: a document begins there, was kept from loading something of this host, has a link to a file that is no
 * page, which was followed, has something to be saved, or stands where the site has no page. Paths begin at the site's folder. `place` is the address
 * from its first slash on.
 */
export type SiteNotice =
  | 'site-begins'
  | { notLoaded: string }
  | { linkedFile: string }
  | { madeFile: SiteFile }
  | { missingPage: string }
  | { place: string; canGoBack: boolean }

/** Something that the user wants to have from a site, under the name that the site gives it. */
export interface SiteFile {
  name: string
  mediaType: string
  bytes: ArrayBuffer
}

export function readSiteNotice(data: unknown): SiteNotice | null {
  if (data === 'site-begins') return data
  const path = readMember(data, 'linkedFile')
  if (typeof path === 'string') return { linkedFile: path }
  const made = readMember(data, 'madeFile')
  const [name, mediaType, bytes] = ['name', 'mediaType', 'bytes'].map((member) => readMember(made, member))
  if (typeof name === 'string' && typeof mediaType === 'string' && bytes instanceof ArrayBuffer) {
    return { madeFile: { name, mediaType, bytes } }
  }
  const missing = readMember(data, 'missingPage')
  if (typeof missing === 'string') return { missingPage: missing }
  const place = readMember(data, 'place')
  if (typeof place === 'string' && place.startsWith('/')) {
    return { place, canGoBack: readMember(data, 'canGoBack') === true }
  }
  const host = readMember(data, 'notLoaded')
  // The user reads it, so it may be nothing but a host.
  return typeof host === 'string' && /^[\w.[\]:-]{1,260}$/.test(host) ? { notLoaded: host } : null
}
