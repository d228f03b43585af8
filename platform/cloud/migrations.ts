/** The tables of the service. Each text is carried out once, in this order: none that has been shipped may change. */
export const MIGRATIONS: readonly string[] = [
  `CREATE TABLE accounts (
    id TEXT PRIMARY KEY,
    email TEXT NOT NULL UNIQUE,
    username TEXT NOT NULL,
    full_name TEXT NOT NULL DEFAULT '',
    bio TEXT NOT NULL DEFAULT '',
    avatar_url TEXT NOT NULL DEFAULT '',
    password TEXT
  ) STRICT;

  CREATE TABLE logins (
    id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    used_at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX logins_by_account ON logins (account_id);

  -- A refresh token has no end of its own: it lasts as long as its login.
  CREATE TABLE tokens (
    digest BLOB PRIMARY KEY,
    login_id TEXT NOT NULL REFERENCES logins ON DELETE CASCADE,
    expires_at INTEGER
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX tokens_by_login ON tokens (login_id);

  CREATE TABLE mail_codes (
    email TEXT NOT NULL,
    purpose TEXT NOT NULL,
    digest BLOB NOT NULL,
    tries_left INTEGER NOT NULL,
    sent_at INTEGER NOT NULL,
    PRIMARY KEY (email, purpose)
  ) STRICT, WITHOUT ROWID;

  CREATE TABLE flows (
    id TEXT PRIMARY KEY,
    secret BLOB NOT NULL,
    email TEXT NOT NULL,
    status TEXT NOT NULL,
    login_id TEXT REFERENCES logins ON DELETE CASCADE,
    expires_at INTEGER NOT NULL
  ) STRICT;`,
  `CREATE TABLE devices (
    id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    catalog_head TEXT NOT NULL
  ) STRICT, WITHOUT ROWID;

  CREATE TABLE conversations (
    id TEXT PRIMARY KEY,
    device_id TEXT NOT NULL REFERENCES devices ON DELETE CASCADE
  ) STRICT, WITHOUT ROWID;`,
]
