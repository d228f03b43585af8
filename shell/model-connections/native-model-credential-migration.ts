import { ModelConnectionError } from './model-connection-error.ts'
import type { CredentialImporter } from './model-credential-store.ts'
import { LEGACY_DECRYPTION_FAILED_CODE } from './model-credential-tables.ts'
import type { ModelCredentialMetadata, ModelCredentialVault } from './model-credential-vault.ts'

/** The vault of earlier versions, as its one owner sees it. */
export interface MigratedCredentials {
  migrateToNative(device: CredentialImporter): Promise<{ blocked: ModelCredentialMetadata[] }>
  revoke(request: { credentialRef: string }): Promise<unknown>
}

export interface NativeCredentialMigration {
  /** Moves every key that can be read. Joins a run that is under way. */
  refresh(): Promise<void>
  /**
   * Lets an action on a credential pass, or refuses it as long as its key can't be read. Answers what is known of such a
   * key. Now and then it tries to read them all again.
   */
  before(action: keyof ModelCredentialVault, credentialRef?: string): Promise<ModelCredentialMetadata | undefined>
  /** The credentials whose keys can't be read, in the order in which the last run came upon them. */
  blocked(): ModelCredentialMetadata[]
}

const RETRY_MS = 60_000

/** Moves keys from the vault of earlier versions into the device's, and stands in for those that can't be moved yet. */
export function createNativeModelCredentialMigration({
  legacyStore,
  importCredential,
  checkImport,
  now,
}: CredentialImporter & {
  legacyStore: MigratedCredentials | undefined
  now(): number
}): NativeCredentialMigration {
  let blocked = new Map<string, ModelCredentialMetadata>()
  let retryAt = 0
  let running: Promise<void> | undefined

  async function run(store: MigratedCredentials): Promise<void> {
    const outcome = await store.migrateToNative({ importCredential, checkImport })
    blocked = new Map(outcome.blocked.map((entry) => [entry.credentialRef, entry]))
    retryAt = now() + RETRY_MS
  }

  async function refresh(): Promise<void> {
    if (!legacyStore) return
    running ??= run(legacyStore).finally(() => {
      running = undefined
    })
    await running
  }

  /** Without its key the credential can move, as a revoked one. */
  async function revokeBlocked(credentialRef: string): Promise<void> {
    await legacyStore?.revoke({ credentialRef })
    // A run that is under way may have passed this credential already. Its failure is for those who began it.
    await running?.catch(() => {})
    await refresh()
  }

  return {
    refresh,
    async before(action, credentialRef = '') {
      if (action === 'revoke' && blocked.has(credentialRef)) await revokeBlocked(credentialRef)
      else if (blocked.size > 0 && now() >= retryAt) await refresh()

      const entry = blocked.get(credentialRef)
      if (entry && action !== 'status' && action !== 'list') {
        throw new ModelConnectionError(LEGACY_DECRYPTION_FAILED_CODE, 'Legacy model credential cannot be decrypted')
      }
      return entry
    },
    blocked: () => [...blocked.values()],
  }
}
