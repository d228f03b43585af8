import type { DatabaseSync } from 'node:sqlite'

/** Brings a ledger of any earlier version to this one. */
export function migrate(database: DatabaseSync): void {
  const { user_version: version } = database.prepare('PRAGMA user_version').get() as { user_version: number }
  if (version > MIGRATIONS.length) throw new Error(`The ledger has version ${version}, which is newer than this device`)
  MIGRATIONS.slice(version).forEach((migration, index) => {
    database.exec(`BEGIN IMMEDIATE; ${migration}; PRAGMA user_version = ${version + index + 1}; COMMIT`)
  })
}

export interface ConversationRow {
  id: string
  tenant: string
  principal: string
  /** Of the protocol's `ConversationKind`. */
  kind: number
  workspace: string | null
  title: string
  user_participant: string
  agent_participant: string
  created_at: number
  archived_at: number | null
  head: number
  head_at: number
  binding_seq: number
  revision: number
  changed_at: number
  described_at: number
  active_revision: number
  active_at: number
}

export interface RunRow {
  id: string
  conversation: string
  activity: string
  message: string
  message_seq: number
  first_seq: number
  records: number
  request: Uint8Array
  correlation: string
  /** Of the protocol's `RunStatus`. */
  status: number
  attempt: number
  /** Of the protocol's `RunWaitReason`. */
  wait_reason: number
  wake_at: number | null
  /** Of the protocol's `ErrorCode`. */
  error_code: number
  error_passes: number
  ended_revision: number | null
}

export interface InteractionRow {
  id: string
  run: string
  invocation: string
  /** Of the protocol's `InteractionKind`. */
  kind: number
  /** Of the protocol's `InteractionStatus`. */
  status: number
  requested_seq: number
  requested_revision: number
  expires_at: number
  settled_seq: number | null
}

export interface OutputRow {
  id: string
  run: string
  message: string
  invocation: string | null
  /** Of the protocol's `OutputChannel`. */
  channel: number
  first_seq: number
  first_at: number
  last_seq: number
  next_frame: number
  next_byte: number
  done: number
  content: string | null
}

/**
 * Carried out once each, in this order: none that has been shipped may change. Records are the truth and never change.
 * The rows beside them follow from the records, and say where to find what.
 */
const MIGRATIONS: readonly string[] = [
  `CREATE TABLE command (
    tenant TEXT NOT NULL,
    operation TEXT NOT NULL,
    key TEXT NOT NULL,
    identity BLOB NOT NULL,
    ack BLOB NOT NULL,
    PRIMARY KEY (tenant, operation, key)
  ) STRICT, WITHOUT ROWID;

  CREATE TABLE conversation (
    id TEXT PRIMARY KEY,
    tenant TEXT NOT NULL,
    principal TEXT NOT NULL,
    kind INTEGER NOT NULL,
    workspace TEXT,
    title TEXT NOT NULL,
    user_participant TEXT NOT NULL,
    agent_participant TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    archived_at INTEGER,
    head INTEGER NOT NULL,
    head_at INTEGER NOT NULL,
    -- The last record that changed what earlier ones mean. Commands must come from somebody who has seen it.
    binding_seq INTEGER NOT NULL,
    -- Positions in the catalog, which all conversations share.
    revision INTEGER NOT NULL UNIQUE,
    changed_at INTEGER NOT NULL,
    described_at INTEGER NOT NULL,
    active_revision INTEGER NOT NULL,
    active_at INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX conversation_by_activity ON conversation (active_at DESC, id);
  CREATE INDEX conversation_by_change ON conversation (changed_at DESC, id);
  CREATE INDEX conversation_by_workspace ON conversation (workspace);

  CREATE TABLE record (
    conversation TEXT NOT NULL REFERENCES conversation,
    seq INTEGER NOT NULL,
    run TEXT,
    is_frame INTEGER NOT NULL,
    bytes BLOB NOT NULL,
    PRIMARY KEY (conversation, seq)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX event_by_run ON record (run, conversation, seq) WHERE is_frame = 0;

  CREATE TABLE run (
    id TEXT PRIMARY KEY,
    conversation TEXT NOT NULL REFERENCES conversation,
    activity TEXT NOT NULL,
    message TEXT NOT NULL,
    -- Where the message was accepted: for a repeated run in front of the run itself.
    message_seq INTEGER NOT NULL,
    first_seq INTEGER NOT NULL,
    records INTEGER NOT NULL,
    -- What the user has asked for besides the message.
    request BLOB NOT NULL,
    correlation TEXT NOT NULL,
    status INTEGER NOT NULL,
    attempt INTEGER NOT NULL,
    wait_reason INTEGER NOT NULL,
    -- When the agent shall go on with it, 0 for at once. Nothing while it works, or waits for the user.
    wake_at INTEGER,
    error_code INTEGER NOT NULL,
    error_passes INTEGER NOT NULL,
    ended_revision INTEGER
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX run_in_order ON run (conversation, first_seq);
  CREATE INDEX run_by_message ON run (message);
  CREATE INDEX run_by_end ON run (conversation, ended_revision) WHERE ended_revision IS NOT NULL;
  CREATE INDEX open_run ON run (conversation, first_seq) WHERE ended_revision IS NULL;
  CREATE INDEX run_to_wake ON run (wake_at) WHERE wake_at IS NOT NULL;

  CREATE TABLE interaction (
    id TEXT PRIMARY KEY,
    run TEXT NOT NULL REFERENCES run,
    invocation TEXT NOT NULL,
    kind INTEGER NOT NULL,
    status INTEGER NOT NULL,
    requested_seq INTEGER NOT NULL,
    requested_revision INTEGER NOT NULL,
    expires_at INTEGER NOT NULL,
    settled_seq INTEGER
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX interaction_by_run ON interaction (run);
  CREATE INDEX open_interaction ON interaction (expires_at) WHERE settled_seq IS NULL;

  CREATE TABLE output (
    id TEXT PRIMARY KEY,
    run TEXT NOT NULL REFERENCES run,
    message TEXT NOT NULL,
    invocation TEXT,
    channel INTEGER NOT NULL,
    first_seq INTEGER NOT NULL,
    first_at INTEGER NOT NULL,
    last_seq INTEGER NOT NULL,
    next_frame INTEGER NOT NULL,
    next_byte INTEGER NOT NULL,
    done INTEGER NOT NULL,
    content TEXT REFERENCES content
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX output_by_run ON output (run, first_seq);

  -- Without bytes it lies in a file that is named by the digest.
  CREATE TABLE content (
    id TEXT PRIMARY KEY,
    sha256 BLOB NOT NULL,
    media_type TEXT NOT NULL,
    byte_length INTEGER NOT NULL,
    bytes BLOB,
    UNIQUE (sha256, media_type)
  ) STRICT;

  CREATE TABLE seen (
    principal TEXT NOT NULL,
    conversation TEXT NOT NULL REFERENCES conversation,
    revision INTEGER NOT NULL,
    PRIMARY KEY (principal, conversation)
  ) STRICT, WITHOUT ROWID;

  -- The last way to each model, for runs that nobody is there to send one with.
  CREATE TABLE model_route (
    model TEXT NOT NULL,
    connection TEXT NOT NULL,
    route BLOB NOT NULL,
    used_at INTEGER NOT NULL,
    PRIMARY KEY (model, connection)
  ) STRICT, WITHOUT ROWID;

  -- What the agent remembers of a run or a conversation besides the records.
  CREATE TABLE note (
    owner TEXT NOT NULL,
    name TEXT NOT NULL,
    value TEXT NOT NULL,
    PRIMARY KEY (owner, name)
  ) STRICT;`,
]
