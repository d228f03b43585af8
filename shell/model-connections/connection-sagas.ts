/**
 * Saves and disconnects connections. Key, connection and provider can't share a transaction, so every step is recorded:
 * a change that fails is taken back, and one that was interrupted is finished or taken back at the next start.
 */
import type { JsonObject } from '@quillstead/types/json-object'
import type { ModelConnectionRecord, ValidationOutcome } from '@quillstead/types/model-connections'
import { finalizeDraft, normalizeDraft } from './connection-drafts.ts'
import { deterministicCredentialRef } from './credential-refs.ts'
import { ModelConnectionError } from './model-connection-error.ts'
import type { ModelConnectionOperation, OperationStep } from './model-connection-operation-store.ts'
import { connectionNotFound, type UnsavedConnection } from './model-connection-store.ts'
import type { ModelCredentialMetadata, StagedCredential } from './model-credential-vault.ts'
import {
  type ConnectionPayload,
  connectionIdOf,
  expectedRevisionOf,
  modelIdOf,
  operationIdOf,
  secretOf,
  timeoutSecondsOf,
} from './payload-fields.ts'
import { type ModelPreset, presetFor } from './preset-catalog.ts'
import { persistValidationOutcome, validateRecord } from './provider-validation.ts'
import { errorCodeOf } from './recoverable-steps.ts'
import { runningOperation, runOperation } from './running-operations.ts'
import { recoveredResult, recoverOperation } from './saga-recovery.ts'
import {
  commitDraft,
  type CommittedConnection,
  discardStagedKey,
  endKeylessConnection,
  originOf,
  restoreReplaced,
  revokeReplacedKey,
  type SagaDependencies,
} from './saga-steps.ts'

export interface UpsertResult {
  connection: ModelConnectionRecord
  validation: ValidationOutcome
  /** Null when the key didn't change. */
  credential: ModelCredentialMetadata | null
  /** A restart came between. */
  recovered?: true
}

export interface DisconnectResult {
  disconnected: true
  /** What is left of it. */
  connection: ModelConnectionRecord
  credential: ModelCredentialMetadata | null
  recovered?: true
}

/** Saves a connection and asks its provider. What the provider refuses is taken back. */
export async function upsertConnection(
  dependencies: SagaDependencies,
  localOwnerId: string,
  payload: ConnectionPayload,
): Promise<UpsertResult> {
  const { connectionStore, operationStore, loadPresetCatalog } = dependencies
  const operationId = operationIdOf(payload, 'connection-upsert')
  const wanted = normalizeDraft(payload.connection)
  const preset = presetFor(await loadPresetCatalog(), wanted)
  const draft = finalizeDraft(wanted, preset)
  const connectionId = draft.connection_id
  const previous = await connectionStore.get({ localOwnerId, connectionId })
  const secret = secretOf(payload)
  const expectedRevision = expectedRevisionOf(payload)
  const save: Save = {
    localOwnerId,
    operationId,
    draft: secret ? draft : withKeptKey(draft, previous, preset),
    secret,
    expectedRevision,
    preset,
    request: {
      connection: draft,
      modelId: modelIdOf(payload),
      timeoutSeconds: timeoutSecondsOf(payload) ?? 10,
      credentialChanged: secret !== '',
    },
  }
  const begun = await operationStore?.begin({
    operationId,
    operationType: 'connection_upsert',
    localOwnerId,
    connectionId,
    expectedConnectionRevision: expectedRevision,
    request: save.request,
    secret,
    compensation: { previousConnection: previous },
  })
  if (begun?.resumed) return (await earlierOutcome(dependencies, begun.operation)) as UpsertResult
  return runOperation(operationId, () => runUpsert(dependencies, save))
}

/** Revokes the key and removes the connection. Of a known provider, one without a key is only disabled. */
export async function disconnectConnection(
  dependencies: SagaDependencies,
  localOwnerId: string,
  payload: ConnectionPayload,
): Promise<DisconnectResult> {
  const { credentialStore, connectionStore, operationStore } = dependencies
  const connectionId = connectionIdOf(payload)
  const operationId = operationIdOf(payload, 'connection-disconnect')
  // Whoever repeats a finished request finds what is left.
  const connection = await connectionStore.get({ localOwnerId, connectionId, allowTombstone: true })
  if (!connection) throw connectionNotFound()
  const credentialRef = connection.credential_ref ?? ''
  const expectedRevision = expectedRevisionOf(payload) ?? connection.revision
  const begun = await operationStore?.begin({
    operationId,
    operationType: 'connection_disconnect',
    localOwnerId,
    connectionId,
    expectedConnectionRevision: expectedRevision,
    request: { credentialRef },
    compensation: { previousConnection: connection },
  })
  if (begun?.resumed) {
    const outcome = (await earlierOutcome(dependencies, begun.operation)) as Partial<DisconnectResult>
    const credential = credentialRef ? await credentialStore.status({ localOwnerId, credentialRef }) : null
    return { disconnected: true, connection, credential, ...outcome }
  }
  const disconnect = { localOwnerId, operationId, connection, expectedRevision }
  return runOperation(operationId, () => runDisconnect(dependencies, disconnect))
}

interface Save {
  localOwnerId: string
  operationId: string
  /** Without a new key, it names the one that the connection has. */
  draft: UnsavedConnection
  secret: string
  expectedRevision: number | null
  preset: ModelPreset | undefined
  request: JsonObject & { timeoutSeconds: unknown }
}

/**
 * The key goes to the connection's address at once. So only a connection's own key can be kept, and only where it has
 * been going: whoever took over a page could otherwise have any key sent anywhere.
 */
function withKeptKey(
  draft: UnsavedConnection,
  previous: ModelConnectionRecord | null,
  preset: ModelPreset | undefined,
): UnsavedConnection {
  const credential_ref = draft.credential_ref ?? previous?.credential_ref
  if (!credential_ref) return draft
  if (credential_ref !== previous?.credential_ref) {
    const message = 'model connection credential ref belongs to no key of this connection'
    throw new ModelConnectionError('MODEL_CONNECTION_CREDENTIAL_REF_FORBIDDEN', message)
  }
  if (originOf(draft) !== originOf(previous, preset?.base_url)) {
    throw new ModelConnectionError('MODEL_CREDENTIAL_REQUIRED', 'another address needs its key to be entered again')
  }
  return { ...draft, credential_ref }
}

/** Of the same request, made before: it may be finished, under way, or interrupted. */
function earlierOutcome(dependencies: SagaDependencies, operation: ModelConnectionOperation): Promise<unknown> {
  const { operationId, state, result } = operation
  if (state === 'completed' && result) return Promise.resolve(result)
  const finish = async () => recoveredResult(await recoverOperation(dependencies, operation))
  return runningOperation(operationId) ?? runOperation(operationId, finish)
}

async function runUpsert(dependencies: SagaDependencies, save: Save): Promise<UpsertResult> {
  const { credentialStore, attempt, authorizeCredentialRef } = dependencies
  const { localOwnerId, operationId, expectedRevision, preset, secret } = save
  const record = recorderOf(dependencies, save)
  let { draft } = save
  let staged: StagedCredential | undefined
  let written: CommittedConnection | undefined
  let activated: ModelCredentialMetadata | undefined
  let saved: ModelConnectionRecord
  let validation: ValidationOutcome

  if (secret) {
    const credentialRef = deterministicCredentialRef(localOwnerId, operationId)
    staged = await credentialStore.stage({ localOwnerId, secret, credentialRef })
    draft = { ...draft, credential_ref: staged.credentialRef }
    await record('credential_staged', {
      credentialRef: staged.credentialRef,
      credentialGeneration: staged.generation,
      request: { ...save.request, connection: draft },
    })
  }

  try {
    written = await commitDraft(dependencies, { localOwnerId, draft, expectedRevision, hasNewKey: Boolean(staged) })
    const { committed } = written
    await record('connection_committed', { result: { connection: committed } })
    if (staged) {
      const { credentialRef, generation } = staged
      await authorizeCredentialRef?.({ localOwnerId, credentialRef, connectionId: draft.connection_id, generation })
    }
    await record('validation_started')
    const { timeoutSeconds } = save.request
    validation = await validateRecord(dependencies, { localOwnerId, record: committed, preset, timeoutSeconds })
    saved =
      (await persistValidationOutcome(dependencies, { localOwnerId, probed: committed, outcome: validation })) ??
      committed
    if (staged) {
      const { credentialRef, generation } = staged
      activated = await credentialStore.activate({ localOwnerId, credentialRef, generation })
      await record('credential_promoted')
      await revokeReplacedKey(dependencies, { localOwnerId, ...written })
    }
  } catch (error) {
    await takeBack(dependencies, save, { staged, written, errorCode: errorCodeOf(error) })
    throw error
  }

  // From here on the new key is the only one: nothing can be taken back, and recovery finishes what is missing.
  const credentialRef = staged?.credentialRef
  const status = credentialRef
    ? await attempt('read credential status after save', () => credentialStore.status({ localOwnerId, credentialRef }))
    : null
  const result = { connection: saved, validation, credential: status ?? activated ?? null }
  await attempt('record completed upsert', () => record('completed', { result }))
  return result
}

async function takeBack(
  dependencies: SagaDependencies,
  save: Save,
  {
    staged,
    written,
    errorCode: lastErrorCode,
  }: { staged: StagedCredential | undefined; written: CommittedConnection | undefined; errorCode: string },
): Promise<void> {
  const { credentialStore, attempt } = dependencies
  const { localOwnerId, draft } = save
  const record = recorderOf(dependencies, save)
  await attempt('transition failed upsert to compensating', () => record('compensating', { lastErrorCode }))

  let isTakenBack = true
  const restore = async (label: string, { replaced, committed }: CommittedConnection) => {
    const stagedRef = staged?.credentialRef
    const own = { stagedRef, writtenRevision: committed.revision }
    const restored = await attempt(label, () =>
      restoreReplaced(dependencies, { localOwnerId, connectionId: draft.connection_id, replaced, ...own }),
    )
    isTakenBack = restored === true
  }

  if (staged && written) {
    const { credentialRef, generation } = staged
    // Nobody has seen the key of a provider that can't be reached.
    const isUnseen = lastErrorCode === 'MODEL_PROVIDER_UNREACHABLE' || lastErrorCode === 'MODEL_PROVIDER_UNTRUSTED'
    if (!isUnseen) {
      await attempt('mark rejected staged credential invalid', () =>
        credentialStore.markInvalid({ localOwnerId, credentialRef, generation }),
      )
    }
    // What never worked may as well show the refused key.
    if (isUnseen || (written.replaced && hasWorked(written.replaced))) {
      await restore('restore previous connection after validation failure', written)
      if (isTakenBack) await discardStagedKey(dependencies, { localOwnerId, credentialRef }, 'rejected')
    }
  } else if (staged) {
    await discardStagedKey(dependencies, { localOwnerId, credentialRef: staged.credentialRef }, 'uncommitted')
  } else if (written) {
    await restore('roll back failed connection edit', written)
  }
  // Otherwise recovery tries again.
  if (isTakenBack) await attempt('record terminal upsert failure', () => record('failed_terminal', { lastErrorCode }))
}

/** It had a key, or needed none. */
function hasWorked({ credential_ref, kind }: ModelConnectionRecord): boolean {
  return Boolean(credential_ref) || kind === 'custom_endpoint'
}

async function runDisconnect(
  dependencies: SagaDependencies,
  disconnect: {
    localOwnerId: string
    operationId: string
    connection: ModelConnectionRecord
    expectedRevision: number
  },
): Promise<DisconnectResult> {
  const { credentialStore, connectionStore, attempt, deauthorizeCredentialRef } = dependencies
  const { localOwnerId, connection, expectedRevision } = disconnect
  const { connection_id: connectionId, credential_ref: credentialRef } = connection
  const record = recorderOf(dependencies, disconnect)

  if (connection.deleted_at) {
    const lastErrorCode = 'MODEL_CONNECTION_NOT_FOUND'
    await attempt('record disconnect against a tombstoned connection', () =>
      record('failed_terminal', { lastErrorCode }),
    )
    throw connectionNotFound()
  }

  if (!credentialRef) {
    const left = await endKeylessConnection(dependencies, { localOwnerId, connection, expectedRevision })
    const result = { disconnected: true as const, connection: left, credential: null }
    await record('completed', { result })
    return result
  }

  try {
    const revoked = await credentialStore.revoke({ localOwnerId, credentialRef })
    await attempt('remove disconnected credential broker grant', async () =>
      deauthorizeCredentialRef?.({ localOwnerId, credentialRef }),
    )
    await record('compensating', { credentialRef, credentialGeneration: revoked.generation })
    // A validation may have been stored meanwhile.
    const live = await connectionStore.get({ localOwnerId, connectionId })
    const { revision } = live?.credential_ref === credentialRef ? live : connection
    const tombstone = await connectionStore.remove({ localOwnerId, connectionId, expectedRevision: revision })
    const result = { disconnected: true as const, connection: tombstone, credential: revoked }
    await record('completed', { result })
    return result
  } catch (error) {
    const lastErrorCode = errorCodeOf(error)
    await attempt('record retryable disconnect failure', () => record('failed_retryable', { lastErrorCode }))
    throw error
  }
}

function recorderOf(
  { operationStore }: SagaDependencies,
  { localOwnerId, operationId }: { localOwnerId: string; operationId: string },
) {
  return async (state: OperationStep['state'], fields: Partial<OperationStep> = {}): Promise<void> => {
    await operationStore?.transition({ ...fields, localOwnerId, operationId, state })
  }
}
