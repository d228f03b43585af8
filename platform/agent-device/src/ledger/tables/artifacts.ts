/**
 * Declares the SQLite tables for what the agent has published, with the shapes of their rows. An
 * artifact has numbered versions whose bodies lie in the content table; an own file puts a name on
 * one artifact, and a file edit starts from one of its versions and may end with a new one. Shapes
 * and SQL are matched by hand, so a change to a column has to be made in both.
 */
export interface ArtifactRow {
  id: string
  conversation: string
  /** Of the protocol's `ArtifactKind`. */
  kind: number
  title: string
  path: string | null
  created_seq: number
  created_at: number
}

export interface ArtifactVersionRow {
  id: string
  artifact: string
  /**
   * Unique within its artifact: if two writers both take 4 as the next number, the second insert
   * fails.
   */
  version: number
  /**
   * The id of a content row, not the text itself.
   */
  content: string
  dependencies: string
  run: string
  invocation: string | null
  committed_by: string
  committed_seq: number
  committed_at: number
}

/**
 * One artifact backs at most one file, but names may repeat within a conversation, as
 * own_file_by_name isn't unique.
 */
export interface OwnFileRow {
  id: string
  conversation: string
  artifact: string
  name: string
}

export interface FileEditRow {
  id: string
  file: string
  base_version: number
  /** Of the protocol's `FileEditState`. */
  state: number
  revision: number
  next_sequence: number
  checkpoint: string
  format: string
  expires_at: number
  /**
   * An id of artifact_version, whereas base_version is a plain number.
   */
  committed_version: string | null
}

/**
 * The last statement has no semicolon, so SQL that is appended needs one in front.
 */
export const ARTIFACT_TABLES = `
  -- What the agent has made to stay. Who sees which version follows from the runs that made them.
  CREATE TABLE artifact (
    id TEXT PRIMARY KEY,
    conversation TEXT NOT NULL REFERENCES conversation,
    kind INTEGER NOT NULL,
    title TEXT NOT NULL,
    -- Of the file in the conversation's folder that it was published from.
    path TEXT,
    created_seq INTEGER NOT NULL,
    created_at INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX artifact_in_order ON artifact (conversation, created_seq);

  CREATE TABLE artifact_version (
    id TEXT PRIMARY KEY,
    artifact TEXT NOT NULL REFERENCES artifact,
    version INTEGER NOT NULL,
    content TEXT NOT NULL REFERENCES content,
    -- A JSON list of content ids.
    dependencies TEXT NOT NULL,
    -- A version that the user has saved has the run of the one that it goes back to, and no invocation.
    run TEXT REFERENCES run,
    invocation TEXT,
    committed_by TEXT NOT NULL,
    committed_seq INTEGER NOT NULL,
    committed_at INTEGER NOT NULL,
    UNIQUE (artifact, version)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX artifact_version_by_run ON artifact_version (run) WHERE run IS NOT NULL;

  -- Files of conversations without a folder. The artifact holds what is in them.
  CREATE TABLE own_file (
    id TEXT PRIMARY KEY,
    conversation TEXT NOT NULL REFERENCES conversation,
    artifact TEXT NOT NULL UNIQUE REFERENCES artifact,
    name TEXT NOT NULL,
    changed_seq INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX own_file_by_name ON own_file (conversation, name);

  -- Replies to the commands of an edit are kept with those to all others.
  CREATE TABLE file_edit (
    id TEXT PRIMARY KEY,
    file TEXT NOT NULL REFERENCES own_file,
    base_version INTEGER NOT NULL,
    state INTEGER NOT NULL,
    revision INTEGER NOT NULL,
    next_sequence INTEGER NOT NULL,
    checkpoint TEXT NOT NULL REFERENCES content,
    format TEXT NOT NULL,
    expires_at INTEGER NOT NULL,
    committed_version TEXT REFERENCES artifact_version
  ) STRICT, WITHOUT ROWID`
