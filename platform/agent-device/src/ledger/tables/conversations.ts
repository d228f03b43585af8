/**
 * Declares the SQLite tables for conversations and the work done in them, with the shapes of their
 * rows. The record table is a numbered log for each conversation; runs, interactions and outputs
 * keep their current state in rows of their own and point into that log by seq. The SQL comes in
 * steps: BRANCH_TABLES alters tables that CONVERSATION_TABLES creates, so it must run after it and
 * only once. ConversationRow and RunRow describe their tables as they are after both.
 */
export interface ConversationRow {
  id: string
  tenant: string
  principal: string
  /** Of the protocol's `ConversationKind`. */
  kind: number
  workspace: string | null
  /** The one that is shown and goes on. */
  branch: string
  title: string
  user_participant: string
  agent_participant: string
  created_at: number
  archived_at: number | null
  head: number
  head_at: number
  binding_seq: number
  /**
   * Unique over all conversations, not just within one. With two of them at 7 and 8, a change to
   * the first can't take 8 and needs a number that no row has.
   */
  revision: number
  changed_at: number
  described_at: number
  active_revision: number
  /**
   * The index on it runs from newest to oldest and then by id, so that conversations with equal
   * times still have a fixed order to page through.
   */
  active_at: number
}

/** A branch that was forked. The first one of each conversation has no row, and the conversation's id. */
export interface BranchRow {
  id: string
  conversation: string
  /**
   * For a fork of the first branch this is the conversation's id, which has no row in the branch
   * table. That is why the column has no foreign key, and why a join on it must allow for no
   * match.
   */
  parent: string
  /**
   * Compared with message_seq, not first_seq. With 40 here, the parent's runs for messages at 12
   * and 40 belong to the fork and one for 41 doesn't. A repeat that starts at 50 for the message
   * at 12 still counts.
   */
  fork_seq: number
  fork_record: string
  /**
   * The id of a content row, or null when there is none.
   */
  summary: string | null
  created_by: string
  created_seq: number
  created_at: number
}

/** What a run is for: to answer the user, to do a part of another run, to go on with a goal, or to judge one. */
export type RunKind = 'answer' | 'delegation' | 'pursuit' | 'evaluation'

export interface RunRow {
  id: string
  conversation: string
  kind: RunKind
  /** The run that has begun this one, and by which of its calls. */
  parent: string | null
  invocation: string | null
  /** A sub-agent takes part in the conversation under an id of its own. */
  participant: string | null
  /** What to do, where that is no message of the user's. */
  objective: string | null
  /**
   * The conversation's id for runs on the first branch, so it can't be looked up in the branch
   * table in every case.
   */
  branch: string
  /** The record that took it back. */
  retracted_seq: number | null
  activity: string
  /** Repeated runs share it. A run without a message has an id here that no record names. */
  message: string
  /**
   * A message accepted at 10 and run again from 30 on gives two rows that share message_seq 10 but
   * differ in first_seq. Order runs by first_seq, as run_in_order does.
   */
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
  /**
   * Test it against null, not for truthiness: 0 means that the run is due now, while null means
   * that nothing shall wake it. The index run_to_wake leaves out the nulls and puts 0 first.
   */
  wake_at: number | null
  /** Of the protocol's `ErrorCode`. */
  error_code: number
  error_passes: number
  /**
   * Null marks the run as open. Setting it moves the row from the index open_run to run_by_end, so
   * a query must state the same null condition to make use of either.
   */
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
  /**
   * Once this is set, the row drops out of open_interaction, which sorts by expires_at. A search
   * for expired requests then passes over the settled ones, however many there are.
   */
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
  /**
   * A number and not a boolean, as SQLite has no such column type.
   */
  done: number
  content: string | null
}

export interface ModelWindowRow {
  model: string
  max_tokens: number | null
  /**
   * May be a fraction, and either of the two measures can be null without the other. Where both
   * are known they give a size in bytes: 1000 tokens at 3.5 bytes each make 3500.
   */
  bytes_per_token: number | null
  learned_at: number
  longest_bytes: number
}

/**
 * Foreign keys may name tables that come further down, since SQLite looks for the parent when rows
 * are written, not when the table is created. The primary key of command lets a tenant's key be
 * used once per operation, with the ack kept beside it. Records are stored in the order of
 * conversation and seq, so a stretch of the log is read in one pass; event_by_run serves only
 * queries that ask for is_frame = 0. Equal bytes under two media types are two rows of content.
 */
export const CONVERSATION_TABLES = `
  CREATE TABLE command (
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
  ) STRICT`

/**
 * SQLite adds a NOT NULL column to a table only with a default that isn't null, so each branch
 * column gets one and the UPDATE after it fills in the real value: conversation c1 and its runs
 * all get branch c1. Later inserts must name the branch themselves, or they keep the default. Runs
 * that exist already become answers without a parent.
 */
export const BRANCH_TABLES = `
  ALTER TABLE conversation ADD COLUMN branch TEXT NOT NULL DEFAULT '';
  UPDATE conversation SET branch = id;

  ALTER TABLE run ADD COLUMN kind TEXT NOT NULL DEFAULT 'answer';
  ALTER TABLE run ADD COLUMN parent TEXT REFERENCES run;
  ALTER TABLE run ADD COLUMN invocation TEXT;
  ALTER TABLE run ADD COLUMN participant TEXT;
  ALTER TABLE run ADD COLUMN objective TEXT REFERENCES content;
  ALTER TABLE run ADD COLUMN branch TEXT NOT NULL DEFAULT '';
  ALTER TABLE run ADD COLUMN retracted_seq INTEGER;
  UPDATE run SET branch = conversation;
  CREATE INDEX run_by_parent ON run (parent) WHERE parent IS NOT NULL;

  CREATE TABLE branch (
    id TEXT PRIMARY KEY,
    conversation TEXT NOT NULL REFERENCES conversation,
    parent TEXT NOT NULL,
    -- It goes on from the runs of its parent that have no later "message_seq".
    fork_seq INTEGER NOT NULL,
    fork_record TEXT NOT NULL,
    summary TEXT REFERENCES content,
    created_by TEXT NOT NULL,
    created_seq INTEGER NOT NULL,
    created_at INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX branch_in_order ON branch (conversation, created_seq)`

/**
 * One row for each model, so learning something new means updating or replacing the row. Both
 * measures may be null, which lets one be stored before the other is known.
 */
export const MODEL_WINDOW_TABLE = `
  -- What a model at its address has taught about how much it can be told.
  CREATE TABLE model_window (
    model TEXT PRIMARY KEY,
    max_tokens INTEGER,
    bytes_per_token REAL,
    learned_at INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID`
