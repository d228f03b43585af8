import { openVaultDatabase, type VaultDatabase } from './vault-database.ts'

/** What must be known to reach tool servers, by their instances. Each text is sealed as a whole. */
export interface ServerSecrets {
  put(server: string, text: string): void
  /** Null when there is none, or none that can be opened any more. */
  get(server: string): string | null
  /** Removes those of all others. */
  keepOnly(servers: readonly string[]): void
  close(): void
}

/** Opened when it is needed, so a broken vault keeps nobody from reading conversations. */
export function createServerSecrets(stateFolder: string): ServerSecrets {
  let vault: VaultDatabase | null = null
  const opened = () => (vault ??= openVaultDatabase(stateFolder, Date.now))

  return {
    put(server, text) {
      const { key, store } = opened()
      store.run('INSERT OR REPLACE INTO server_secret VALUES (?, ?)', server, key.seal(nameOf(server), text))
    },
    get(server) {
      try {
        const { key, store } = opened()
        const row = store.first<{ sealed: Uint8Array }>('SELECT sealed FROM server_secret WHERE server = ?', server)
        return row ? key.open(nameOf(server), row.sealed) : null
      } catch {
        // The user can enter it again.
        return null
      }
    },
    keepOnly(servers) {
      const others = 'DELETE FROM server_secret WHERE server NOT IN (SELECT value FROM json_each(?))'
      opened().store.run(others, JSON.stringify(servers))
    },
    close: () => vault?.close(),
  }
}

/** No credential can be passed off as one of these. */
function nameOf(server: string): string {
  return `tool-server:${server}`
}
