import { randomUUID } from 'node:crypto'
import { open, readFile } from 'node:fs/promises'
import path from 'node:path'
import { readByteRange } from '@quillstead/types/byte-ranges'
import { hasCode } from '@quillstead/desktop-host-storage/has-code'
import type { SchemeRequest } from '../host/desktop-host.ts'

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
/** Players then ask for more. */
const MAX_PIECE_BYTES = 512 * 1024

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

interface FileAnswer {
  status: number
  headers: Record<string, string>
  bytes: Uint8Array<ArrayBuffer> | null
}

async function readExisting(filePath: string, range: string | null): Promise<FileAnswer | null> {
  try {
    const piece = range === null ? null : await readPiece(filePath, range)
    return piece ?? { status: 200, headers: {}, bytes: await readFile(filePath) }
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return null
    throw error
  }
}

/** Null when the whole file is wanted after all. */
async function readPiece(filePath: string, wanted: string): Promise<FileAnswer | null> {
  await using file = await open(filePath)
  const { size } = await file.stat()
  const range = readByteRange(wanted, size)
  if (!range) return null
  const headers = { 'Accept-Ranges': 'bytes' }
  if (range === 'unsatisfiable') {
    return { status: 416, headers: { ...headers, 'Content-Range': `bytes */${size}` }, bytes: null }
  }
  const length = Math.min(range.to - range.from + 1, MAX_PIECE_BYTES)
  const { buffer, bytesRead } = await file.read(new Uint8Array(length), 0, length, range.from)
  return {
    status: 206,
    headers: { ...headers, 'Content-Range': `bytes ${range.from}-${range.from + bytesRead - 1}/${size}` },
    bytes: buffer.subarray(0, bytesRead),
  }
}
