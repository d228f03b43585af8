// The rules for web sites that the agent makes, wherever they are shown: as files of this computer, or of a shared project.
import { encodingOf } from './decode-file.ts'

export interface SiteDocument {
  /** A page with an origin of its own may load its own files. */
  hasOrigin: boolean
  runsScripts: boolean
  /** Of the web, which the user lets it load from. */
  hosts?: Iterable<string>
  /** Whether it may ask the user something, and print. */
  mayAsk?: boolean
}

/** What a site may do, of all that pages may: neither open windows nor ask nor save files. */
export const SITE_SANDBOX = 'allow-scripts allow-same-origin allow-forms'

/** Sites on this computer may ask, and print. In a frame the window host has them wait for a press of the user. */
export const ASKING_SITE_SANDBOX = `${SITE_SANDBOX} allow-modals`

/** How the engine knows the hosts of sites on this computer. No others have such names. */
export const SITE_HOSTS = '.site.quillstead-preview.invalid'

export function isSiteAddress(address: string): boolean {
  return SITE_ADDRESS.test(address)
}

/** They belong to every answer, not to pages alone: a worker obeys the headers of its own script. */
export function siteHeaders({ hasOrigin, runsScripts, hosts = [], mayAsk }: SiteDocument): Record<string, string> {
  const own = hasOrigin ? ["'self'"] : []
  const allowed = Array.from(hosts, (host) => `https://${host}`)
  const policy = [
    ['default-src', ...own, 'data:', 'blob:', "'unsafe-inline'", "'unsafe-eval'", ...PUBLIC_HOSTS, ...allowed],
    ['form-action', ...(hasOrigin ? own : ["'none'"])],
    ['frame-src', ...own, 'data:', 'blob:'],
    ['object-src', "'none'"],
    // Also where no frame says it.
    ...(hasOrigin ? [[`sandbox ${mayAsk ? ASKING_SITE_SANDBOX : SITE_SANDBOX}`]] : []),
    ...(runsScripts ? [] : [['script-src', "'none'"]]),
  ]
  return {
    'Content-Security-Policy': policy.map((rule) => rule.join(' ')).join('; '),
    // The engine looks up the hosts of links, whatever the policy says.
    'X-DNS-Prefetch-Control': 'off',
    // Each site has a process of its own, so that a script without end stops no other.
    'Origin-Agent-Cluster': '?1',
    // No website reads them by naming them as its own scripts.
    ...(hasOrigin && { 'Cross-Origin-Resource-Policy': 'same-origin' }),
  }
}

/**
 * The highest folder from the page up to the workspace that has an `index.html`, else the page's own. Paths start at the
 * workspace and have slashes; its own is "".
 */
export async function siteFolderOf(page: string, has: (path: string) => boolean | Promise<boolean>): Promise<string> {
  const own = folderOf(page)
  let site = own
  for (let folder = own; ; folder = folderOf(folder)) {
    const inside = folder && `${folder}/`
    // What lies there is the source of a site, which its bundler writes into a folder below.
    const isSource = await has(`${inside}package.json`)
    if (isSource && folder !== own) return site
    if (await has(`${inside}index.html`)) site = folder
    if (isSource || !folder) return site
  }
}

/** Whether a page finds such a file in the folders above its site, too: people's photos rarely lie within it. */
export function mayLieAbove(mediaType: string): boolean {
  return /^(image|audio|video|font)\/|^(text|application)\/(css|javascript)\b/.test(mediaType)
}

/** What the engine must know a file by; `guessed` holds for all others. */
export function siteMediaType(name: string, guessed: string): string {
  return MEDIA_TYPES[/\.[^./]*$/.exec(name)?.[0].toLowerCase() ?? ''] ?? guessed
}

/**
 * The header of that name. Its encoding comes before what the file says of itself, which is often wrong by now for UTF-8,
 * and right for anything older.
 */
export function siteContentType(name: string, guessed: string, bytes: Uint8Array): string {
  const type = siteMediaType(name, guessed)
  if (!/^text\/|\/javascript$|[/+](json|xml)$/.test(type)) return type
  const encoding = encodingOf(bytes)
  return encoding === 'utf-8' || !tellsEncoding(type, bytes) ? `${type}; charset=${encoding}` : type
}

/** Whether a frame has no way to show what a page links to, or none that people want to read. */
export function isLinkedFile(pathname: string): boolean {
  return /\.(pdf|md|txt|csv|docx?|xlsx?|pptx?|od[pst]|rtf|zip|ics)$/i.test(pathname)
}

/** What is meant by the path of an address. Pages write "100% grün.png", too, whose first sign stands for itself. */
export function decodeSitePath(pathname: string): string {
  return pathname.replaceAll(/(?:%[\da-f]{2})+/gi, (written) => {
    try {
      return decodeURIComponent(written)
    } catch {
      return written
    }
  })
}

/**
 * They give everybody the same, and nobody but them learns who asks. Never a host that fetches, behind its own address,
 * one that the page has written.
 */
const PUBLIC_HOSTS = [
  'fonts.googleapis.com',
  'fonts.gstatic.com',
  'cdn.jsdelivr.net',
  'cdnjs.cloudflare.com',
  'unpkg.com',
  'cdn.tailwindcss.com',
  'code.jquery.com',
  'd3js.org',
  'cdn.plot.ly',
  'tile.openstreetmap.org',
  '*.tile.openstreetmap.org',
].map((host) => `https://${host}`)

const SITE_ADDRESS = /^https:\/\/[\da-f]+\.site\.quillstead-preview\.invalid(\/|$)/

const MEDIA_TYPES: Record<string, string | undefined> = {
  '.wasm': 'application/wasm',
  '.avif': 'image/avif',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
  '.mp3': 'audio/mpeg',
  '.ogg': 'audio/ogg',
  '.webmanifest': 'application/manifest+json',
  '.xml': 'text/xml',
}

/** What makes up a page is in the page's encoding, unless it says something else. */
function tellsEncoding(type: string, bytes: Uint8Array): boolean {
  if (type !== 'text/html') return type !== 'text/plain'
  return /<meta\b[^>]+\bcharset\s*=/i.test(new TextDecoder('latin1').decode(bytes.subarray(0, 1024)))
}

function folderOf(path: string): string {
  return path.slice(0, Math.max(0, path.lastIndexOf('/')))
}
