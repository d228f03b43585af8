import { invalid } from '@quillstead/agent-runtime-product-client/scalars'
import { isSkillKey, skillCounter } from '@quillstead/skill-package/skill-contract'
import { bytesToHex } from '@quillstead/types/digests'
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

export type SkillPreviewStatus = (typeof STATUSES)[number]

/** In the order of their numbers in the protocol, from 1 on. */
const STATUSES = ['invalid', 'ready', 'archived'] as const
const MIB = 1024 * 1024
const MAX_ARCHIVE_BYTES = 32 * MIB
const MAX_REPORT_BYTES = MIB
const REPORT_TYPES = ['application/json', 'application/vnd.quillstead.skill-validation-v3+json']

export function validateSkillPreview(value: unknown, expectedId: string): SkillPreviewRecord {
  const preview = recordOf(value, 'object')
  const previewId = previewIdOf(preview.previewId)
  if (previewId !== expectedId) refuse('identity')

  const [targetSkillId, baselineSkillVersionId] = [preview.targetSkillId, preview.baselineSkillVersionId].map((id) =>
    id == null ? undefined : isCanonicalUuid(id) ? id : refuse('lineage id'),
  )
  if ((targetSkillId === undefined) !== (baselineSkillVersionId === undefined)) refuse('lineage')

  const status = (typeof preview.status === 'number' && STATUSES[preview.status - 1]) || refuse('status')
  const validationPassed = flagOf(preview.validationPassed)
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
  if (typeof identityKey !== 'string' || identityKey.trim() === '') return invalid('Skill identity key')
  if (!isSkillKey(identityKey)) invalid('Skill versionedKey')
  const revision = skillCounter(preview.revision)
  if (typeof sourcePayloadSha256 !== 'string' || !SHA256.test(sourcePayloadSha256)) return refuse('digest')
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

export function recordOf(value: unknown, word: string): Record<string, unknown> {
  const isRecord = typeof value === 'object' && value !== null && !Array.isArray(value)
  return isRecord ? (value as Record<string, unknown>) : refuse(word)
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

function contentRefOf(value: unknown, maxBytes: number): SkillPreviewContentRef {
  const { contentId, mediaType, byteLength, sha256 } = recordOf(value, 'object')
  const size = Number(skillCounter(byteLength))
  if (size > maxBytes || typeof mediaType !== 'string') return refuse('content bound')
  const id = recordOf(contentId, 'content id').value
  const digest = recordOf(sha256, 'content digest').value
  if (!isCanonicalUuid(id)) return refuse('content id')
  if (!(digest instanceof Uint8Array) || digest.length !== 32) return refuse('content digest')
  return Object.freeze({ contentId: id, mediaType, byteLength: size, sha256: bytesToHex(digest) })
}

function timeOf(value: unknown): number {
  const isStart = value === 0 || value === 0n || value === '0'
  const time = isStart ? 0 : Number(skillCounter(value))
  return Number.isSafeInteger(time) && !Number.isNaN(new Date(time).getTime()) ? time : refuse('timestamp')
}
