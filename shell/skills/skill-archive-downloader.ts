/*
 * Downloads a skill archive into memory, checks it and only then stores it under a new name in a
 * folder below the temporary root. The address is checked before the request and again for the
 * place that answered, the size while the pieces arrive, and the digest once they are complete. A
 * given digest also decides whether plain http is allowed. Refusals carry a reason code beside
 * their message.
 */
import { createHash, randomUUID } from 'node:crypto'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { DownloadedSkillArchive } from '@quillstead/types/desktop-commands/application'
import { text } from '../environment/shared-helpers.ts'

/** Fetches skills that are published, since the agent takes them from files of this computer only. */
export interface SkillArchiveDownloader {
  /** Writes nothing unless the whole archive is as it has to be. */
  downloadSkillArchiveToTemp(payload: Readonly<Record<string, unknown>>): Promise<DownloadedSkillArchive>
}

export interface SkillArchiveDownloaderOptions {
  /**
   * It is called apart from `net`, so it must not depend on `this`.
   */
  net: { fetch: typeof fetch }
  /** Asked for at every download. */
  tempRoot: string | (() => string)
}

/** Pages word the reason in the language of the user. */
class SkillArchiveError extends Error {
  override readonly name = 'SkillArchiveError'
  /**
   * The same for each refusal; `details.reason` tells them apart, though an empty address and an
   * unsupported protocol share one.
   */
  readonly code = 'SKILL_ARCHIVE_REFUSED'
  readonly details: { readonly reason: string }

  constructor(reason: string, message: string) {
    super(message)
    this.details = { reason }
  }
}

const DEFAULT_BYTES = 25 * 1024 * 1024
const MAX_BYTES = 50 * 1024 * 1024
const MAX_SILENCE_MS = 30_000
/**
 * Matched against URL.hostname, which keeps the brackets of an IPv6 address. The anchors keep out
 * names that merely begin with localhost.
 */
const THIS_COMPUTER = /^(?:localhost|127(?:\.\d+){3}|\[::1\])$/

export function createQuillsteadSkillArchiveDownloader({
  net,
  tempRoot,
}: SkillArchiveDownloaderOptions): SkillArchiveDownloader {
  return {
    async downloadSkillArchiveToTemp(payload) {
      // Lower case, because the computed hex digest is in lower case too.
      const expected = text(payload.sha256).toLowerCase()
      const address = requireAddress(text(payload.url), expected !== '')
      const wish = Number(payload.maxBytes ?? payload.max_bytes)
      // A missing or unreadable wish becomes NaN, which fails the comparison just as 0 and
      // negative numbers do, and so gets the default. A wish of 100 MiB is cut to 50 MiB.
      const maxBytes = wish > 0 ? Math.min(wish, MAX_BYTES) : DEFAULT_BYTES

      const archive = await receive(net.fetch, address, { maxBytes, hasDigest: expected !== '' })
      const sha256 = createHash('sha256').update(archive).digest('hex')
      if (expected && sha256 !== expected) throw new SkillArchiveError('archive_changed', '技能包校验失败')

      const fileName = safeDownloadFilename(text(payload.filename) || address.pathname)
      const folder = path.join(typeof tempRoot === 'function' ? tempRoot() : tempRoot, 'skill-market')
      // The random part keeps two downloads of the same name apart, and fileName holds no slash
      // that could lead out of the folder.
      const filePath = path.join(folder, `${Date.now()}-${randomUUID()}-${fileName}`)
      await mkdir(folder, { recursive: true, mode: 0o700 })
      try {
        // `wx` refuses to write over an existing file.
        await writeFile(filePath, archive, { flag: 'wx', mode: 0o600 })
      } catch (error) {
        // A write that breaks off may leave part of the archive. `force` keeps a file that was
        // never made from raising a second error that would hide the first.
        await rm(filePath, { force: true })
        throw error
      }
      return { filePath, fileName, size: archive.length, sha256 }
    },
  }
}

/** The last part of a path as the name of a file of ours. */
export function safeDownloadFilename(value: unknown, fallback = 'skill.zip'): string {
  const [segment = ''] = (text(value) || fallback).split('/').slice(-1)
  // 'my skill (1).zip' first becomes 'my-skill--1-.zip' and then 'my-skill-1-.zip'. Letters
  // outside ASCII turn into dashes as well.
  const name = segment.replaceAll(/[^\w.-]/g, '-').replaceAll(/-+/g, '-')
  return name === '' || name === '.' || name === '..' ? fallback : name
}

function requireAddress(address: string, hasDigest: boolean): URL {
  if (!address) throw new SkillArchiveError('download_address', '技能包下载地址为空')
  const url = new URL(address)
  if (url.protocol !== 'https:' && url.protocol !== 'http:') {
    throw new SkillArchiveError('download_address', '技能包下载地址协议不受支持')
  }
  // Anybody on the way could hand the agent other instructions.
  if (url.protocol === 'http:' && !hasDigest && !THIS_COMPUTER.test(url.hostname)) {
    throw new SkillArchiveError('download_insecure', '技能包下载地址不安全')
  }
  return url
}

async function receive(
  fetch: typeof globalThis.fetch,
  address: URL,
  { maxBytes, hasDigest }: { maxBytes: number; hasDigest: boolean },
): Promise<Buffer> {
  const given = new AbortController()
  // Limits the silence, not the whole download: it covers the wait for the answer and starts anew
  // with each piece. A piece every 20 seconds keeps the download going.
  const silence = setTimeout(() => given.abort(), MAX_SILENCE_MS)
  try {
    const response = await fetch(address, { signal: given.signal })
    if (!response.ok) {
      throw new SkillArchiveError('download_refused', `技能包下载失败：HTTP ${response.status}`)
    }
    // It may have been led elsewhere.
    if (response.url) requireAddress(response.url, hasDigest)
    const pieces: Uint8Array[] = []
    let size = 0
    const body: AsyncIterable<Uint8Array> | null = response.body
    // An answer without a body counts as an empty one and is refused below.
    for await (const piece of body ?? []) {
      silence.refresh()
      size += piece.length
      // Counted from the bytes that arrive and checked before the piece is kept, so no more than
      // maxBytes are ever gathered.
      if (size > maxBytes) throw new SkillArchiveError('download_too_large', '技能包超过大小限制')
      pieces.push(piece)
    }
    if (size === 0) throw new SkillArchiveError('download_empty', '技能包为空')
    return Buffer.concat(pieces, size)
  } catch (error) {
    // Until here only the timer can have aborted the signal, since the abort in `finally` comes
    // later. An aborted signal therefore means silence, and other errors pass unchanged.
    throw given.signal.aborted ? new SkillArchiveError('download_stalled', '技能包下载中断') : error
  } finally {
    clearTimeout(silence)
    // What is left of the answer isn't wanted.
    given.abort()
  }
}
