import { bytesToHex } from '@quillstead/types/digests'
import { isCanonicalUuid } from '@quillstead/types/uuid'
import { BrowserRunnerContractError, ensure } from './runner-contract-error.ts'
import {
  haveTheirDigests,
  isDigest,
  isFileDescriptor,
  pathKey,
  requireRunnerPath,
  type BrowserRunnerFile,
} from './runner-file.ts'

/** A web site that the runner shows for a while, apart from everything else. */
export interface PreviewBundle {
  schemaVersion: typeof PREVIEW_BUNDLE_SCHEMA
  sessionId: string
  /** Whoever knows it can see the site: it is a part of the address, and stands nowhere else. */
  capabilityKey: string
  /** In milliseconds since the epoch. */
  expiresAt: number
  /** The path of one of the files. */
  entrypoint: string
  sourceRevisionHash: string
  previewProfile: 'static-safe' | 'interactive-isolated'
  routing: { mode: 'spa'; fallback: string } | { mode: 'multi-page' }
  files: readonly PreviewFile[]
}

/** Without its bytes it is lazy: the runner asks for them once the site needs them. */
export type PreviewFile = Omit<BrowserRunnerFile, 'bytes'> & Partial<Pick<BrowserRunnerFile, 'bytes'>>

/** Gives the bytes of a lazy file. */
export type ReadPreviewFile = (path: string, signal: AbortSignal) => Promise<Uint8Array<ArrayBuffer>>

const PREVIEW_BUNDLE_SCHEMA = 'quillstead.preview-bundle/1'

const MAX_LIFETIME_MILLIS = 60 * 60 * 1000
const MAX_FILES = 1024
const MAX_INLINE_BYTES = 100 * 1024 * 1024

/** What each bundle has for itself. */
export function newPreviewSession(lifetimeMillis: number) {
  const key = crypto.getRandomValues(new Uint8Array(32))
  return {
    schemaVersion: PREVIEW_BUNDLE_SCHEMA,
    sessionId: crypto.randomUUID() as string,
    capabilityKey: bytesToHex(key),
    expiresAt: Date.now() + lifetimeMillis,
  } as const
}

/** Where the runner shows the site, on its own origin. */
export function entranceOf({ sessionId, capabilityKey, entrypoint }: PreviewBundle): string {
  const encoded = entrypoint.split('/').map(encodeURIComponent).join('/')
  return `/application-preview/${sessionId}/${capabilityKey}/site/${encoded}`
}

/** Throws a `BrowserRunnerContractError`. */
export function validatePreviewBundle(bundle: PreviewBundle, now = Date.now()): void {
  const { expiresAt, routing, files } = bundle
  ensure(
    bundle.schemaVersion === PREVIEW_BUNDLE_SCHEMA,
    'preview_bundle_schema_invalid',
    'Preview bundle schema is unsupported',
  )
  ensure(isCanonicalUuid(bundle.sessionId), 'preview_session_invalid', 'Preview session identity is invalid')
  ensure(isDigest(bundle.capabilityKey), 'preview_capability_invalid', 'Preview session capability is invalid')
  const endsInTime = Number.isSafeInteger(expiresAt) && expiresAt > now && expiresAt <= now + MAX_LIFETIME_MILLIS
  ensure(endsInTime, 'preview_expiry_invalid', 'Preview expiry is outside its bounded lifetime')
  requireRunnerPath(bundle.entrypoint)
  ensure(isDigest(bundle.sourceRevisionHash), 'preview_revision_invalid', 'Preview source revision is invalid')
  ensure(
    bundle.previewProfile === 'static-safe' || bundle.previewProfile === 'interactive-isolated',
    'preview_profile_invalid',
    'Preview profile is invalid',
  )
  if (routing.mode === 'spa') requireRunnerPath(routing.fallback)
  else ensure(routing.mode === 'multi-page', 'preview_routing_invalid', 'Preview routing mode is invalid')
  ensure(files.length > 0 && files.length <= MAX_FILES, 'preview_file_limit', 'Preview file count is outside its limit')

  const paths = validateFiles(files)
  ensure(paths.has(pathKey(bundle.entrypoint)), 'preview_entrypoint_missing', 'Preview entrypoint is missing')
  const hasFallback = routing.mode !== 'spa' || paths.has(pathKey(routing.fallback))
  ensure(hasFallback, 'preview_fallback_missing', 'Preview SPA fallback is missing')
}

/** Looks at the bytes as well. */
export async function verifyPreviewBundle(bundle: PreviewBundle, now = Date.now()): Promise<void> {
  validatePreviewBundle(bundle, now)
  const inline = bundle.files.flatMap(({ bytes, sha256 }) => (bytes ? [{ bytes, sha256 }] : []))
  if (!(await haveTheirDigests(inline))) throw inputHashMismatch()
}

export function inputHashMismatch(): BrowserRunnerContractError {
  return new BrowserRunnerContractError('runner_input_hash_mismatch', 'Browser input bytes do not match their hash')
}

function validateFiles(files: readonly PreviewFile[]): Set<string> {
  const paths = new Set<string>()
  let inlineBytes = 0
  for (const file of files) {
    requireRunnerPath(file.path)
    ensure(!paths.has(pathKey(file.path)), 'preview_path_duplicate', 'Preview file path is duplicated')
    paths.add(pathKey(file.path))
    const isDescribed = isFileDescriptor(file) && (!file.bytes || file.bytes.length === file.byteLength)
    ensure(isDescribed, 'preview_file_invalid', 'Preview file descriptor is invalid')
    inlineBytes += file.bytes?.length ?? 0
    ensure(inlineBytes <= MAX_INLINE_BYTES, 'preview_bytes_limit', 'Preview bundle exceeds its byte limit')
  }
  return paths
}
