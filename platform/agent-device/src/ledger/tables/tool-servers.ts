export const TOOL_SERVER_TABLES = `
  CREATE TABLE tool_server (
    name TEXT PRIMARY KEY,
    -- New for each creation, also under the same name.
    instance TEXT NOT NULL UNIQUE,
    authorization_kind INTEGER NOT NULL,
    origin INTEGER NOT NULL,
    owner_type TEXT NOT NULL,
    owner_id TEXT NOT NULL,
    owner_version TEXT NOT NULL,
    enabled INTEGER NOT NULL,
    -- A JSON list of names. Nothing while all tools are allowed.
    allowed_tools TEXT,
    -- Counts the user's changes.
    revision INTEGER NOT NULL,
    credential_revision INTEGER NOT NULL,
    -- Counts whatever changes.
    snapshot_revision INTEGER NOT NULL,
    -- 0 until tools were listed.
    inventory_revision INTEGER NOT NULL,
    -- What the server said last, in JSON.
    inventory TEXT,
    tried_at INTEGER,
    connected_at INTEGER
  ) STRICT, WITHOUT ROWID;

  -- The same change of a server's tools again gets the same answer.
  CREATE TABLE tool_server_change (
    operation TEXT NOT NULL,
    instance TEXT NOT NULL REFERENCES tool_server (instance) ON DELETE CASCADE,
    applied_revision INTEGER NOT NULL,
    PRIMARY KEY (instance, operation)
  ) STRICT, WITHOUT ROWID`
