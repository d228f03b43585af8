export const SKILL_TABLES = `
  CREATE TABLE skill (
    id TEXT PRIMARY KEY,
    key TEXT NOT NULL UNIQUE,
    origin INTEGER NOT NULL,
    trust INTEGER NOT NULL,
    -- The present one.
    version INTEGER NOT NULL,
    pointer_version INTEGER NOT NULL,
    installed INTEGER NOT NULL,
    enabled INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;

  -- All that there were: runs name them. Their files lie in folders.
  CREATE TABLE skill_version (
    id TEXT PRIMARY KEY,
    skill TEXT NOT NULL REFERENCES skill ON DELETE CASCADE,
    version INTEGER NOT NULL,
    payload_sha256 TEXT NOT NULL,
    -- JSON, see "SkillWords" and "KeptResource".
    words TEXT NOT NULL,
    resources TEXT NOT NULL,
    instructions TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    UNIQUE (skill, version)
  ) STRICT;

  -- What the agent has written, until the user takes it over.
  CREATE TABLE skill_preview (
    id TEXT PRIMARY KEY,
    key TEXT NOT NULL,
    -- The skill that it changes, which may be gone, and the version that it began from.
    target TEXT,
    baseline TEXT,
    revision INTEGER NOT NULL,
    archive TEXT NOT NULL REFERENCES content,
    payload_sha256 TEXT NOT NULL,
    report TEXT NOT NULL REFERENCES content,
    passed INTEGER NOT NULL,
    status INTEGER NOT NULL,
    resources TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT;

  -- The same command to take over a preview again gets the same answer.
  CREATE TABLE skill_commit (
    key TEXT PRIMARY KEY,
    subject TEXT NOT NULL,
    answer BLOB NOT NULL
  ) STRICT`
