import { openVaultDatabase, vaultOnDemand } from './vault-database.ts'

/** Secrets of one kind, by what they belong to. */
export interface SealedTexts {
  put(owner: string, text: string): void
  /** Null when there is none, or none that can be opened any more. */
  get(owner: string): string | null
  /** Removes those of all others. */
  keepOnly(owners: readonly string[]): void
  close(): void
}

export interface SecretKind {
  table: 'server_secret' | 'channel_secret'
  /** Of the table, which names the owner. */
  column: 'server' | 'account'
  /** Under which each is sealed: none can be passed off as a secret of another kind. */
  prefix: string
}

export function createSealedTexts(stateFolder: string, { table, column, prefix }: SecretKind): SealedTexts {
  const { opened, close } = vaultOnDemand(() => openVaultDatabase(stateFolder, Date.now))

  return {
    put(owner, text) {
      const { key, store } = opened()
      store.run(`INSERT OR REPLACE INTO ${table} VALUES (?, ?)`, owner, key.seal(prefix + owner, text))
    },
    get(owner) {
      try {
        const { key, store } = opened()
        const row = store.first<{ sealed: Uint8Array }>(`SELECT sealed FROM ${table} WHERE ${column} = ?`, owner)
        return row ? key.open(prefix + owner, row.sealed) : null
      } catch {
        // The user can enter it again.
        return null
      }
    },
    keepOnly(owners) {
      const others = `DELETE FROM ${table} WHERE ${column} NOT IN (SELECT value FROM json_each(?))`
      opened().store.run(others, JSON.stringify(owners))
    },
    close,
  }
}
