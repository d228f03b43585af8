import { randomUUID } from 'node:crypto'
import { open } from 'node:fs/promises'
import path from 'node:path'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import type { SchemeRequest } from '../host/desktop-host.ts'
import { answerFile, type FileAnswer } from './file-pieces.ts'

export interface LocalPreviewOptions {
  guessMime(filePath: string): string
  tokenTtlMs?: number
}

export interface LocalPreviewProtocol {
  /** Opens the file to whoever knows the URL, for the token's life. The caller has authorised the path. */
  createLocalPreviewUrl(filePath: string): string
  handleQuillsteadPreviewProtocolRequest(request: Pick<SchemeRequest, 'url' | 'headers'>): Promise<Response>
}

const TEN_MINUTES_MS = 10 * 60_000

/** Shows single local files to the pages, each behind a random token that reading doesn't prolong. */
export function createQuillsteadLocalPreviewProtocol({
  guessMime,
  tokenTtlMs = TEN_MINUTES_MS,
}: LocalPreviewOptions): LocalPreviewProtocol {
  const previews = new Map<string, { filePath: string; expiresAt: number }>()

  function dropExpired(): void {
    const now = Date.now()
    for (const [token, { expiresAt }] of previews) if (expiresAt <= now) previews.delete(token)
  }

  return {
    createLocalPreviewUrl(filePath) {
      dropExpired()
      const token = randomUUID()
      previews.set(token, { filePath, expiresAt: Date.now() + tokenTtlMs })
      return `quillstead-preview://local/${token}/${encodeURIComponent(path.basename(filePath).toWellFormed())}`
    },

    async handleQuillsteadPreviewProtocolRequest({ url, headers }) {
      // What follows the token is not looked at: relative links inside a previewed page give the same file.
      const [token = ''] = new URL(url).pathname.split('/').filter(Boolean)
      dropExpired()
      const preview = previews.get(token)
      if (!preview) return new Response('Preview expired', { status: 404 })
      const answer = await readExisting(preview.filePath, headers.get('range'))
      if (!answer) return new Response('File not found', { status: 404 })
      return new Response(answer.bytes, {
        status: answer.status,
        headers: {
          ...answer.headers,
          'Content-Type': guessMime(preview.filePath),
          'Cache-Control': 'private, max-age=600',
          'Access-Control-Allow-Origin': '*',
          'X-Content-Type-Options': 'nosniff',
        },
      })
    },
  }
}

async function readExisting(filePath: string, range: string | null): Promise<FileAnswer | null> {
  try {
    await using file = await open(filePath)
    return await answerFile(file, range)
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return null
    throw error
  }
}
