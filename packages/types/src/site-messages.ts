import { readMember } from './untested-values.ts'

// What a page and the window host tell each other about a site in a frame. The site itself could say all of it, too.

/** To the frame: its files are others now. */
export const SITE_CHANGED = 'site-changed'

/** From the frame: a document begins there, or was kept from loading something of this host. */
export type SiteNotice = 'site-begins' | { notLoaded: string }

export function readSiteNotice(data: unknown): SiteNotice | null {
  if (data === 'site-begins') return data
  const host = readMember(data, 'notLoaded')
  // The user reads it, so it may be nothing but a host.
  return typeof host === 'string' && /^[\w.[\]:-]{1,260}$/.test(host) ? { notLoaded: host } : null
}
