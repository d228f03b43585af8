import { verify } from 'node:crypto'
import valid from 'semver/functions/valid.js'

/**
 * The newest release in a feed, as told by its file `latest-<platform>-<arch>.json`:
 *
 *     { "version": "1.4.0", "notes": "…", "package": { "url": "quillstead-1.4.0.tar.gz", "size": 1, "sha256": "…" } }
 *
 * The package's address may be relative. It is a compressed tar archive of the application's folder. The file has its
 * Ed25519 signature beside it, in base64: `latest-<platform>-<arch>.json.sig`.
 * Where nothing is newer than what runs, the version alone will do.
 */
export interface Release {
  info: UpdateInfo
  package: UpdatePackage | null
}

export interface UpdateInfo {
  version: string
  notes: string
}

export interface UpdatePackage {
  url: URL
  size: number
  sha256: string
}

export interface FeedOptions {
  fetch: typeof fetch
  feedUrl: string
  /** For example "linux-x64". */
  target: string
  /** In PEM format. */
  publicKey: string
}

export async function readLatestRelease({ fetch, feedUrl, target, publicKey }: FeedOptions): Promise<Release> {
  if (!feedUrl) throw new UpdateError('UPDATE_FEED_MISSING', 'This build knows no update feed')
  const url = new URL(`${feedUrl}/latest-${target}.json`)
  const [text, signature] = await Promise.all([
    fetchSafely(fetch, url).then(async (response) => response.text()),
    fetchSafely(fetch, new URL(`${url.href}.sig`)).then(async (response) => response.text()),
  ])
  if (!verify(null, Buffer.from(text), publicKey, Buffer.from(signature, 'base64'))) {
    throw new UpdateError('UPDATE_NOT_SIGNED', "The update feed doesn't carry the signature of this application")
  }
  return parseRelease(text, url)
}

/** Plain HTTP could be anybody's answer, except on this machine; so could what a redirect leads to. */
export async function fetchSafely(fetch: typeof globalThis.fetch, url: URL): Promise<Response> {
  const isLoopback = ['127.0.0.1', 'localhost', '[::1]'].includes(url.hostname)
  if (url.protocol !== 'https:' && !(url.protocol === 'http:' && isLoopback)) {
    throw new UpdateError('UPDATE_ADDRESS_REFUSED', `Updates come over HTTPS only, not from ${url.href}`)
  }
  const response = await fetch(url, { redirect: 'error' })
  if (response.ok) return response
  await response.body?.cancel()
  throw new UpdateError('UPDATE_FEED_FAILED', `The update feed answered ${response.status} for ${url.pathname}`)
}

export class UpdateError extends Error {
  override name = 'UpdateError'
  readonly code: string
  /** On whose disk there is no room. */
  readonly fullFolder: string | undefined

  constructor(code: string, message: string, { cause, fullFolder }: { cause?: unknown; fullFolder?: string } = {}) {
    super(message, { cause })
    this.code = code
    this.fullFolder = fullFolder
  }
}

function parseRelease(text: string, feedFile: URL): Release {
  const { version, notes, package: file } = asRecord(JSON.parse(text))
  if (typeof version !== 'string' || valid(version) === null) throw damagedFeed()
  const info = { version, notes: typeof notes === 'string' ? notes : '' }
  if (file === undefined) return { info, package: null }

  const { url, size, sha256 } = asRecord(file)
  const isComplete =
    typeof url === 'string' &&
    URL.canParse(url, feedFile.href) &&
    typeof size === 'number' &&
    size > 0 &&
    typeof sha256 === 'string' &&
    /^[0-9a-f]{64}$/i.test(sha256)
  if (!isComplete) throw damagedFeed()
  return { info, package: { url: new URL(url, feedFile), size, sha256: sha256.toLowerCase() } }
}

export function damagedFeed(): UpdateError {
  return new UpdateError('UPDATE_FEED_DAMAGED', 'The update feed describes no complete release')
}

function asRecord(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null ? { ...value } : {}
}
