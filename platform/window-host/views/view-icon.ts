/*
 * Asks the tab for the address of the page's icon and turns what lies there into a data URL. A
 * data URL is handed back as it is, an http(s) address is loaded by the engine into a stream that
 * `readAll` drains, and other addresses give the empty text.
 */
import type { DevtoolsSession } from '../devtools/session.ts'

/**
 * Counts characters of a ready data URL, but decoded bytes of a stream: 65,536 fetched bytes still
 * pass, though as base64 they take 87,384 characters.
 */
const MAX_ICON_BYTES = 64 * 1024

/**
 * The site's icon as a data URL, or the empty text. The tab fetches it: from an address the application's own page would
 * call the site.
 */
export async function readIcon(session: DevtoolsSession, frameId: string): Promise<string> {
  const { result } = await session.send('Runtime.evaluate', { expression: ICON_ADDRESS, returnByValue: true })
  const url = String(result.value ?? '')
  if (url.startsWith('data:image/')) return url.length <= MAX_ICON_BYTES ? url : ''
  if (!/^https?:/.test(url)) return ''
  const { resource } = await session.send('Network.loadNetworkResource', {
    frameId,
    url,
    options: { disableCache: false, includeCredentials: false },
  })
  if (!resource.stream) return ''
  const { stream: handle } = resource
  try {
    // `image/png; charset=x` becomes `image/png`; without the header, the fallback passes the
    // check below.
    const type =
      headerOf(resource.headers ?? {}, 'content-type')
        .split(';', 1)[0]!
        .trim() || 'image/x-icon'
    if (!resource.success || !type.startsWith('image/')) return ''
    const bytes = await readAll(session, handle)
    return bytes ? `data:${type};base64,${bytes.toString('base64')}` : ''
  } finally {
    await session.send('IO.close', { handle })
  }
}

async function readAll(session: DevtoolsSession, handle: string): Promise<Buffer | null> {
  const pieces: Buffer[] = []
  for (let length = 0; length <= MAX_ICON_BYTES;) {
    // One byte over the limit, so a single read can show that the icon is too large.
    const { data, eof, base64Encoded } = await session.send('IO.read', { handle, size: MAX_ICON_BYTES + 1 })
    const piece = Buffer.from(data, base64Encoded ? 'base64' : 'utf8')
    pieces.push(piece)
    length += piece.length
    if (eof) return length <= MAX_ICON_BYTES ? Buffer.concat(pieces) : null
  }
  return null
}

function headerOf(headers: Record<string, string>, name: string): string {
  return Object.entries(headers).find(([key]) => key.toLowerCase() === name)?.[1] ?? ''
}

const ICON_ADDRESS = `document.querySelector('link[rel~="icon" i][href]')?.href ?? new URL('/favicon.ico', location.href).href`
