/** Finishes changes that an end of the application has interrupted, or takes them back. */
import type { ModelConnectionRecord, ValidationOutcome } from '@quillstead/types/model-connections'
import { text } from '../environment/shared-helpers.ts'
import { canonicalJson } from './canonical-json.ts'
import { normalizeDraft } from './connection-drafts.ts'
import { deterministicCredentialRef } from './credential-refs.ts'
import { ModelConnectionError } from './model-connection-error.ts'
import type {
  ModelConnectionOperation,
  ModelConnectionOperationStore,
  OperationStep,
} from './model-connection-operation-store.ts'
import type { UnsavedConnection } from './model-connection-store.ts'
import { presetFor } from './preset-catalog.ts'
import { persistValidationOutcome, validateRecord } from './provider-validation.ts'
import { errorCodeOf } from './recoverable-steps.ts'
import { runningOperation, runOperation } from './running-operations.ts'
import {
  commitDraft,
  type CommittedConnection,
  discardStagedKey,
  restoreReplaced,
  revokeReplacedKey,
  type SagaDependencies,
} from './saga-steps.ts'

export interface RecoveryOutcome {
  /** Ids of operations that are complete now, and of those that aren't. */
  recovered: string[]
  failed: string[]
  reason?: 'operation_store_unavailable'
}

/** Takes up all that was interrupted, the oldest first, but nothing that still runs. */
export async function recoverPendingOperations(
  dependencies: SagaDependencies,
  localOwnerId: string,
): Promise<RecoveryOutcome> {
  const { operationStore } = dependencies
  const outcome: RecoveryOutcome = { recovered: [], failed: [] }
  if (!operationStore) return { ...outcome, reason: 'operation_store_unavailable' }
  for (const { operationId } of await operationStore.listRecoverable({ localOwnerId })) {
    // Another may have finished it since.
    const operation = await operationStore.get({ localOwnerId, operationId })
    if (!operation || operation.completedAt || runningOperation(operationId)) continue
    const recovery = recoverOperation(dependencies, operation)
    // Whoever repeats the request meanwhile waits for this.
    runOperation(operationId, () => recovery.then(recoveredResult)).catch(() => {})
    const { state } = await recovery
    outcome[state === 'completed' ? 'recovered' : 'failed'].push(operationId)
  }
  return outcome
}

/** Answers the operation as it is afterwards; its failures are recorded in it. */
export function recoverOperation(
  dependencies: SagaDependencies,
  operation: ModelConnectionOperation,
): Promise<ModelConnectionOperation> {
  const isDisconnect = operation.operationType === 'connection_disconnect'
  return isDisconnect
    ? recoverDisconnectOperation(dependencies, operation)
    : recoverUpsertOperation(dependencies, operation)
}

/** What whoever repeats the request gets to hear. */
export function recoveredResult({ operationType, state, result, lastErrorCode }: ModelConnectionOperation): unknown {
  if (state === 'completed' && result) return result
  if (operationType === 'connection_disconnect') {
    const message = 'model connection disconnect recovery remains pending'
    throw new ModelConnectionError(lastErrorCode ?? 'MODEL_CONNECTION_OPERATION_RETRYABLE', message)
  }
  const message = 'previous model connection operation was safely compensated'
  throw new ModelConnectionError(lastErrorCode ?? 'MODEL_CONNECTION_OPERATION_RECOVERED', message)
}

async function recoverUpsertOperation(
  dependencies: SagaDependencies,
  operation: ModelConnectionOperation,
): Promise<ModelConnectionOperation> {
  const { credentialStore, connectionStore, attempt } = dependencies
  const { localOwnerId, operationId, connectionId } = operation
  const record = recorderOf(dependencies, operation)
  const { draft, previous, timeoutSeconds, stagedRef, hasNewKey } = interruptedSave(operation)
  let written: CommittedConnection | undefined
  let writtenRevision = (operation.result?.connection as ModelConnectionRecord | undefined)?.revision
  // From then on the old key may be gone, so there is no way back.
  let isPromoted = operation.state === 'credential_promoted'

  try {
    if (hasNewKey && !stagedRef) {
      const message = 'credential staging did not complete before restart'
      throw new ModelConnectionError('MODEL_CREDENTIAL_STAGE_INCOMPLETE', message)
    }
    const stored = stagedRef ? await credentialStore.status({ localOwnerId, credentialRef: stagedRef }) : null
    const live = await connectionStore.get({ localOwnerId, connectionId })
    if (live && (stagedRef ? live.credential_ref === stagedRef : saysTheSame(live, draft))) {
      written = { replaced: previous, committed: live }
      isPromoted ||= stored?.status === 'active'
    }

    let credential = stored
    let validation: ValidationOutcome
    if (isPromoted) {
      // The user may have entered yet another key since.
      written ??= { replaced: previous, committed: operation.result?.connection as ModelConnectionRecord }
      validation = storedOutcome(written.committed)
    } else {
      if (stored && stored.status !== 'staged' && stored.status !== 'active') {
        throw new ModelConnectionError('MODEL_CREDENTIAL_RECOVERY_FAILED', 'staged credential cannot be recovered')
      }
      if (!written) {
        const expectedRevision = operation.expectedConnectionRevision ?? previous?.revision ?? 0
        written = await commitDraft(dependencies, { localOwnerId, draft, expectedRevision, hasNewKey })
        writtenRevision = written.committed.revision
      }
      const { committed } = written
      if (stored) {
        // Grants ended with the process that had made them.
        const { credentialRef, generation } = stored
        await dependencies.authorizeCredentialRef?.({ localOwnerId, credentialRef, connectionId, generation })
      }
      await record('validation_started', { result: { connection: committed } })
      const preset = presetFor(await dependencies.loadPresetCatalog(), committed)
      const outcome = await validateRecord(dependencies, { localOwnerId, record: committed, preset, timeoutSeconds })
      await attempt('persist recovered validation outcome', () =>
        persistValidationOutcome(dependencies, { localOwnerId, probed: committed, outcome }),
      )
      validation = outcome
      if (stored?.status === 'staged') {
        const { credentialRef, generation } = stored
        credential = await credentialStore.activate({ localOwnerId, credentialRef, generation })
      }
      isPromoted = hasNewKey
    }

    if (hasNewKey) {
      await record('credential_promoted')
      await revokeReplacedKey(dependencies, { localOwnerId, ...written })
    }
    const connection = (await connectionStore.get({ localOwnerId, connectionId })) ?? written.committed
    return await record('completed', { result: { connection, validation, credential, recovered: true } })
  } catch (error) {
    const lastErrorCode = errorCodeOf(error)
    if (isPromoted) return record('credential_promoted', { lastErrorCode })

    await attempt('recovery transition to compensating', () => record('compensating', { lastErrorCode }))
    const replaced = written ? written.replaced : previous
    const isTakenBack = await attempt('restore previous connection after recovery failure', () =>
      restoreReplaced(dependencies, { localOwnerId, connectionId, replaced, stagedRef, writtenRevision }),
    )
    // The next start tries again.
    if (!isTakenBack) return record('compensating', { lastErrorCode })
    if (hasNewKey) {
      // The vault may have the key although the application ended before it heard so.
      const credentialRef = stagedRef ?? deterministicCredentialRef(localOwnerId, operationId)
      await discardStagedKey(dependencies, { localOwnerId, credentialRef }, 'incomplete')
    }
    return record('failed_terminal', { lastErrorCode })
  }
}

interface InterruptedSave {
  draft: UnsavedConnection
  previous: ModelConnectionRecord | null
  timeoutSeconds: unknown
  hasNewKey: boolean
  /** Absent when the application ended before the vault had answered. */
  stagedRef: string | undefined
}

function interruptedSave({ request, compensation, credentialRef }: ModelConnectionOperation): InterruptedSave {
  const previous = (compensation?.previousConnection ?? null) as ModelConnectionRecord | null
  const connection = request.connection as UnsavedConnection
  const hasNewKey = request.credentialChanged === true
  const stagedRef = (hasNewKey && credentialRef) || undefined
  const keptRef = connection.credential_ref ?? previous?.credential_ref
  const credential_ref = hasNewKey ? stagedRef : keptRef
  return {
    draft: { ...connection, ...(credential_ref && { credential_ref }) },
    previous,
    timeoutSeconds: request.timeoutSeconds,
    hasNewKey,
    stagedRef,
  }
}

function saysTheSame(live: ModelConnectionRecord, draft: UnsavedConnection): boolean {
  return canonicalJson(normalizeDraft(live)) === canonicalJson(normalizeDraft(draft))
}

async function recoverDisconnectOperation(
  dependencies: SagaDependencies,
  operation: ModelConnectionOperation,
): Promise<ModelConnectionOperation> {
  const { credentialStore, connectionStore, attempt, deauthorizeCredentialRef } = dependencies
  const { localOwnerId, connectionId } = operation
  const record = recorderOf(dependencies, operation)
  const credentialRef = operation.credentialRef || text(operation.request.credentialRef)
  try {
    if (credentialRef) {
      const { status } = await credentialStore.status({ localOwnerId, credentialRef })
      if (status !== 'revoked') await credentialStore.revoke({ localOwnerId, credentialRef })
      await attempt('remove disconnected credential broker grant', async () =>
        deauthorizeCredentialRef?.({ localOwnerId, credentialRef }),
      )
    }
    const live = await connectionStore.get({ localOwnerId, connectionId })
    if (live && credentialRef && live.credential_ref === credentialRef) {
      await connectionStore.remove({ localOwnerId, connectionId, expectedRevision: live.revision })
    }
    // Whoever saved it since wants to keep it.
    if (live?.enabled && !credentialRef && live.revision === operation.expectedConnectionRevision) {
      const connection = { ...live, enabled: false }
      await connectionStore.upsert({ localOwnerId, connection, expectedRevision: live.revision })
    }
    return await record('completed', { result: { disconnected: true, recovered: true } })
  } catch (error) {
    return record('failed_retryable', { lastErrorCode: errorCodeOf(error) })
  }
}

function storedOutcome({ validation, discovered_models }: ModelConnectionRecord): ValidationOutcome {
  return {
    status: validation?.status === 'ready' ? 'ready' : 'limited',
    reachable: validation?.reachable === true,
    limited: validation?.limited !== false,
    models: discovered_models ?? [],
    validated_at: validation?.validated_at ?? new Date().toISOString(),
  }
}

function recorderOf({ operationStore }: SagaDependencies, operation: ModelConnectionOperation) {
  const { localOwnerId, operationId } = operation
  return (state: OperationStep['state'], fields: Partial<OperationStep> = {}) =>
    (operationStore as ModelConnectionOperationStore).transition({ ...fields, localOwnerId, operationId, state })
}
