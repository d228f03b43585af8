import { Type } from '@sinclair/typebox'
import { ToolFailure } from '../tool-failure.ts'
import { defineTool, type Tool } from '../tool.ts'
import { type Download, download, isPublicAddress } from './download.ts'
import type { PageText } from './page-text.ts'
import { leaveToOpen } from './site-leave.ts'

const MAX_BYTES = 2 * 1024 * 1024
const MAX_CHARACTERS = 40_000
const MAX_MS = 30_000

export const FETCH_KEY = 'web.fetch@1'

/** Tests have no server on the open internet. */
export function createWebFetchTool(isAllowed: (address: string) => boolean = isPublicAddress): Tool {
  return defineTool({
    key: FETCH_KEY,
    name: 'web_fetch',
    description: 'Fetches a page or text from the internet, and answers its text.',
    parameters: Type.Object({ url: Type.String({ minLength: 1 }) }),

    leave: ({ url }) => leaveToOpen(url.replace(/#.*/s, '')),

    async run({ url }, _workplace, { signal, mayBeLedTo }) {
      const patience = AbortSignal.timeout(MAX_MS)
      const either = AbortSignal.any([signal, patience])
      const options = { signal: either, mostBytes: MAX_BYTES, isAllowed, mayBeLedTo }
      const fetched = await download(url, options).catch((error) => {
        throw patience.aborted ? new ToolFailure('The page takes too long') : error
      })
      const { title, text } = await readable(fetched)
      return {
        url: fetched.url,
        status: fetched.status,
        ...(title && { title }),
        content: text.slice(0, MAX_CHARACTERS).toWellFormed(),
        is_truncated: fetched.isTruncated || text.length > MAX_CHARACTERS,
      }
    },

    tell: ({ url, status, title, content, is_truncated }) =>
      [
        `${title ?? url} (${url}, status ${status})`,
        content || 'The page has no text.',
        ...(is_truncated ? ['[The page goes on]'] : []),
      ].join('\n\n'),
  })
}

async function readable({ url, bytes, contentType }: Download): Promise<Partial<PageText> & { text: string }> {
  if (!/^$|^text\/|json|xml|javascript/i.test(contentType)) {
    throw new ToolFailure(`This is no text but ${contentType}`)
  }
  const text = decode(bytes, contentType)
  if (!/html/i.test(contentType)) return { text }
  const { pageText } = await import('./page-text.ts')
  return pageText(text, url)
}

function decode(bytes: Buffer, contentType: string): string {
  const declared = /charset=["']?([\w-]+)/i
  const name = declared.exec(contentType)?.[1] ?? declared.exec(bytes.toString('latin1', 0, 1024))?.[1] ?? 'utf-8'
  try {
    return new TextDecoder(name).decode(bytes)
  } catch {
    return bytes.toString()
  }
}
