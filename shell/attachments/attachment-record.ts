/** What is known of an attachment beside its content. */
import type { LocalAttachment, LocalAttachmentSummary, LocalAttachmentType } from '@quillstead/types/workspace-files'
import { normalizeObject, text } from '../environment/shared-helpers.ts'

/** They come with each store of a content; the latest ones stay. */
export interface AttachmentLabels {
  fileName?: string | undefined
  mimeType?: string | undefined
}

/** Lies beside the content as "meta.json". Earlier releases wrote it too, so any text may be empty. */
export interface AttachmentMetadata {
  fileName: string
  mimeType: string
  sha256: string
  /** When this content was stored first. */
  createdAt: string
  /** When it was stored last. */
  updatedAt: string
}

export function parseMetadata(json: string): AttachmentMetadata {
  const { fileName, mimeType, sha256, createdAt, updatedAt } = normalizeObject(JSON.parse(json))
  return {
    fileName: text(fileName),
    mimeType: text(mimeType),
    sha256: text(sha256),
    createdAt: text(createdAt),
    updatedAt: text(updatedAt),
  }
}

export function toAttachment(
  { id, size, localPath }: { id: string; size: number; localPath: string },
  metadata: AttachmentMetadata,
): LocalAttachment {
  return {
    id,
    fileName: sanitizeFileName(metadata.fileName),
    mimeType: normalizeMimeType(metadata.mimeType),
    size,
    sha256: assertAttachmentId(metadata.sha256 || id),
    localUri: `quillstead-attachment://${id}`,
    localPath,
    createdAt: metadata.createdAt,
    updatedAt: metadata.updatedAt || metadata.createdAt,
  }
}

export function classifyLocalAttachment({ fileName = '', mimeType = '' }: AttachmentLabels): LocalAttachmentType {
  if (/^computer[-_]use[-_]/i.test(fileName)) return 'computer_use_frame'
  return mimeType.startsWith('image/') ? 'image' : 'other'
}

export function summarizeAttachments(attachments: readonly LocalAttachment[]): LocalAttachmentSummary {
  const summary: LocalAttachmentSummary = {
    totalCount: 0,
    totalBytes: 0,
    imageCount: 0,
    imageBytes: 0,
    computerUseFrameCount: 0,
    computerUseFrameBytes: 0,
    otherCount: 0,
    otherBytes: 0,
  }
  for (const { type = 'other', size } of attachments) {
    for (const counter of ['total', COUNTERS[type]] as const) {
      summary[`${counter}Count`] += 1
      summary[`${counter}Bytes`] += size
    }
  }
  return summary
}

/** Only a label, under which the agent looks for the file: it stays as it is, but for what nobody can see. */
export function sanitizeFileName(name = ''): string {
  const lastSegment = name.replaceAll('\0', '').trim().split(/[/\\]/).findLast(Boolean) ?? ''
  // Some systems write an accent as a character of its own.
  const label = lastSegment.normalize('NFC').replaceAll(INVISIBLE, '')
  return label.trim() || 'attachment'
}

export function normalizeMimeType(mimeType = ''): string {
  return mimeType.trim().toLowerCase() || 'application/octet-stream'
}

/** Whatever passes is safe as the name of a folder. */
export function assertAttachmentId(value: string): string {
  const id = value.trim().toLowerCase()
  if (!isAttachmentId(id)) throw new Error('Invalid attachment id')
  return id
}

export function isAttachmentId(value: string): boolean {
  return /^[\da-f]{64}$/.test(value)
}

/** Control characters, and those that would have a name read in another order. Joiners belong to words. */
const INVISIBLE = /[\p{Cc}\p{Zl}\p{Zp}\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/gu

const COUNTERS = {
  computer_use_frame: 'computerUseFrame',
  image: 'image',
  other: 'other',
} as const
