import type { EngineCode, OfficeRuntimeAssets } from '@quillstead/quilloffice/contracts/assets'
import { sha256Hex } from '@quillstead/types/digests'
import { ArtifactFailure } from '../model/artifact-failure.ts'

/** The office engine that this page was built with. Pages that were built without one play nothing. */
export const OFFICE_RUNTIME_ASSETS = import.meta.env.OFFICE_RUNTIME_ASSETS as OfficeRuntimeAssets | undefined

/** Takes a file of the engine only when it is exactly the one that was built. */
export async function fetchVerifiedEngineCode(
  { url, sha256: digest, bytes }: EngineCode,
  base: string | URL,
  signal: AbortSignal,
): Promise<Uint8Array<ArrayBuffer>> {
  const body = await openBody(new URL(url, base), signal)
  const code = new Uint8Array(bytes)
  const length = await fill(code, body.getReader(), signal)
  signal.throwIfAborted()
  if (length < bytes || (await sha256Hex(code)) !== digest) throw new ArtifactFailure('engineDigest')
  signal.throwIfAborted()
  return code
}

async function openBody(address: URL, signal: AbortSignal): Promise<ReadableStream<Uint8Array>> {
  try {
    const { ok, status, body } = await fetch(address, { signal, credentials: 'same-origin' })
    if (ok && body) return body
    throw new Error(`The answer has the status ${status}`)
  } catch (cause) {
    signal.throwIfAborted()
    throw new ArtifactFailure('engineUnreadable', { cause })
  }
}

async function fill(
  code: Uint8Array,
  reader: ReadableStreamDefaultReader<Uint8Array>,
  signal: AbortSignal,
): Promise<number> {
  let length = 0
  try {
    for (;;) {
      signal.throwIfAborted()
      const { done, value } = await reader.read()
      if (done) return length
      if (length + value.length > code.length) throw new ArtifactFailure('engineLength')
      code.set(value, length)
      length += value.length
    }
  } finally {
    // What has failed already can't be canceled, and needn't be.
    await reader.cancel().catch(() => {})
    reader.releaseLock()
  }
}
