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
  discardStagedKey,
  endKeylessConnection,
  restoreReplaced,
  revokeReplacedKey,
  type SagaDependencies,
} from './saga-steps.ts'

export interface RecoveryOutcome {
  /** Ids of operations that are complete now, and of those that aren't. */
  recovered: string[]
  /**
   * Includes saves that were taken back for good, not only work that waits for another start.
   */
  failed: string[]
  /**
   * Given only when there is no operation store; both lists are then empty.
   */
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
  // Works through them one by one, so that a later operation finds the connection as the earlier
  // one has left it.
  for (const { operationId } of await operationStore.listRecoverable({ localOwnerId })) {
    // Another may have finished it since.
    const operation = await operationStore.get({ localOwnerId, operationId })
    // Nothing is awaited between this check and the entry in the map below, so no other caller in
    // this process can take up the same operation in between.
    if (!operation || operation.completedAt || runningOperation(operationId)) continue
    // Used twice: the loop waits for the operation itself, while the map gets a promise that
    // rejects unless the operation completed. The empty catch below only keeps that rejection from
    // going unhandled; whoever waits through the map still receives it.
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
  // A completed state alone isn't enough, as the caller needs the recorded result.
  if (state === 'completed' && result) return result
  if (operationType === 'connection_disconnect') {
    const message = 'model connection disconnect recovery remains pending'
    throw new ModelConnectionError(lastErrorCode ?? 'MODEL_CONNECTION_OPERATION_RETRYABLE', message)
  }
  const message = 'previous model connection operation was safely compensated'
  throw new ModelConnectionError(lastErrorCode ?? 'MODEL_CONNECTION_OPERATION_RECOVERED', message)
}

/**
 * Tries to go forward first, and turns back only if that fails before the new key is in use.
 */
async function recoverUpsertOperation(
  dependencies: SagaDependencies,
  operation: ModelConnectionOperation,
): Promise<ModelConnectionOperation> {
  const save = interruptedSave(dependencies, operation)
  try {
    // The await keeps a rejection inside this try; a bare return would carry it past the catch.
    return await finishSave(dependencies, save)
  } catch (error) {
    const lastErrorCode = errorCodeOf(error)
    // finishSave changes this same object, so the flag tells on which side of the activation it
    // failed. After it, the state stays credential_promoted and the next start only has to do the
    // rest.
    return save.isPromoted
      ? save.record('credential_promoted', { lastErrorCode })
      : takeBack(dependencies, save, lastErrorCode)
  }
}

/** How far a save has come, before the interruption and since. */
interface InterruptedSave extends Pick<ModelConnectionOperation, 'localOwnerId' | 'operationId' | 'connectionId'> {
  draft: UnsavedConnection
  expectedRevision: number
  timeoutSeconds: unknown
  hasNewKey: boolean
  /** Absent when the application ended before the vault had answered. */
  stagedRef: string | undefined
  replaced: ModelConnectionRecord | null
  /** As the save has written it. */
  committed: ModelConnectionRecord | undefined
  /** The new key is in use and the old one may be gone: there is no way back. */
  isPromoted: boolean
  record: Recorder
}

function interruptedSave(dependencies: SagaDependencies, operation: ModelConnectionOperation): InterruptedSave {
  const { localOwnerId, operationId, connectionId, request, result, state } = operation
  const replaced = (operation.compensation?.previousConnection ?? null) as ModelConnectionRecord | null
  const connection = request.connection as UnsavedConnection
  const hasNewKey = request.credentialChanged === true
  const stagedRef = (hasNewKey && operation.credentialRef) || undefined
  // A new key that was never staged leaves this undefined instead of falling back to the old key.
  // Without a new key it has to be the one already bound, or commitDraft refuses the write.
  const credential_ref = hasNewKey ? stagedRef : (connection.credential_ref ?? replaced?.credential_ref)
  // The expected revision comes from the operation, else from the replaced connection, else it is
  // 0: with none recorded and a replaced revision of 4, the write expects 4. It isn't taken from
  // the live connection, which others may have changed since.
  return {
    localOwnerId,
    operationId,
    connectionId,
    draft: { ...connection, ...(credential_ref && { credential_ref }) },
    expectedRevision: operation.expectedConnectionRevision ?? replaced?.revision ?? 0,
    timeoutSeconds: request.timeoutSeconds,
    hasNewKey,
    stagedRef,
    replaced,
    committed: result?.connection as ModelConnectionRecord | undefined,
    isPromoted: state === 'credential_promoted',
    record: recorderOf(dependencies, operation),
  }
}

async function finishSave(dependencies: SagaDependencies, save: InterruptedSave): Promise<ModelConnectionOperation> {
  const { credentialStore, connectionStore } = dependencies
  const { localOwnerId, connectionId, draft, stagedRef, record } = save
  // Only a reference can lead back to the key here. Without one the save can't go on, and the
  // throw has it taken back.
  if (save.hasNewKey && !stagedRef) {
    const message = 'credential staging did not complete before restart'
    throw new ModelConnectionError('MODEL_CREDENTIAL_STAGE_INCOMPLETE', message)
  }
  const stored = stagedRef ? await credentialStore.status({ localOwnerId, credentialRef: stagedRef }) : null
  const live = await connectionStore.get({ localOwnerId, connectionId })
  // A staged reference identifies this save's own write. Without a new key the reference is the
  // same before and after, so the contents have to be compared.
  const isCommitted = live !== null && (stagedRef ? live.credential_ref === stagedRef : saysTheSame(live, draft))
  // Activation comes after validation, so an active key on a committed connection means that the
  // application ended between activating and recording it. From here on the save only goes
  // forward.
  if (isCommitted && stored?.status === 'active') save.isPromoted = true

  let credential = stored
  let validation: ValidationOutcome
  if (save.isPromoted) {
    // Its provider has taken the key before. The user may even have entered another one since.
    validation = storedOutcome(live ?? draft)
  } else {
    // A revoked key, for example, can't be activated any more. Promoted saves skip this check,
    // because their key may rightly have been replaced since.
    if (stored && stored.status !== 'staged' && stored.status !== 'active') {
      throw new ModelConnectionError('MODEL_CREDENTIAL_RECOVERY_FAILED', 'staged credential cannot be recovered')
    }
    // Writing a second time would still ask for the revision from before the first write, so a
    // write that is already there is kept.
    const connection = isCommitted ? live : await commitAgain(dependencies, save)
    if (stored) {
      // Grants ended with the process that had made them.
      const { credentialRef, generation } = stored
      await dependencies.authorizeCredentialRef?.({ localOwnerId, credentialRef, connectionId, generation })
    }
    // Comes before activation: if it throws, isPromoted is still false and the old key hasn't been
    // revoked, so the save can be taken back.
    validation = await validateAgain(dependencies, save, connection)
    if (stored?.status === 'staged') {
      const { credentialRef, generation } = stored
      credential = await credentialStore.activate({ localOwnerId, credentialRef, generation })
    }
    // Stays false for an edit without a new key, which can therefore still be taken back if
    // recording its completion fails.
    save.isPromoted = save.hasNewKey
  }

  if (save.hasNewKey) {
    // Recorded before the old key is revoked, since that can't be undone. If the application ends
    // in between, the next start reads this state and goes forward.
    await record('credential_promoted')
    await revokeReplacedKey(dependencies, { localOwnerId, replaced: save.replaced, committed: draft })
  }
  // Read again because storing the validation may have changed the record. If the connection has
  // been removed since, the result shows it as this save wrote it.
  const connection = (await connectionStore.get({ localOwnerId, connectionId })) ?? save.committed
  return record('completed', { result: { connection, validation, credential, recovered: true } })
}

async function commitAgain(dependencies: SagaDependencies, save: InterruptedSave): Promise<ModelConnectionRecord> {
  const { replaced, committed } = await commitDraft(dependencies, save)
  // takeBack needs both: what to restore, and the revision by which it recognises this save's
  // write.
  Object.assign(save, { replaced, committed })
  return committed
}

async function validateAgain(
  dependencies: SagaDependencies,
  { localOwnerId, timeoutSeconds, record }: InterruptedSave,
  connection: ModelConnectionRecord,
): Promise<ValidationOutcome> {
  // The connection goes into the ledger before the provider is asked. After another interruption,
  // interruptedSave reads it from there as the committed record, with its revision.
  await record('validation_started', { result: { connection } })
  const preset = presetFor(await dependencies.loadPresetCatalog(), connection)
  const outcome = await validateRecord(dependencies, { localOwnerId, record: connection, preset, timeoutSeconds })
  // A validation that can't be stored is logged, but doesn't undo a save that the provider has
  // accepted.
  await dependencies.attempt('persist recovered validation outcome', () =>
    persistValidationOutcome(dependencies, { localOwnerId, probed: connection, outcome }),
  )
  return outcome
}

async function takeBack(
  dependencies: SagaDependencies,
  save: InterruptedSave,
  lastErrorCode: string,
): Promise<ModelConnectionOperation> {
  const { localOwnerId, operationId, stagedRef, hasNewKey, committed, record } = save
  const { attempt } = dependencies
  // Only attempted, because a failed note in the ledger mustn't keep the old connection from being
  // restored.
  await attempt('recovery transition to compensating', () => record('compensating', { lastErrorCode }))
  // Also gives true when there was nothing to restore, so undefined means that a store call
  // failed. If an edit without a key wrote revision 5 and the live one is 6, the connection is
  // left as it is.
  const isTakenBack = await attempt('restore previous connection after recovery failure', () =>
    restoreReplaced(dependencies, { ...save, writtenRevision: committed?.revision }),
  )
  // The next start tries again.
  if (!isTakenBack) return record('compensating', { lastErrorCode })
  // The key goes only after the restore; the other way round, the live connection could be left
  // bound to a revoked key.
  if (hasNewKey) {
    // The vault may have the key although the application ended before it heard so.
    const credentialRef = stagedRef ?? deterministicCredentialRef(localOwnerId, operationId)
    await discardStagedKey(dependencies, { localOwnerId, credentialRef }, 'incomplete')
  }
  return record('failed_terminal', { lastErrorCode })
}

function saysTheSame(live: ModelConnectionRecord, draft: UnsavedConnection): boolean {
  // Both sides are normalised alike, so only differences that remain after that count.
  return canonicalJson(normalizeDraft(live)) === canonicalJson(normalizeDraft(draft))
}

/**
 * Goes forward only, as a revoked key can't be brought back. Each step first looks at what is
 * there, so it can be repeated after any interruption.
 */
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
      // The key may have been revoked before the interruption, so this is done only if it is still
      // outstanding.
      if (status !== 'revoked') await credentialStore.revoke({ localOwnerId, credentialRef })
      await attempt('remove disconnected credential broker grant', async () =>
        deauthorizeCredentialRef?.({ localOwnerId, credentialRef }),
      )
    }
    const live = await connectionStore.get({ localOwnerId, connectionId })
    // A save made since with another key binds another reference, and its connection stays.
    if (live && credentialRef && live.credential_ref === credentialRef) {
      await connectionStore.remove({ localOwnerId, connectionId, expectedRevision: live.revision })
    }
    // Whoever saved it since wants to keep it.
    if (live && !credentialRef && live.revision === operation.expectedConnectionRevision) {
      const { revision: expectedRevision } = live
      await endKeylessConnection(dependencies, { localOwnerId, connection: live, expectedRevision })
    }
    // Complete even if a newer connection was left in place. The await lets the catch below handle
    // a failure to record this.
    return await record('completed', { result: { disconnected: true, recovered: true } })
  } catch (error) {
    return record('failed_retryable', { lastErrorCode: errorCodeOf(error) })
  }
}

function storedOutcome({ validation, discovered_models }: UnsavedConnection): ValidationOutcome {
  // Whatever the record lacks gets the cautious value: without a stored validation the outcome is
  // limited, not reachable, has no models and bears the present time.
  return {
    status: validation?.status === 'ready' ? 'ready' : 'limited',
    reachable: validation?.reachable === true,
    limited: validation?.limited !== false,
    models: discovered_models ?? [],
    validated_at: validation?.validated_at ?? new Date().toISOString(),
  }
}

type Recorder = (state: OperationStep['state'], fields?: Partial<OperationStep>) => Promise<ModelConnectionOperation>

function recorderOf({ operationStore }: SagaDependencies, operation: ModelConnectionOperation): Recorder {
  const { localOwnerId, operationId } = operation
  // The fields are spread first, so they can't replace the operation's ids or the state. The store
  // is optional in the dependencies, but an operation to recover has come out of one, hence the
  // cast.
  return (state, fields) =>
    (operationStore as ModelConnectionOperationStore).transition({ ...fields, localOwnerId, operationId, state })
}
