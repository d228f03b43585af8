import { v5 } from 'uuid'
import type { Store } from '../store.ts'
import { usernameFor } from './rules.ts'

export interface Account extends Profile {
  /** The same on every service, since a device keeps what is its user's by it. Accounts from before that have others. */
  id: string
  /** Whoever had the account proved that it is theirs. It stays, since invitations and sign-ins go by it. */
  email: string
  /** Sealed; null until the user has chosen one. */
  password: string | null
}

/** What users may change about themselves. */
export interface Profile {
  username: string
  full_name: string
  bio: string
  avatar_url: string
}

export interface Accounts {
  find(id: string): Account | undefined
  findByEmail(email: string): Account | undefined
  create(email: string, username?: string, sealedPassword?: string): Account
  setPassword(id: string, sealed: string): void
  setProfile(id: string, profile: Profile): void
}

export function createAccounts(store: Store): Accounts {
  const find = (id: string) => store.get<Account>('SELECT * FROM accounts WHERE id = ?', id)

  return {
    find,
    findByEmail: (email) => store.get<Account>('SELECT * FROM accounts WHERE email = ?', email),
    create(email, username = usernameFor(email), sealedPassword) {
      const id = v5(`mailto:${email}`, v5.URL)
      const values = [id, email, username, sealedPassword ?? null]
      store.run('INSERT INTO accounts (id, email, username, password) VALUES (?, ?, ?, ?)', ...values)
      return find(id)!
    },
    setPassword: (id, sealed) => store.run('UPDATE accounts SET password = ? WHERE id = ?', sealed, id),
    setProfile(id, { username, full_name, bio, avatar_url }) {
      const change = 'UPDATE accounts SET username = ?, full_name = ?, bio = ?, avatar_url = ? WHERE id = ?'
      store.run(change, username, full_name, bio, avatar_url, id)
    },
  }
}

/** The account as its user's pages see it. */
export function describeUser({ id, email, username, full_name, bio, avatar_url, password }: Account) {
  const hasPassword = password !== null
  return {
    id,
    email,
    username,
    full_name,
    bio,
    avatar_url,
    has_password: hasPassword,
    requires_password_setup: !hasPassword,
  }
}
