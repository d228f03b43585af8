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
  `CREATE TABLE capability_preferences (
    account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    capability_id TEXT NOT NULL,
    is_enabled INTEGER NOT NULL,
    revision INTEGER NOT NULL,
    PRIMARY KEY (account_id, capability_id)
  ) STRICT, WITHOUT ROWID;

  -- What people share, as it was when they did. It can be seen once it is complete.
  CREATE TABLE copies (
    id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    title TEXT NOT NULL,
    size INTEGER NOT NULL,
    contents TEXT,
    -- The copy whose links lead to this one as soon as it is complete.
    replaces TEXT,
    -- The last three for artifacts of an agent only.
    artifact_id TEXT,
    sha256 TEXT,
    upload_key TEXT,
    begun_at INTEGER NOT NULL,
    completed_at INTEGER,
    UNIQUE (account_id, upload_key)
  ) STRICT;
  CREATE INDEX copies_by_artifact ON copies (artifact_id);

  CREATE TABLE copy_parts (
    copy_id TEXT NOT NULL REFERENCES copies ON DELETE CASCADE,
    number INTEGER NOT NULL,
    sha256 TEXT NOT NULL,
    bytes BLOB NOT NULL,
    PRIMARY KEY (copy_id, number)
  ) STRICT;

  -- The links. One that leads nowhere any more stays, so that its end can be told.
  CREATE TABLE shares (
    id TEXT PRIMARY KEY,
    slug TEXT NOT NULL UNIQUE,
    account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    copy_id TEXT REFERENCES copies ON DELETE SET NULL,
    allows_download INTEGER NOT NULL,
    expires_at INTEGER,
    revoked_at INTEGER,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX shares_by_copy ON shares (copy_id);`,
  `-- What the task hub offers, as its pages get it. The address of its source is only for whoever opens it.
  CREATE TABLE tasks (
    id TEXT PRIMARY KEY,
    document TEXT NOT NULL CHECK (json_valid(document)),
    source_url TEXT NOT NULL,
    is_paused INTEGER NOT NULL DEFAULT 0
  ) STRICT;

  -- These two outlast their task, so that its end can be told.
  CREATE TABLE kept_tasks (
    id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    task_id TEXT NOT NULL,
    status TEXT NOT NULL,
    saved_at INTEGER NOT NULL,
    UNIQUE (account_id, task_id)
  ) STRICT;

  CREATE TABLE task_reports (
    id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    task_id TEXT NOT NULL,
    type TEXT NOT NULL,
    description TEXT NOT NULL,
    status TEXT NOT NULL DEFAULT 'open',
    public_message TEXT NOT NULL DEFAULT '',
    created_at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX task_reports_by_account ON task_reports (account_id, created_at);

  CREATE TABLE cases (
    id TEXT PRIMARY KEY,
    document TEXT NOT NULL CHECK (json_valid(document)),
    published_at INTEGER NOT NULL
  ) STRICT;`,
  `-- Projects that people work on together. A device of the owner's is the home of each.
  CREATE TABLE shared_projects (
    id TEXT PRIMARY KEY,
    account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    device_id TEXT NOT NULL,
    workspace_id TEXT NOT NULL,
    name TEXT NOT NULL,
    binding TEXT NOT NULL,
    ended_at INTEGER
  ) STRICT;

  -- The number is that of whoever came first. Who is removed stays, so that others can see it.
  CREATE TABLE memberships (
    number INTEGER PRIMARY KEY,
    id TEXT NOT NULL UNIQUE,
    project_id TEXT NOT NULL REFERENCES shared_projects ON DELETE CASCADE,
    account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    role TEXT NOT NULL,
    can_read INTEGER NOT NULL,
    can_edit_files INTEGER NOT NULL,
    can_start_run INTEGER NOT NULL,
    revision INTEGER NOT NULL DEFAULT 1,
    revoked_at INTEGER,
    UNIQUE (project_id, account_id)
  ) STRICT;
  CREATE INDEX memberships_by_account ON memberships (account_id);

  CREATE TABLE invitations (
    number INTEGER PRIMARY KEY,
    id TEXT NOT NULL UNIQUE,
    project_id TEXT NOT NULL REFERENCES shared_projects ON DELETE CASCADE,
    secret BLOB NOT NULL,
    -- Whom it is for. Without one it is for whoever has the link.
    email TEXT,
    role TEXT NOT NULL,
    can_edit_files INTEGER NOT NULL,
    can_start_run INTEGER NOT NULL,
    expires_at INTEGER NOT NULL,
    revoked_at INTEGER,
    max_redemptions INTEGER NOT NULL,
    redemptions INTEGER NOT NULL DEFAULT 0
  ) STRICT;
  CREATE INDEX invitations_by_project ON invitations (project_id);

  CREATE TABLE redemptions (
    invitation_id TEXT NOT NULL REFERENCES invitations (id) ON DELETE CASCADE,
    account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    PRIMARY KEY (invitation_id, account_id)
  ) STRICT, WITHOUT ROWID;

  -- By which devices reach each other. They end with the login.
  CREATE TABLE relay_credentials (
    digest BLOB PRIMARY KEY,
    login_id TEXT NOT NULL REFERENCES logins ON DELETE CASCADE,
    device_id TEXT NOT NULL REFERENCES devices ON DELETE CASCADE
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX relay_credentials_by_login ON relay_credentials (login_id);`,
  `-- Whoever has asked for a code keeps it when somebody else asks for another one.
  DROP TABLE mail_codes;
  CREATE TABLE mail_codes (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    email TEXT NOT NULL,
    purpose TEXT NOT NULL,
    digest BLOB NOT NULL,
    sent_at INTEGER NOT NULL
  ) STRICT;
  ALTER TABLE flows ADD COLUMN code_id INTEGER NOT NULL DEFAULT 0;
  ALTER TABLE flows ADD COLUMN tries_left INTEGER NOT NULL DEFAULT 5;

  -- By address, since the first of them in this hour.
  CREATE TABLE wrong_codes (
    email TEXT PRIMARY KEY,
    count INTEGER NOT NULL,
    since INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;`,
]
