import { createHash, randomBytes, randomUUID } from 'node:crypto'
import type { Store } from '../store.ts'

/** One sign-in of an account, on one device. */
export interface Login {
  id: string
  accountId: string
}

/** As the application expects them. */
export interface Credentials {
  access_token: string
  refresh_token: string
  login_session_id: string
  expires_in: number
  token_type: 'Bearer'
}

export interface Logins {
  begin(accountId: string): Credentials
  /** Further tokens of the same login; the earlier ones stay good. */
  renew(loginId: string): Credentials
  /** A new access token beside the others. The refresh token stays, since pages and the shell hold copies of it. */
  refresh(refreshToken: string): Credentials | null
  /** Whose access token this is. */
  find(accessToken: string): Login | null
  /** By any of its tokens, also one that has expired. */
  end(token: string): void
  endOthers(accountId: string, exceptLoginId?: string): void
}

const HOUR = 60 * 60 * 1000
const DAY = 24 * HOUR
const ACCESS_LIFETIME = HOUR
const LOGIN_LIFETIME = 90 * DAY

export function createLogins(store: Store, now: () => number): Logins {
  function issue(loginId: string, expiresAt: number | null): string {
    const token = randomBytes(32).toString('base64url')
    store.run('INSERT INTO tokens VALUES (?, ?, ?)', digest(token), loginId, expiresAt)
    return token
  }

  function credentials(loginId: string, refreshToken = issue(loginId, null)): Credentials {
    return {
      access_token: issue(loginId, now() + ACCESS_LIFETIME),
      refresh_token: refreshToken,
      login_session_id: loginId,
      expires_in: ACCESS_LIFETIME / 1000,
      token_type: 'Bearer',
    }
  }

  function findToken(token: string): TokenRow | null {
    const row = store.get<TokenRow>(
      `SELECT login_id AS id, account_id AS accountId, used_at AS usedAt, expires_at AS expiresAt
        FROM tokens JOIN logins ON logins.id = login_id WHERE digest = ?`,
      digest(token),
    )
    return row && now() - row.usedAt < LOGIN_LIFETIME ? row : null
  }

  return {
    begin(accountId) {
      const id = randomUUID()
      store.run('DELETE FROM logins WHERE used_at < ?', now() - LOGIN_LIFETIME)
      store.run('INSERT INTO logins VALUES (?, ?, ?)', id, accountId, now())
      return credentials(id)
    },
    renew: (loginId) => credentials(loginId),
    refresh(refreshToken) {
      const found = findToken(refreshToken)
      if (!found || found.expiresAt !== null) return null
      return store.transaction(() => {
        store.run('UPDATE logins SET used_at = ? WHERE id = ?', now(), found.id)
        store.run('DELETE FROM tokens WHERE login_id = ? AND expires_at < ?', found.id, now() - LOGIN_LIFETIME)
        return credentials(found.id, refreshToken)
      })
    },
    find(accessToken) {
      const found = findToken(accessToken)
      return found?.expiresAt && found.expiresAt > now() ? { id: found.id, accountId: found.accountId } : null
    },
    end(token) {
      store.run('DELETE FROM logins WHERE id = (SELECT login_id FROM tokens WHERE digest = ?)', digest(token))
    },
    endOthers(accountId, exceptLoginId = '') {
      store.run('DELETE FROM logins WHERE account_id = ? AND id <> ?', accountId, exceptLoginId)
    },
  }
}

interface TokenRow extends Login {
  usedAt: number
  /** Null for refresh tokens. */
  expiresAt: number | null
}

/** Tokens are random enough to be kept by a plain digest. */
export function digest(text: string): Buffer {
  return createHash('sha256').update(text).digest()
}
