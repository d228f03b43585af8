import { randomBytes } from 'node:crypto'
import { digest, type Login } from './accounts/logins.ts'
import type { Store } from './store.ts'

/** What a device shows to the relay: whose it is, and by which sign-in. */
export interface RelayCredentials {
  /** For a device of the same account. It is of no use any more once the login has ended. */
  issue(login: Login, deviceId: string): string
  find(credential: string): RelayPass | undefined
  /** Whether the sign-in behind it lasts. */
  holds(pass: RelayPass): boolean
}

export interface RelayPass {
  loginId: string
  accountId: string
  deviceId: string
}

export function createRelayCredentials(store: Store): RelayCredentials {
  return {
    issue({ id }, deviceId) {
      const credential = randomBytes(32).toString('base64url')
      store.run('INSERT INTO relay_credentials VALUES (?, ?, ?)', digest(credential), id, deviceId)
      return credential
    },
    find(credential) {
      const row = `SELECT login_id AS loginId, account_id AS accountId, device_id AS deviceId
        FROM relay_credentials JOIN logins ON logins.id = login_id WHERE digest = ?`
      return store.get<RelayPass>(row, digest(credential))
    },
    holds: ({ loginId }) => store.get('SELECT 1 FROM logins WHERE id = ?', loginId) !== undefined,
  }
}
