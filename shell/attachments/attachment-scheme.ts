import { open } from 'node:fs/promises'
import { Readable } from 'node:stream'
import { compactError } from '../environment/shared-helpers.ts'
import type { SchemeRequest } from '../host/desktop-host.ts'
import { getLocalAttachment } from './local-attachment-store.ts'

/** Serves stored attachments to pages, by their id as the URL's host. */
export async function handleLocalAttachmentProtocolRequest(
  userDataDir: string,
  { url, headers }: Pick<SchemeRequest, 'url' | 'headers'>,
): Promise<Response> {
  try {
    const { host, pathname } = new URL(url)
    const id = host || pathname.replace(/^\/+/, '')
    const { localPath, fileName, mimeType } = await getLocalAttachment(userDataDir, id)
    const origin = headers.get('origin') ?? ''
    const answerHeaders = new Headers({
      'Content-Type': mimeType,
      'Cache-Control': 'public, max-age=31536000, immutable',
      'Content-Disposition': `inline; filename="${encodeURIComponent(fileName)}"`,
      'X-Content-Type-Options': 'nosniff',
    })
    if (ALLOWED_ORIGIN.test(origin)) answerHeaders.set('Access-Control-Allow-Origin', origin)
    // Opened as a page of its own, such a file could run scripts.
    if (DOCUMENT_TYPE.test(mimeType)) answerHeaders.set('Content-Security-Policy', 'sandbox')

    const file = await open(localPath)
    const content = file.createReadStream({ highWaterMark: 1024 * 1024 })
    return new Response(Readable.toWeb(content), { headers: answerHeaders })
  } catch (error) {
    return new Response(compactError(error), { status: 404 })
  }
}

/** The application itself, or a development server on this machine. */
const ALLOWED_ORIGIN = /^(quillstead:\/\/app|http:\/\/(localhost|127\.0\.0\.1):\d+)$/

const DOCUMENT_TYPE = /\b(html|xml|xsl)\b/
