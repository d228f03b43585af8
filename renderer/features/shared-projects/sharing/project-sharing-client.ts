/*
 * Sends each step of a sharing as a request and turns the reply into a checked status. All steps
 * pass through one private method, which refuses replies for another workspace or operation,
 * unknown phases and incomplete digests. The usual order is prepare, review, confirm; the status
 * that review returns is what confirm takes. The client itself remembers nothing between calls
 * except how to send.
 */
import { type WordOf, wordOf } from '@quillstead/agent-protocol/enum-words'
import {
  type HostedSharingDisclosure,
  HostedSharingPhase,
  type HostedSharingStatus,
  type LocalHostedSharingReply,
} from '@quillstead/agent-protocol/local_hosted_sharing'
import type { WorkspaceTree } from '@quillstead/agent-protocol/hosted_workspace'
import { requireIdentifier } from '../hosted/require-identifier.ts'
import { type SharingAction, sharingRequest, type SharingTransport } from './sharing-requests.ts'
import { SharingError } from './sharing-error-message.ts'

export type SharingPhase = WordOf<typeof HostedSharingPhase>

export interface SharingStatus {
  workspaceId: string
  operationId?: string
  projectId?: string
  phase: SharingPhase
  /**
   * Either missing or exactly 32 bytes long in a status from this client.
   */
  reviewDigest?: Uint8Array
  /** Only in answers that bring it along. */
  review?: SharingReview
  /** What has to end before the next step. */
  pending: { runs: number; attempts: number; tools: number; models: number }
}

/** All that members will see. */
export interface SharingReview {
  conversations: { id: string; title: string }[]
  /**
   * The number of content items in the disclosure, not their size.
   */
  contentCount: number
  excludedPaths: string[]
  files: ReviewedFile[]
}

export interface ReviewedFile {
  path: string
  kind: 'file' | 'directory' | 'link'
  /** Of files. */
  bytes?: bigint
}

export interface SharingSelection {
  conversations: readonly string[]
  excludedPaths: readonly string[]
  /** Of what is left out by default. */
  includedDefaultPaths?: readonly string[]
}

/** Shares a workspace of this device, step by step. The device knows how far it has got. */
export class ProjectSharingClient {
  readonly #send: SharingTransport

  constructor(send: SharingTransport) {
    this.#send = send
  }

  /**
   * Without an operation id, whichever operation the device reports is accepted, so a caller can
   * learn of one it doesn't know.
   */
  status(workspaceId: string, operationId?: string): Promise<SharingStatus> {
    return this.#ask(workspaceId, operationId, { case: 'status', value: {} })
  }

  prepare(workspaceId: string, operationId: string | undefined, name: string): Promise<SharingStatus> {
    return this.#ask(workspaceId, operationId, { case: 'prepare', value: { name } })
  }

  /**
   * Being async turns an error from checking the ids into a rejected promise, as callers expect
   * from the other steps.
   */
  async review(workspaceId: string, operationId: string, selection: SharingSelection): Promise<SharingStatus> {
    const { conversations, excludedPaths, includedDefaultPaths = [] } = selection
    const value = {
      conversationIds: conversations.map((id) => ({ value: requireIdentifier(id) })),
      excludedPaths: [...excludedPaths],
      includedDefaultPaths: [...includedDefaultPaths],
    }
    return this.#ask(workspaceId, operationId, { case: 'review', value })
  }

  getReview(workspaceId: string, operationId: string): Promise<SharingStatus> {
    return this.#ask(workspaceId, operationId, { case: 'getReview', value: {} })
  }

  /** Shares exactly what the owner has read. */
  async confirm({ workspaceId, operationId, phase, review, reviewDigest }: SharingStatus): Promise<SharingStatus> {
    // All must hold: an operation, the list itself, the phase "reviewed" and a full digest. A
    // status fetched without its list therefore can't be confirmed, even if its digest is right.
    const hasRead = operationId !== undefined && review && phase === 'reviewed' && reviewDigest?.length === 32
    if (!hasRead) throw new SharingError('sharingReadFirst')
    // The digest says which list was read. It is copied, so the request doesn't share bytes with
    // the caller's status.
    const value = { reviewDigest: { value: reviewDigest.slice() } }
    return this.#ask(workspaceId, operationId, { case: 'confirm', value })
  }

  recover(workspaceId: string, operationId: string): Promise<SharingStatus> {
    return this.#ask(workspaceId, operationId, { case: 'recover', value: {} })
  }

  cancel(workspaceId: string, operationId: string): Promise<SharingStatus> {
    return this.#ask(workspaceId, operationId, { case: 'cancel', value: {} })
  }

  stop(workspaceId: string, operationId: string): Promise<SharingStatus> {
    return this.#ask(workspaceId, operationId, { case: 'stop', value: {} })
  }

  async #ask(workspaceId: string, operationId: string | undefined, action: SharingAction): Promise<SharingStatus> {
    const reply = await this.#send(sharingRequest(workspaceId, operationId, action))
    const { status } = reply
    // Only an operation that was asked for is compared. Asked for A, a reply for B or for none is
    // refused.
    const isSame = operationId === undefined || status?.operationId?.value === operationId
    if (status?.workspaceId?.value !== workspaceId || !isSame) throw new SharingError('sharingStatusMismatch')
    const phase = wordOf(HostedSharingPhase, status.phase)
    // A number without a word, such as 9, is refused rather than passed on.
    if (!phase) throw new SharingError('sharingPhaseUnknown')
    const reviewDigest = status.reviewDigest?.value.slice()
    // A missing digest is fine, as not every phase has one, but one of 31 bytes is refused.
    if (reviewDigest && reviewDigest.length !== 32) throw new SharingError('sharingDigestInvalid')
    return {
      workspaceId,
      operationId: status.operationId?.value,
      projectId: status.scope?.projectId?.value,
      phase,
      reviewDigest,
      review: readReview(reply, status),
      pending: {
        runs: status.pendingRuns,
        attempts: status.pendingAttempts,
        tools: status.pendingTools,
        models: status.pendingModels,
      },
    }
  }
}

/**
 * With neither part there is no review, which is normal for most steps. One part alone is an
 * error, since the owner would see half of what is shared.
 */
function readReview(reply: LocalHostedSharingReply, status: HostedSharingStatus): SharingReview | undefined {
  const { disclosure, fileTree } = reply
  if (!disclosure && !fileTree) return undefined
  // The digest is required too, because a list without it could be read but never confirmed.
  if (!disclosure || !fileTree || !status.reviewDigest || !belongsTo(disclosure, status)) {
    throw new SharingError('sharingReviewMismatch')
  }
  return {
    conversations: disclosure.conversations.map(({ conversationId, title }) => ({
      id: requireIdentifier(conversationId?.value),
      title,
    })),
    contentCount: disclosure.content.length,
    excludedPaths: [...disclosure.excludedPaths],
    files: filesOf(fileTree),
  }
}

/**
 * Operation, project and workspace must all agree with the status. A project id that is missing on
 * both sides counts as the same.
 */
function belongsTo({ operationId, scope }: HostedSharingDisclosure, status: HostedSharingStatus): boolean {
  const isSameProject = scope?.projectId?.value === status.scope?.projectId?.value
  const isSameWorkspace = scope?.workspaceId?.value === status.workspaceId?.value
  return operationId?.value === status.operationId?.value && isSameProject && isSameWorkspace
}

/** A tree's entries as they are shown. */
export function filesOf({ entries }: Pick<WorkspaceTree, 'entries'>): ReviewedFile[] {
  return entries.map(({ relativePath: path, node }) => {
    // One entry without a path or kind fails the whole list, so no list with gaps is shown.
    if (!path || !node.case) throw new SharingError('sharingFilesIncomplete')
    // Only files carry a size, as a bigint such as 4n; directories and links have no bytes field.
    return node.case === 'file' ? { path, kind: node.case, bytes: node.value.byteLength } : { path, kind: node.case }
  })
}
