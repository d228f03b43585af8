/*
 * Provides the checks and normal forms that publishing rests on: refusals with a code, content
 * references in one shape, keys to compare them, JSON text that doesn't depend on key order, and a
 * check of bytes against their reference. publicationSource sends an artifact's current version
 * through these checks and returns the few fields that say where a public copy comes from. A
 * failed check carries the general invalid-source code unless the call names another.
 */
import {
  DECIMAL_U64_PATTERN,
  MAX_U64,
  POSITIVE_DECIMAL_U64_PATTERN,
} from '@quillstead/agent-runtime-product-client/scalars'
import type { ProductContext } from '@quillstead/native-device-host/runtime/background-device-runtime'
import type { ArtifactPublicationSource, ProductArtifact } from '@quillstead/types/artifacts'
import { sha256Hex } from '@quillstead/types/digests'
import { isJsonObject } from '@quillstead/types/json-object'
import type { ContentRef } from '@quillstead/types/product-record'
import { isCanonicalUuid } from '@quillstead/types/uuid'

export const MIB = 1024 * 1024
export const MAX_HEADER_BYTES = 2 * MIB
export const MAX_BUNDLE_BYTES = 514 * MIB
export const PART_BYTES = 8 * MIB
const MAX_TITLE_CHARACTERS = 2000

/**
 * Goes by truthiness, so an empty string or a zero fails like false does. Callers rely on the
 * narrowing afterwards. Without a code, undefined is passed on and the default of
 * refusePublication applies.
 */
export function assertPublication(value: unknown, code?: string): asserts value {
  if (!value) refusePublication(code)
}

/** The error's message is its code. */
export function refusePublication(code = 'ARTIFACT_PUBLICATION_INVALID_SOURCE'): never {
  throw Object.assign(new Error(code), { code })
}

export function uuid(value: unknown): string {
  assertPublication(isCanonicalUuid(value))
  return value
}

/** The normal form. */
export function reference(value: unknown): ContentRef {
  assertPublication(isJsonObject(value))
  const { content_id, media_type, sha256 } = value
  // A safe integer becomes text, 5 turning into '5'. Any other number stays a number and fails the
  // next check.
  const byte_length = Number.isSafeInteger(value.byte_length) ? String(value.byte_length) : value.byte_length
  assertPublication(typeof byte_length === 'string' && DECIMAL_U64_PATTERN.test(byte_length))
  assertPublication(BigInt(byte_length) <= MAX_U64)
  assertPublication(typeof media_type === 'string' && media_type)
  assertPublication(typeof sha256 === 'string' && /^[\da-f]{64}$/.test(sha256))
  // Copies these four members alone, so whatever else the value carried is gone.
  return { content_id: uuid(content_id), media_type, byte_length, sha256 }
}

/** The same for the same content, and only then. */
export function refKey(value: unknown): string {
  // Normalising first makes a byte_length of 5 and one of '5' give the same key.
  const { content_id, media_type, byte_length, sha256 } = reference(value)
  return [content_id, media_type, byte_length, sha256].join('\0')
}

/** For whom a public copy is made, and by which device. */
export function accountKey({ actor, deviceId }: Pick<ProductContext, 'actor' | 'deviceId'>): string {
  return [actor.tenantId, actor.principalId, deviceId].map(uuid).join(':')
}

/** One text for one value: keys are sorted, and members without a value left out. */
export function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalJson).join(',')}]`
  // stringify answers undefined for a value that JSON lacks, which becomes null inside an array: {
  // b: 1, a: undefined, c: [undefined] } gives {"b":1,"c":[null]}.
  if (!isJsonObject(value)) return JSON.stringify(value) ?? 'null'
  const keys = Object.keys(value).filter((key) => value[key] !== undefined)
  // Without an argument it goes by code units.
  return `{${keys
    .sort()
    .map((key) => `${JSON.stringify(key)}:${canonicalJson(value[key])}`)
    .join(',')}}`
}

export function publicationSource(
  context: Pick<ProductContext, 'actor' | 'deviceId'>,
  artifact: ProductArtifact,
  expectedVersionId?: unknown,
): ArtifactPublicationSource {
  // Called for its checks alone: a malformed tenant, principal or device id is refused here.
  accountKey(context)
  const { artifact_id, kind, lifecycle, title, current_version_view: view } = artifact
  assertPublication((kind === 'note' || kind === 'presentation') && lifecycle !== 'failed')
  assertPublication(view.artifact_id === artifact_id && view.version === artifact.current_version)
  assertPublication(POSITIVE_DECIMAL_U64_PATTERN.test(view.version))
  if (expectedVersionId !== undefined) {
    // A malformed id gets the general code; only a well-formed id of another version reports that
    // the version changed.
    assertPublication(uuid(expectedVersionId) === view.artifact_version_id, 'ARTIFACT_PUBLICATION_VERSION_CHANGED')
  }
  const root = reference(view.content_ref)
  assertPublication(view.content_hash === root.sha256)
  // Counts code points, so an emoji that takes two UTF-16 units counts once. A title of blanks is
  // refused, but a good one is passed on untrimmed.
  assertPublication(title.trim() && Array.from(title).length <= MAX_TITLE_CHARACTERS)
  const contentIds = [root, ...view.dependency_refs.map(reference)].map(({ content_id }) => content_id)
  // The root counts too: a dependency that repeats its id makes the set smaller than the list.
  assertPublication(new Set(contentIds).size === contentIds.length)
  return {
    device_id: context.deviceId,
    artifact_id,
    conversation_id: uuid(artifact.conversation_id),
    artifact_version_id: view.artifact_version_id,
    artifact_kind: kind,
    title,
    source_content_hash: root.sha256,
  }
}

export async function verifiedBytes(expected: ContentRef, bytes: Uint8Array, maximum: number): Promise<Uint8Array> {
  assertFits(expected, maximum)
  // Compares the length first, so bytes of the wrong length are never hashed.
  const isWhole =
    String(bytes.length) === expected.byte_length &&
    (await sha256Hex(bytes as Uint8Array<ArrayBuffer>)) === expected.sha256
  assertPublication(isWhole, 'ARTIFACT_PUBLICATION_CONTENT_INTEGRITY')
  return bytes
}

export function assertFits({ byte_length }: ContentRef, maximum: number): void {
  // The maximum itself still fits. A bigint compares with a number directly, without loss for
  // large lengths.
  assertPublication(BigInt(byte_length) <= maximum, 'ARTIFACT_PUBLICATION_CONTENT_TOO_LARGE')
}
