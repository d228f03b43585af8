import { readByteRange } from '@quillstead/types/byte-ranges'
import { decodeSitePath, siteContentType } from '@quillstead/types/site-rules'
import { Turns } from '../../../shell/support/turns.ts'
import { entranceOf, type PreviewBundle, type PreviewFile } from '../preview-bundle.ts'
import type { PreviewResourceReply, PreviewResourceRequest } from '../preview-resource-server.ts'
import { pathKey } from '../runner-file.ts'

/** What the service worker wants to know. */
export interface SiteQuestion {
  url: string
  /** The header of that name. */
  range: string | null
}

export interface SiteAnswer {
  status: number
  headers: Record<string, string>
  bytes?: Uint8Array<ArrayBuffer>
  runsScripts: boolean
}

/** The site is not shown any longer. */
export const GONE: SiteAnswer = { status: 410, headers: {}, runsScripts: false }

/** The files of one web site, as a web server gives them. */
export interface Site {
  answer(question: SiteQuestion): Promise<SiteAnswer>
  /** Brings a file that was asked for. */
  take(reply: PreviewResourceReply): void
}

type Content = Pick<PreviewResourceReply, 'status' | 'bytes'>

/** The page refuses more than 64, and reads two at a time. */
const MAX_QUESTIONS = 6
const MAX_KEPT_BYTES = 64 * 1024 * 1024
const FIRST_PAGE = 'index.html'

/** `ask` wants the bytes of a file from the page that shows the site. */
export function createSite(bundle: PreviewBundle, ask: (request: PreviewResourceRequest) => void): Site {
  const { sessionId, previewProfile, routing } = bundle
  const runsScripts = previewProfile === 'interactive-isolated'
  const fallback = routing.mode === 'spa' ? routing.fallback : FIRST_PAGE
  const files = new Map(bundle.files.map((file) => [pathKey(file.path), file]))
  const fileAt = (path: string) => files.get(pathKey(path))

  const turns = new Turns(MAX_QUESTIONS)
  const questions = new Map<string, (content: Content) => void>()
  /** Pages of a site share files, and films are asked for piece by piece. What was used last is the last. */
  const kept = new Map<PreviewFile, Promise<Content>>()

  /** 'folder': it has a first page, but its address wants a slash at the end. */
  function find(path: string): PreviewFile | 'folder' | undefined {
    const isFolder = path === '' || path.endsWith('/')
    const file = fileAt(path) ?? fileAt(`${path}${isFolder ? '' : '/'}${FIRST_PAGE}`)
    if (file) return isFolder || fileAt(path) ? file : 'folder'
    // Routers make up addresses within their site.
    return /\.[^/]*\/?$/.test(path) ? undefined : fileAt(fallback)
  }

  function read(file: PreviewFile): Promise<Content> {
    const { bytes } = file
    if (bytes) return Promise.resolve({ status: 200, bytes })
    const reading = kept.get(file) ?? turns.take(() => askFor(file))
    kept.delete(file)
    kept.set(file, reading)
    let keptBytes = 0
    for (const one of [...kept.keys()].reverse()) {
      keptBytes += one.byteLength
      if (keptBytes > MAX_KEPT_BYTES) kept.delete(one)
    }
    return reading
  }

  async function askFor(file: PreviewFile): Promise<Content> {
    const requestId = crypto.randomUUID()
    const content = await new Promise<Content>((resolve) => {
      questions.set(requestId, resolve)
      ask({ requestId, sessionId, path: file.path })
    })
    // It may be there the next time.
    if (content.status !== 200) kept.delete(file)
    return content
  }

  return {
    async answer({ url, range }) {
      const { pathname, search } = new URL(url)
      const nothing = { headers: {}, runsScripts }
      const moved = (path: string) => ({ status: 302, headers: { Location: path + search }, runsScripts })
      // From there on the site has the addresses that it would have on a server.
      if (pathname === entranceOf(bundle)) return moved(addressOf(bundle.entrypoint))
      if (bundle.expiresAt <= Date.now()) return GONE

      const file = find(decodeSitePath(pathname).slice(1).normalize())
      if (file === 'folder') return moved(`${pathname}/`)
      if (!file) return { ...nothing, status: 404 }
      const { status, bytes } = await read(file)
      if (!bytes) return { ...nothing, status }
      const headers = { 'Content-Type': siteContentType(file.path, file.mediaType, bytes), 'Cache-Control': 'no-store' }
      return { ...cut(bytes, range, headers), runsScripts }
    },

    take({ requestId, status, bytes }) {
      questions.get(requestId)?.({ status, bytes })
      questions.delete(requestId)
    },
  }
}

function addressOf(path: string): string {
  const shown = path.replace(/(?<=^|\/)index\.html$/i, '')
  return `/${shown.split('/').map(encodeURIComponent).join('/')}`
}

function cut(bytes: Uint8Array<ArrayBuffer>, wanted: string | null, headers: Record<string, string>) {
  const size = bytes.length
  const range = readByteRange(wanted, size)
  if (!range) return { status: 200, headers, bytes }
  const ranged = { ...headers, 'Accept-Ranges': 'bytes' }
  if (range === 'unsatisfiable') return { status: 416, headers: { ...ranged, 'Content-Range': `bytes */${size}` } }
  const { from, to } = range
  return {
    status: 206,
    headers: { ...ranged, 'Content-Range': `bytes ${from}-${to}/${size}` },
    bytes: bytes.slice(from, to + 1),
  }
}
