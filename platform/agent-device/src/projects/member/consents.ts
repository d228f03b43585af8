/*
 * Keeps the user's consents to copies of shared projects in the store, and carries each from
 * review to revocation. `prepareExecutorConsent` asks the home for its binding and puts a review
 * in memory; `confirmExecutorConsent` takes it out by the digest the user has seen, writes the row
 * and has the replicas keep a copy. A revoked row stays and is listed with its time of revocation
 * noted. Changes of rows are followed by `onChange`, so that others can look at the copies again.
 */
import { randomUUID } from 'node:crypto'
import { create, toBinary } from '@bufbuild/protobuf'
import { type ExecutorPlacement, HostedExecutionPolicySchema } from '@quillstead/agent-protocol/hosted_execution'
import {
  HostedExecutorConsentReceiptSchema,
  LocalExecutorConsentReviewSchema,
  type LocalExecutorConsentStatusSchema,
} from '@quillstead/agent-protocol/local_executor_consent'
import { timestampFromMs } from '@quillstead/agent-protocol/timestamp'
import { capabilityUnavailable, DeviceFailure } from '../../failure.ts'
import type { ExecutorConsentRow } from '../../ledger/tables/shared-projects.ts'
import type { Store } from '../../storage/store.ts'
import { CONTROL_ORIGIN, createPendingReviews, type Reviewed, reviewOf, sha256 } from './canonical-review.ts'
import type { Fields, LocalCapability, LocalProject } from './local-project.ts'
import type { Replicas } from './replicas.ts'

/** The user's consents that this device keeps copies of shared projects. Nothing else is ever asked for. */
export interface Consents extends LocalCapability {
  /** The copy stays, but follows no more. */
  revoke(consentId: string): void
}

export interface ConsentsDependencies {
  store: Store
  deviceId: string
  replicas: Pick<Replicas, 'keep'>
  /** The encoded `WorkspaceHomeBinding`, asked of the home. */
  homeBindingOf(project: LocalProject): Promise<Uint8Array>
  /** Called when there is another one, or one less. */
  onChange(): void
  now?(): number
}

interface PendingConsent extends Reviewed {
  principalId: string
  consentId: string
  project: LocalProject
  placement: ExecutorPlacement
  validUntil: number
  /**
   * Fetched with the review, so that confirming needs no connection to the home.
   */
  homeBinding: Uint8Array
}

const HISTORY_PAGE = 16
const MAX_VALID_MS = 30 * 86_400_000

export function createConsents(dependencies: ConsentsDependencies): Consents {
  const { store, deviceId, replicas, homeBindingOf, onChange, now = Date.now } = dependencies
  const pending = createPendingReviews<PendingConsent>()

  function find(consentId: string, principalId: string): ExecutorConsentRow {
    const one = 'SELECT * FROM executor_consent WHERE id = ? AND principal = ?'
    // The principal is part of the question, so the consent of another user looks like one that
    // doesn't exist.
    const row = store.first<ExecutorConsentRow>(one, consentId, principalId)
    if (!row) throw new DeviceFailure('RUNTIME_NOT_FOUND', 'There is no such consent on this device')
    return row
  }

  function statusOf({ id, review, review_digest, confirmed_at, revoked_at }: ExecutorConsentRow) {
    const ids = { consentId: { value: id }, deviceId: { value: deviceId } }
    // It names just the consent and the device, so the same bytes serve as the receipt for
    // granting and for revoking.
    const receipt = toBinary(HostedExecutorConsentReceiptSchema, create(HostedExecutorConsentReceiptSchema, ids))
    const isRevoked = revoked_at !== null
    return {
      revision: isRevoked ? 2n : 1n,
      confirmedAt: timestampFromMs(confirmed_at),
      canonicalReview: review,
      reviewDigest: { value: review_digest },
      // Nobody but this device has to know.
      grantReceipt: receipt,
      revocationRequested: isRevoked,
      revocationReceipt: isRevoked ? receipt : new Uint8Array(),
    } satisfies Fields<typeof LocalExecutorConsentStatusSchema>
  }

  function revoke(consentId: string): void {
    // Only the first revocation sets the time. Repeating it changes no row and still calls
    // `onChange`.
    store.run('UPDATE executor_consent SET revoked_at = ? WHERE id = ? AND revoked_at IS NULL', now(), consentId)
    onChange()
  }

  async function prepare(project: LocalProject, placement: ExecutorPlacement, validForMs: number): Promise<Reviewed> {
    // Asked before anything else, as it may take a while or fail. The time of validity then starts
    // after the answer, and a failure leaves no review waiting.
    const homeBinding = await homeBindingOf(project)
    const reviewedAt = now()
    const validUntil = reviewedAt + validForMs
    const consentId = randomUUID()
    // The review holds these very bytes and their digest, so both must come from one encoding.
    const policy = policyOf(project)
    const review = reviewOf(LocalExecutorConsentReviewSchema, {
      schemaVersion: 1,
      consentId: { value: consentId },
      scope: project.scope,
      deviceId: { value: deviceId },
      ownerPrincipalId: { value: project.principalId },
      validUntil: timestampFromMs(validUntil),
      reviewedAt: timestampFromMs(reviewedAt),
      controlOriginDigest: CONTROL_ORIGIN,
      executionPolicyDigest: { value: sha256(policy) },
      executionPolicyRevision: 1n,
      placement,
      canonicalExecutionPolicy: policy,
    })
    const { principalId } = project
    // The encoded review and its digest are kept beside the plain values, and `confirm` stores
    // those bytes instead of encoding again. What is stored is thus what the user has read.
    pending.add(consentId, { ...review, principalId, consentId, project, placement, validUntil, homeBinding })
    return review
  }

  /** It takes the place of an earlier one, whose copy goes on under it. */
  function confirm(reviewed: PendingConsent): void {
    const { consentId, principalId, placement, validUntil, homeBinding, canonicalReview, reviewDigest } = reviewed
    const { projectId } = reviewed.project
    // One transaction, so that the earlier consent doesn't end without the new row and its copy.
    // `onChange` waits until it is through, and sees all of it.
    store.transaction(() => {
      const former = `UPDATE executor_consent SET revoked_at = ?
        WHERE principal = ? AND project = ? AND revoked_at IS NULL`
      store.run(former, now(), principalId, projectId)
      const insertion = 'INSERT INTO executor_consent VALUES (?, ?, ?, ?, ?, ?, ?, NULL)'
      const { value: digest } = reviewDigest
      // Values go in by position, so their order must match the columns of the table. The last
      // one, `NULL`, is the time of revocation.
      store.run(insertion, consentId, principalId, projectId, canonicalReview, digest, validUntil, now())
      replicas.keep({ consentId, projectId, principalId, placement, homeBinding })
    })
    onChange()
  }

  return {
    revoke,
    actions: {
      listExecutorConsents({ after }, { principalId }) {
        const page = 'SELECT * FROM executor_consent WHERE principal = ? AND id > ? ORDER BY id LIMIT ?'
        // One row more than a page tells whether others follow. With 17 rows, 16 are answered and
        // `nextAfter` is the id of the 16th, from which the next page goes on. With exactly 16
        // there is no `nextAfter`.
        const rows = store.all<ExecutorConsentRow>(page, principalId, after?.value ?? '', HISTORY_PAGE + 1)
        const entries = rows.slice(0, HISTORY_PAGE).map(statusOf)
        const nextAfter = rows.length > HISTORY_PAGE ? { value: rows[HISTORY_PAGE - 1]!.id } : undefined
        return { consentResult: { case: 'executorConsentHistory', value: { entries, nextAfter } } }
      },

      async prepareExecutorConsent(request, page) {
        const { projectHandle, placement, allowReplicaMaterialization, validForMs } = request
        // Fails when the page doesn't have the project open, so a consent can be prepared only
        // from an open project.
        const project = page.project(projectHandle)
        if (!allowReplicaMaterialization) throw capabilityUnavailable('Taking part without a copy of the files')
        const isHome = project.scope.home?.deviceId?.value === deviceId
        // Placement 1 is taken on any device, 2 only where the scope names this device as the
        // home. Other values are refused.
        if (placement !== 1 && !(placement === 2 && isHome)) {
          throw new DeviceFailure('INVALID_REQUEST', 'This device is not the home of the project')
        }
        // Both ends are allowed: 1 ms and 2,592,000,000 ms, which is 30 days.
        if (validForMs < 1 || validForMs > MAX_VALID_MS) {
          throw new DeviceFailure('INVALID_REQUEST', 'A consent lasts up to 30 days')
        }
        const value = await prepare(project, placement, validForMs)
        return { consentResult: { case: 'executorConsentReview', value } }
      },

      confirmExecutorConsent({ consentId, reviewDigest }, { principalId }) {
        const id = consentId?.value ?? ''
        // Whoever asks again after a lost answer has confirmed once.
        const isKnown = store.first('SELECT 1 FROM executor_consent WHERE id = ?', id)
        // `take` uses the review up, so asking it again would fail. The `find` below still looks
        // for the principal, so knowing the id of another user's consent shows nothing of it.
        if (!isKnown) confirm(pending.take(id, principalId, reviewDigest))
        return { consentResult: { case: 'executorConsentStatus', value: statusOf(find(id, principalId)) } }
      },

      revokeExecutorConsent({ value: consentId }, { principalId }) {
        // Makes sure that the consent is this user's, since `revoke` itself goes by the id alone.
        // The row is read again afterwards to answer with the new state.
        find(consentId, principalId)
        revoke(consentId)
        return { consentResult: { case: 'executorConsentStatus', value: statusOf(find(consentId, principalId)) } }
      },
    },
  }
}

/** The agent works on the home alone, on one thing at a time. */
function policyOf({ scope }: LocalProject): Uint8Array {
  const policy = create(HostedExecutionPolicySchema, {
    scope,
    policyRef: 'copy-of-files',
    environmentSpecDigest: { value: sha256('') },
    maxActiveAttempts: 1,
    allowHomeDevice: true,
    allowReplicaMaterialization: true,
  })
  return toBinary(HostedExecutionPolicySchema, policy)
}
