/*
 * Checks what the device says of a drafted skill and turns it into a frozen record of plain
 * strings, numbers and booleans. The untested message goes through one validator, which hands ids,
 * content references and times to small helpers. Whatever doesn't fit ends in a failure that names
 * the wrong field, so no half-checked record gets out. The wording of these failures is shared
 * with the client of the drafts, which recognizes one of them by its field.
 */
import type { ContentId, ContentRef, Sha256 } from '@quillstead/agent-protocol/common'
import { type WordOf, wordOf } from '@quillstead/agent-protocol/enum-words'
import * as device from '@quillstead/agent-protocol/local_runtime'
import { invalid } from '@quillstead/agent-runtime-product-client/scalars'
import { isSkillKey, skillCounter } from '@quillstead/skill-package/skill-contract'
import { bytesToHex } from '@quillstead/types/digests'
import { isJsonObject, type Untested } from '@quillstead/types/json-object'
import { isCanonicalUuid } from '@quillstead/types/uuid'

/** A skill that the agent has written or changed, before the user takes it over. */
export interface SkillPreviewRecord {
  readonly previewId: string
  /** The key that the skill has, or gets. */
  readonly identityKey: string
  /** The skill that is changed, and the version from which the agent began. New skills have neither. */
  readonly targetSkillId?: string
  readonly baselineSkillVersionId?: string
  readonly revision: string
  readonly sourceArchiveRef: SkillPreviewContentRef
  readonly sourcePayloadSha256: string
  readonly validationReportRef: SkillPreviewContentRef
  readonly validationPassed: boolean
  readonly status: SkillPreviewStatus
  readonly createdAtUnixMs: number
  readonly updatedAtUnixMs: number
}

export interface SkillPreviewContentRef {
  readonly contentId: string
  readonly mediaType: string
  readonly byteLength: number
  readonly sha256: string
}

export type SkillPreviewStatus = WordOf<typeof device.SkillPreviewStatus>

const MIB = 1024 * 1024
const MAX_ARCHIVE_BYTES = 32 * MIB
const MAX_REPORT_BYTES = MIB
const REPORT_TYPES = ['application/json', 'application/vnd.quillstead.skill-validation-v3+json']

/**
 * The expected id is the one that was asked for, so an answer about another draft is refused
 * before its other fields are looked at.
 */
export function validateSkillPreview(value: unknown, expectedId: string): SkillPreviewRecord {
  const preview = requireMembers<device.SkillPreview>(value, 'object')
  const previewId = previewIdOf(preview.previewId)
  if (previewId !== expectedId) refuse('identity')

  // Null and undefined both count as absent. Any other value has to be a canonical UUID.
  const [targetSkillId, baselineSkillVersionId] = [preview.targetSkillId, preview.baselineSkillVersionId].map((id) =>
    id == null ? undefined : isCanonicalUuid(id) ? id : refuse('lineage id'),
  )
  // Both ids or neither: a target without the version it began from, or the reverse, is refused.
  if ((targetSkillId === undefined) !== (baselineSkillVersionId === undefined)) refuse('lineage')

  const status = wordOf(device.SkillPreviewStatus, preview.status) ?? refuse('status')
  const validationPassed = flagOf(preview.validationPassed)
  // A ready draft must have passed its validation, and one in another state must not have.
  // Archived drafts are exempt, since they may have been archived with either result.
  if (status !== 'archived' && (status === 'ready') !== validationPassed) refuse('validation state')

  const sourceArchiveRef = contentRefOf(preview.sourceArchiveRef, MAX_ARCHIVE_BYTES)
  const validationReportRef = contentRefOf(preview.validationReportRef, MAX_REPORT_BYTES)
  const areTypesRight =
    sourceArchiveRef.mediaType === 'application/zip' && REPORT_TYPES.includes(validationReportRef.mediaType)
  if (!areTypesRight) refuse('content media type')

  const createdAtUnixMs = timeOf(preview.createdAtUnixMs)
  const updatedAtUnixMs = timeOf(preview.updatedAtUnixMs)
  if (updatedAtUnixMs < createdAtUnixMs) refuse('timestamp ordering')

  const { identityKey, sourcePayloadSha256 } = preview
  // Absent or blank keys fail under another field name than keys of the wrong form.
  if (typeof identityKey !== 'string' || identityKey.trim() === '') return invalid('Skill identity key')
  if (!isSkillKey(identityKey)) invalid('Skill versionedKey')
  const revision = skillCounter(preview.revision)
  // This digest comes as text already, in lower case, unlike those of the content references,
  // which come as bytes.
  if (typeof sourcePayloadSha256 !== 'string' || !SHA256.test(sourcePayloadSha256)) return refuse('digest')
  // Records are compared by their JSON, so the fields have to keep this order, and none may be a
  // bigint, which JSON can't hold.
  return Object.freeze({
    previewId,
    identityKey,
    ...(targetSkillId !== undefined && { targetSkillId }),
    ...(baselineSkillVersionId !== undefined && { baselineSkillVersionId }),
    revision,
    sourceArchiveRef,
    sourcePayloadSha256,
    validationReportRef,
    validationPassed,
    status,
    createdAtUnixMs,
    updatedAtUnixMs,
  })
}

export function previewIdOf(value: unknown): string {
  return isCanonicalUuid(value) ? value : refuse('id')
}

function requireMembers<Message>(value: unknown, word: string): Untested<Message> {
  return isJsonObject(value) ? value : refuse(word)
}

export function flagOf(value: unknown): boolean {
  return typeof value === 'boolean' ? value : refuse('boolean')
}

export function refuse(word: string): never {
  return invalid(fieldOf(word))
}

/** As the failure names it in its details. */
export function fieldOf(word: string): string {
  return `Skill Package Preview ${word}`
}

const SHA256 = /^[0-9a-f]{64}$/

/**
 * Checks the size against the caller's bound, then unwraps the id and the digest, each of which
 * lies in a message of its own under `value`.
 */
function contentRefOf(value: unknown, maxBytes: number): SkillPreviewContentRef {
  const { contentId, mediaType, byteLength, sha256 } = requireMembers<ContentRef>(value, 'object')
  const size = Number(skillCounter(byteLength))
  // The bound itself is still allowed: an archive may have 33554432 bytes, but not one more.
  if (size > maxBytes || typeof mediaType !== 'string') return refuse('content bound')
  const id = requireMembers<ContentId>(contentId, 'content id').value
  const digest = requireMembers<Sha256>(sha256, 'content digest').value
  if (!isCanonicalUuid(id)) return refuse('content id')
  // 32 raw bytes become 64 hexadecimal digits in the record.
  if (!(digest instanceof Uint8Array) || digest.length !== 32) return refuse('content digest')
  return Object.freeze({ contentId: id, mediaType, byteLength: size, sha256: bytesToHex(digest) })
}

function timeOf(value: unknown): number {
  // Zero is taken here in its three spellings, without going through `skillCounter`.
  const isStart = value === 0 || value === 0n || value === '0'
  const time = isStart ? 0 : Number(skillCounter(value))
  // Dates end before safe integers do: 8640000000000000 is the last millisecond a Date can hold,
  // so 8640000000000001 is refused although it is a safe integer.
  return Number.isSafeInteger(time) && !Number.isNaN(new Date(time).getTime()) ? time : refuse('timestamp')
}
