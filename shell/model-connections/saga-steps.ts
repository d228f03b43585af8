/** What a change of a connection and its recovery have in common. */
import type { ModelConnectionRecord } from '@quillstead/types/model-connections'
import type { ModelConnectionOperationStore } from './model-connection-operation-store.ts'
import { type ModelConnectionStore, revisionConflict, type UnsavedConnection } from './model-connection-store.ts'
import type { ModelCredentialVault } from './model-credential-vault.ts'
import type { PresetCatalog } from './preset-catalog.ts'
import type { ValidationDependencies } from './provider-validation.ts'

export interface SagaDependencies extends ValidationDependencies {
  credentialStore: ModelCredentialVault
  connectionStore: ModelConnectionStore
  /** Without it nothing is recorded, so nothing can be repeated or recovered. */
  operationStore?: ModelConnectionOperationStore
  loadPresetCatalog(): Promise<PresetCatalog>
  /** Lets the device ask for a key, as far as that is restricted. */
  authorizeCredentialRef?(grant: CredentialGrant): unknown
  deauthorizeCredentialRef?(grant: Pick<CredentialGrant, 'localOwnerId' | 'credentialRef'>): unknown
}

export interface CredentialGrant {
  localOwnerId: string
  credentialRef: string
  connectionId: string
  generation: number
}

export interface CommittedConnection {
  /** The live connection before. */
  replaced: ModelConnectionRecord | null
  committed: ModelConnectionRecord
}

/** Writes a draft. Without a new key it may only go over a connection that has the draft's key. */
export async function commitDraft(
  { connectionStore }: SagaDependencies,
  request: {
    localOwnerId: string
    draft: UnsavedConnection
    expectedRevision: number | null
    hasNewKey: boolean
  },
): Promise<CommittedConnection> {
  const { localOwnerId, draft, expectedRevision, hasNewKey } = request
  const replaced = await connectionStore.get({ localOwnerId, connectionId: draft.connection_id })
  if (!hasNewKey && replaced?.credential_ref !== draft.credential_ref) throw revisionConflict()
  const committed = await connectionStore.upsert({
    localOwnerId,
    connection: draft,
    expectedRevision: expectedRevision ?? replaced?.revision ?? 0,
  })
  return { replaced, committed }
}

/**
 * Brings back what an operation has replaced, as long as the connection is still the operation's own: it binds the key
 * that the operation staged or, without one, nobody has written it since.
 */
export async function restoreReplaced(
  { connectionStore }: SagaDependencies,
  request: {
    localOwnerId: string
    connectionId: string
    replaced: ModelConnectionRecord | null
    stagedRef: string | undefined
    writtenRevision: number | undefined
  },
): Promise<true> {
  const { localOwnerId, connectionId, replaced, stagedRef, writtenRevision } = request
  const live = await connectionStore.get({ localOwnerId, connectionId })
  const isOwn = stagedRef ? live?.credential_ref === stagedRef : live?.revision === writtenRevision
  if (!live || !isOwn) return true
  const expectedRevision = live.revision
  if (replaced) await connectionStore.upsert({ localOwnerId, connection: replaced, expectedRevision })
  else await connectionStore.remove({ localOwnerId, connectionId, expectedRevision })
  return true
}

/** Known providers stay in the list, so theirs is only switched off. */
export function endKeylessConnection(
  { connectionStore }: SagaDependencies,
  { connection, ...request }: { localOwnerId: string; connection: ModelConnectionRecord; expectedRevision: number },
): Promise<ModelConnectionRecord> {
  if (connection.kind === 'builtin') {
    return connectionStore.upsert({ ...request, connection: { ...connection, enabled: false } })
  }
  return connectionStore.remove({ ...request, connectionId: connection.connection_id })
}

/** Who still names the old key, such as an answer that is tried again, gets the new one, but never at another address. */
export async function revokeReplacedKey(
  { credentialStore, attempt, deauthorizeCredentialRef }: SagaDependencies,
  {
    localOwnerId,
    replaced,
    committed,
  }: { localOwnerId: string; replaced: ModelConnectionRecord | null; committed: UnsavedConnection },
): Promise<void> {
  const credentialRef = replaced?.credential_ref
  if (!credentialRef || credentialRef === committed.credential_ref) return
  const keepsOrigin = originOf(replaced) !== null && originOf(replaced) === originOf(committed)
  const replacedBy = keepsOrigin ? committed.credential_ref : undefined
  try {
    await credentialStore.revoke({ localOwnerId, credentialRef, ...(replacedBy && { replacedBy }) })
  } catch (error) {
    // Perhaps only the answer was lost.
    const label = 'read credential status after revoke failure'
    const stored = await attempt(label, () => credentialStore.status({ localOwnerId, credentialRef }))
    if (stored?.status !== 'revoked') throw error
  }
  await attempt('remove rotated credential broker grant', async () =>
    deauthorizeCredentialRef?.({ localOwnerId, credentialRef }),
  )
}

/** Revokes a key that never came into use, and withdraws its grant. */
export async function discardStagedKey(
  { credentialStore, attempt, deauthorizeCredentialRef }: SagaDependencies,
  key: { localOwnerId: string; credentialRef: string },
  state: 'rejected' | 'uncommitted' | 'incomplete',
): Promise<void> {
  await attempt(`revoke ${state} staged credential`, async () => {
    // Whoever replaced it meanwhile has also said by what.
    const { status } = await credentialStore.status(key)
    if (status !== 'revoked') await credentialStore.revoke(key)
  })
  await attempt(`remove ${state} credential broker grant`, async () => deauthorizeCredentialRef?.(key))
}

export function originOf({ base_url }: Pick<ModelConnectionRecord, 'base_url'>, presetUrl?: string): string | null {
  return URL.parse(base_url ?? presetUrl ?? '')?.origin ?? null
}
