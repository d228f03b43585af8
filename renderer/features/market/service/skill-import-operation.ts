/*
 * Turns the service's protobuf answer about a skill import into a frozen record, or refuses it
 * through `invalid` with the name of the offending field. Bytes pass a size check and the decoder,
 * the request fields are converted, the outcome is read against the accepted time, and last the
 * record is compared with what the caller expects. Enums become words, 64-bit versions decimal
 * text and times plain numbers.
 */
import { decodeReply } from '@quillstead/agent-protocol/codec'
import { enumWords, ifSet } from '@quillstead/agent-runtime-product-client/product-record'
import { digest, invalid, required, uuid } from '@quillstead/agent-runtime-product-client/scalars'
import { ClientSurface } from '@quillstead/agent-protocol/snapshot'
import { isCanonicalUuid } from '@quillstead/types/uuid'
import type { ExtensionMarketProduct, ExtensionMarketSurface } from './extension-records.ts'
import {
  SkillImportDisposition,
  type SkillImportOperation as OperationMessage,
  SkillImportOperationReplySchema,
  SkillImportStatus,
} from './protocol.ts'

/** How the cloud service brings a published skill into the skills of an account. Once it has ended it stays as it is. */
export type SkillImportOperation = SkillImportRequest &
  (
    | { readonly status: 'accepted' }
    /** The skill changed elsewhere meanwhile. */
    | { readonly status: 'conflict'; readonly completedAt: number }
    | { readonly status: 'completed'; readonly completedAt: number; readonly receipt: SkillImportReceipt }
  )

/**
 * Derived from the decoder below, so the words follow the protocol's enum without a second list to
 * maintain.
 */
export type SkillImportDispositionWord = ReturnType<typeof dispositionWord>

/**
 * The part that is the same whatever the status. Callers pass a `Partial` of it as `expected`.
 */
interface SkillImportRequest extends MarketSkillRef {
  readonly commandId: string
  readonly surface: ExtensionMarketSurface
  readonly disposition: SkillImportDispositionWord
  /** For a skill that came with the installation of an extension. */
  readonly accountInstallation?: { readonly product: ExtensionMarketProduct; readonly revision: string }
  readonly requestDigest: string
  readonly acceptedAt: number
  readonly marketPublisherId: string
}

export interface SkillImportReceipt {
  readonly skillId: string
  readonly skillVersionId: string
  /**
   * Decimal text, because the value may go up to 2^63 - 1, beyond what a number holds exactly.
   */
  readonly pointerVersion: string
  /** Unless the account had this version already. */
  readonly createdVersion: boolean
}

/** One version of a published skill. */
export interface MarketSkillRef {
  readonly marketSkillId: string
  readonly marketVersionId: string
}

export const MAX_REPLY_BYTES = 65_536

/** `expected` has what the request said, which the reply must repeat. */
export function decodeSkillImportReply(bytes: Uint8Array, expected: Partial<SkillImportRequest>): SkillImportOperation {
  // Comes before decoding, so an oversized answer costs no parsing. Exactly 65,536 bytes still
  // pass.
  if (bytes.length > MAX_REPLY_BYTES) invalid('skill import response size')
  const { operation } = decodeReply(SkillImportOperationReplySchema, bytes)
  return decodeSkillImportOperation(required(operation, 'skill import operation'), expected)
}

export function decodeSkillImportOperation(
  message: OperationMessage,
  expected: Partial<SkillImportRequest>,
): SkillImportOperation {
  const { accountInstallation: installation, acceptedAtUnixMs } = message
  const request = {
    commandId: uuid(message.commandId, 'skill import command id'),
    surface: SURFACES.get(message.surface) ?? invalid('skill import surface'),
    disposition: dispositionWord(message.disposition),
    ...(installation && {
      accountInstallation: {
        product: isProduct(installation.product) ? installation.product : invalid('skill installation product'),
        revision: pointer(installation.revision),
      },
    }),
    requestDigest: digest(message.requestDigest?.value, 'skill import digest'),
    acceptedAt: time(acceptedAtUnixMs, 'skill import accepted time'),
  }
  // Needs the accepted time already converted, so that both times are compared as numbers.
  const outcome = decodeOutcome(message, request.acceptedAt)
  // An import from the market names a published version, so an answer that also carries an
  // uploaded archive or its digest contradicts itself.
  if (message.uploadedArchive || message.uploadedArchiveSha256) invalid('skill import origin')
  const operation = {
    ...request,
    ...outcome,
    marketSkillId: canonical(message.marketSkillId, 'market skill id'),
    marketVersionId: canonical(message.marketVersionId, 'market version id'),
    marketPublisherId: canonical(message.marketPublisherId, 'market publisher id'),
  }
  // Compares the decoded form, so `expected` must hold words such as 'desktop', not enum values.
  // Fields it leaves out go unchecked, and an empty object checks nothing.
  for (const [field, value] of Object.entries(expected)) {
    if (operation[field as keyof SkillImportRequest] !== value) invalid('skill import frozen request')
  }
  return Object.freeze(operation)
}

/**
 * Ties each status to the fields it may carry: accepted has neither completion time nor receipt,
 * conflict has a time but no receipt, completed needs both.
 */
function decodeOutcome({ status, completedAtUnixMs, receipt }: OperationMessage, acceptedAt: number) {
  if (status === SkillImportStatus.ACCEPTED) {
    if (receipt || completedAtUnixMs !== undefined) invalid('accepted skill import receipt')
    return { status: 'accepted' } as const
  }
  const completedAt = ifSet(completedAtUnixMs, (at) => time(at, 'skill import completed time'))
  if (completedAt === undefined) return invalid('skill import completed time')
  // Equal times pass: accepted at 1000, an import may complete at 1000 but not at 999.
  if (completedAt < acceptedAt) invalid('skill import time order')
  if (status === SkillImportStatus.CONFLICT) {
    if (receipt) invalid('conflicted skill import receipt')
    return { status: 'conflict', completedAt } as const
  }
  // A status that is none of the three ends here too, provided it came with a valid completion
  // time; without one it was refused above.
  if (status !== SkillImportStatus.COMPLETED || !receipt) return invalid('skill import status')
  return {
    status: 'completed',
    completedAt,
    receipt: {
      skillId: uuid(receipt.skillId, 'imported Runtime skill id'),
      skillVersionId: uuid(receipt.skillVersionId, 'imported Runtime skill version id'),
      pointerVersion: pointer(receipt.pointerVersion),
      createdVersion: receipt.createdVersion,
    },
  } as const
}

export function canonical(text: string, field: string): string {
  return isCanonicalUuid(text) ? text : invalid(field)
}

const dispositionWord = enumWords(SkillImportDisposition, 'skill import disposition')
/**
 * A surface missing from this map, such as STUDIO, is refused by the lookup's fallback.
 */
const SURFACES: ReadonlyMap<ClientSurface, ExtensionMarketSurface> = new Map([
  [ClientSurface.WEB, 'web'],
  [ClientSurface.DESKTOP, 'desktop'],
  [ClientSurface.MOBILE, 'mobile'],
])
const MAX_POINTER = 2n ** 63n - 1n

function isProduct(text: string): text is ExtensionMarketProduct {
  return text === 'kibu' || text === 'quillstead'
}

/**
 * Zero is refused, which is also what an unset 64-bit protobuf field without presence reads as.
 * Serves the installation revision too, under the same field name.
 */
function pointer(value: bigint): string {
  return value >= 1n && value <= MAX_POINTER ? value.toString() : invalid('skill import pointer version')
}

/**
 * 2^53 - 1 is the last value accepted; from 2^53 on, `Number` could round to a neighbouring
 * millisecond.
 */
function time(milliseconds: bigint, field: string): number {
  return milliseconds <= Number.MAX_SAFE_INTEGER ? Number(milliseconds) : invalid(field)
}
