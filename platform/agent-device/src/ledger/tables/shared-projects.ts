/** Shared projects: those that this device is the home of, and what it keeps of others. */

/** One sharing of a workspace. Whoever shares it again begins another project. */
export interface SharedProjectRow {
  /** Grows with each. */
  number: number
  id: string
  operation: string
  workspace: string
  tenant: string
  /** Whose it is. */
  principal: string
  name: string
  /** Of the protocol's `HostedSharingPhase`. */
  phase: number
  /** An encoded `ProjectWorkspaceScope`. */
  scope: Uint8Array
  /** An encoded `HostedSharingDisclosure`, once there is a review. */
  disclosure: Uint8Array | null
  review_digest: Uint8Array | null
  /** An encoded `WorkspaceHomeBinding`, once the review is confirmed. Members compare it byte by byte. */
  binding: Uint8Array | null
  created_at: number
  ended_at: number | null
}

/** As the relay has told last. Somebody who may read nothing has been a member. */
export interface SharedMemberRow {
  project: string
  principal: string
  name: string
  can_read: number
  can_edit_files: number
  can_start_run: number
}

/** Where a file, a tree or a receipt lies. Projects and replicas each have their own, and see no others. */
export interface SharedContentRow {
  /** A project or a replica. */
  owner: string
  sha256: Uint8Array
  byte_length: number
  /** Many small contents share a file. */
  file: string
  start: number
}

export interface SharedVersionRow {
  owner: string
  revision: number
  tree: Uint8Array
  /** Of the protocol's `WorkspacePublicationSource`, or 0 for the files that were shared at first. */
  source: number
  /** Who has published it. */
  principal: string
  created_at: number
}

/** What became of a publication. */
export interface SharedPublicationRow {
  project: string
  principal: string
  command: string
  request_digest: Uint8Array
  /** Of the protocol's `WorkspacePublicationOutcome`, or 0 when it was stopped for good before it arrived. */
  outcome: number
  /** A content, as is the tree that was proposed. */
  receipt: Uint8Array | null
  candidate: Uint8Array | null
  created_at: number
}

/** The folder in which the agent works on a project. */
export interface SharedCopyRow {
  project: string
  /** Nothing while it is being changed: whoever finds that after a kill copies everything anew. */
  revision: number | null
}

/** That the user has agreed to keep a copy of a project. */
export interface ExecutorConsentRow {
  id: string
  principal: string
  project: string
  /** An encoded `LocalExecutorConsentReview`. */
  review: Uint8Array
  review_digest: Uint8Array
  valid_until: number
  confirmed_at: number
  revoked_at: number | null
}

/** A copy of somebody's project. */
export interface ReplicaRow {
  id: string
  principal: string
  consent: string
  project: string
  /** An encoded `LocalReplicaBinding`. */
  binding: Uint8Array
  generation: number
  /** Of the protocol's `LocalReplicaLifecycle`. */
  lifecycle: number
  /** Of the protocol's `LocalReplicaCollectionPhase`. */
  collection: number
}

/** A folder in which the user changes a version of a replica with other programs. */
export interface WorkspaceEditRow {
  id: string
  replica: string
  /** Of the protocol's `LocalWorkspaceEditPhase`. */
  phase: number
  /** An encoded `WorkspaceSnapshot`. */
  baseline: Uint8Array
  created_at: number
}

/** What such a folder held at one moment. Its contents are those of the replica. */
export interface EditCandidateRow {
  id: string
  edit: string
  /** Of the protocol's `LocalWorkspaceCandidatePhase`. */
  phase: number
  tree: Uint8Array | null
  content_bytes: number
  entries: number
  created_at: number
}

/** A file or folder of this device that a project may read. */
export interface LentResourceRow {
  id: string
  principal: string
  project: string
  place: string
  /** An encoded `LocalDeviceResourceReview`. */
  review: Uint8Array
  review_digest: Uint8Array
  valid_until: number
  confirmed_at: number
  revoked_at: number | null
}

/** Whether the user wants this device to be the home of projects. */
export interface ResidentRow {
  principal: string
  is_enabled: number
  revision: number
}

/** What goes between this device and the services that connect members. */
export const PROJECT_SERVICE_TABLES = `
  CREATE TABLE project_service (
    project TEXT PRIMARY KEY,
    -- The id of its key.
    service TEXT NOT NULL
  ) STRICT, WITHOUT ROWID;

  -- Projects whose end their service hasn't heard of yet.
  CREATE TABLE untold_end (project TEXT PRIMARY KEY) STRICT, WITHOUT ROWID`

export const SHARED_PROJECT_TABLES = `
  CREATE TABLE shared_project (
    number INTEGER PRIMARY KEY,
    id TEXT NOT NULL UNIQUE,
    operation TEXT NOT NULL UNIQUE,
    workspace TEXT NOT NULL,
    tenant TEXT NOT NULL,
    principal TEXT NOT NULL,
    name TEXT NOT NULL,
    phase INTEGER NOT NULL,
    scope BLOB NOT NULL,
    disclosure BLOB,
    review_digest BLOB,
    binding BLOB,
    created_at INTEGER NOT NULL,
    ended_at INTEGER
  ) STRICT;
  CREATE INDEX shared_project_by_workspace ON shared_project (workspace, number);

  CREATE TABLE shared_conversation (
    project TEXT NOT NULL REFERENCES shared_project (id) ON DELETE CASCADE,
    conversation TEXT NOT NULL REFERENCES conversation,
    PRIMARY KEY (project, conversation)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX shared_conversation_by_conversation ON shared_conversation (conversation);

  CREATE TABLE shared_member (
    project TEXT NOT NULL REFERENCES shared_project (id) ON DELETE CASCADE,
    principal TEXT NOT NULL,
    name TEXT NOT NULL,
    can_read INTEGER NOT NULL,
    can_edit_files INTEGER NOT NULL,
    can_start_run INTEGER NOT NULL,
    PRIMARY KEY (project, principal)
  ) STRICT, WITHOUT ROWID;

  CREATE TABLE shared_content (
    owner TEXT NOT NULL,
    sha256 BLOB NOT NULL,
    byte_length INTEGER NOT NULL,
    file TEXT NOT NULL,
    start INTEGER NOT NULL,
    PRIMARY KEY (owner, sha256)
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX shared_content_by_file ON shared_content (owner, file);

  CREATE TABLE shared_version (
    owner TEXT NOT NULL,
    revision INTEGER NOT NULL,
    tree BLOB NOT NULL,
    source INTEGER NOT NULL,
    principal TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    PRIMARY KEY (owner, revision)
  ) STRICT, WITHOUT ROWID;

  CREATE TABLE shared_publication (
    project TEXT NOT NULL REFERENCES shared_project (id) ON DELETE CASCADE,
    principal TEXT NOT NULL,
    command TEXT NOT NULL,
    request_digest BLOB NOT NULL,
    outcome INTEGER NOT NULL,
    receipt BLOB,
    candidate BLOB,
    created_at INTEGER NOT NULL,
    PRIMARY KEY (project, principal, command)
  ) STRICT, WITHOUT ROWID;

  CREATE TABLE shared_copy (
    project TEXT PRIMARY KEY REFERENCES shared_project (id) ON DELETE CASCADE,
    revision INTEGER
  ) STRICT, WITHOUT ROWID;

  CREATE TABLE executor_consent (
    id TEXT PRIMARY KEY,
    principal TEXT NOT NULL,
    project TEXT NOT NULL,
    review BLOB NOT NULL,
    review_digest BLOB NOT NULL,
    valid_until INTEGER NOT NULL,
    confirmed_at INTEGER NOT NULL,
    revoked_at INTEGER
  ) STRICT, WITHOUT ROWID;

  CREATE TABLE replica (
    id TEXT PRIMARY KEY,
    principal TEXT NOT NULL,
    consent TEXT NOT NULL UNIQUE REFERENCES executor_consent,
    project TEXT NOT NULL,
    binding BLOB NOT NULL,
    generation INTEGER NOT NULL,
    lifecycle INTEGER NOT NULL,
    collection INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;

  CREATE TABLE workspace_edit (
    id TEXT PRIMARY KEY,
    replica TEXT NOT NULL REFERENCES replica,
    phase INTEGER NOT NULL,
    baseline BLOB NOT NULL,
    created_at INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX workspace_edit_by_replica ON workspace_edit (replica);

  CREATE TABLE edit_candidate (
    id TEXT PRIMARY KEY,
    edit TEXT NOT NULL REFERENCES workspace_edit ON DELETE CASCADE,
    phase INTEGER NOT NULL,
    tree BLOB,
    content_bytes INTEGER NOT NULL,
    entries INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX edit_candidate_by_edit ON edit_candidate (edit);

  CREATE TABLE lent_resource (
    id TEXT PRIMARY KEY,
    principal TEXT NOT NULL,
    project TEXT NOT NULL,
    place TEXT NOT NULL,
    review BLOB NOT NULL,
    review_digest BLOB NOT NULL,
    valid_until INTEGER NOT NULL,
    confirmed_at INTEGER NOT NULL,
    revoked_at INTEGER
  ) STRICT, WITHOUT ROWID;

  CREATE TABLE resident (
    principal TEXT PRIMARY KEY,
    is_enabled INTEGER NOT NULL,
    revision INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID`
