import type { DatabaseSync } from 'node:sqlite'
import { SHARED_PROJECT_TABLES } from './project-tables.ts'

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
  revision: number
  changed_at: number
  described_at: number
  active_revision: number
  active_at: number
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
  branch: string
  /** The record that took it back. */
  retracted_seq: number | null
  activity: string
  /** Repeated runs share it. A run without a message has an id here that no record names. */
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

/** A branch that was forked. The first one of each conversation has no row, and the conversation's id. */
export interface BranchRow {
  id: string
  conversation: string
  parent: string
  fork_seq: number
  fork_record: string
  summary: string | null
  created_by: string
  created_seq: number
  created_at: number
}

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
  version: number
  content: string
  dependencies: string
  run: string
  invocation: string | null
  committed_by: string
  committed_seq: number
  committed_at: number
}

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
  committed_version: string | null
}

export interface GoalRow {
  id: string
  conversation: string
  /** Of the protocol's `StandingGoalStatus`. */
  status: number
  /** Of the protocol's `StandingGoalPursuitStatus`. */
  pursuit_status: number
  wake_at: number | null
  state: Uint8Array
}

export interface AutomationRow {
  id: string
  /** Raised by the user's changes alone, so that a run doesn't get in the way of somebody who edits. */
  revision: number
  /** Of the protocol's `AutomationGoalStatus`. */
  status: number
  definition: Uint8Array
  created_at: number
  updated_at: number
  last_run_at: number | null
  /** Set exactly while it is active. */
  next_run_at: number | null
}

/** One time at which an automation is or was due. */
export interface OccurrenceRow {
  /** Grows with each. */
  number: number
  /** Also of the message that begins its run. */
  id: string
  automation: string
  /** Of the protocol's `AutomationOccurrenceStatus`. */
  status: number
  scheduled_at: number
  /** When it may be handed out, perhaps for another try. */
  available_at: number
  /** Of whoever has it in hand at the moment. */
  claim_token: string | null
  worker: string | null
  lease_until: number | null
  /** How often it has been handed out. */
  attempt: number
  /** That it was first handed out with. The same commands follow from it at each attempt. */
  definition: Uint8Array | null
  conversation: string | null
  run: string | null
  error: string | null
  created_at: number
  updated_at: number
}

/** What the agent has learned, or has been told to remember. */
export interface ExperienceRow {
  /** Grows with each. */
  number: number
  id: string
  dream: string | null
  /** Of the protocol's `ExperienceKind`. */
  kind: number
  /** Of the protocol's `LearningGraphNodeState`. A candidate waits for the user. */
  state: number
  /** Of what the user has told the agent to remember: the same key again replaces it. */
  fact_key: string | null
  version: number
  claim: string
  created_at: number
  learned_at: number | null
  changed_at: number
  uses: number
  successes: number
  failures: number
  last_used_at: number | null
}

/** A look back on finished runs. */
export interface DreamRow {
  id: string
  /** Of the protocol's `DreamState`. */
  state: number
  retries: number
  /** Which request of the user's it answers, or 0. */
  generation: number
  route: Uint8Array
  effort: string
  /** A JSON list of runs. */
  sources: string
  /** Where the runs that wait for the next dream begin, by their `ended_revision`. */
  looked_until: number
  created_at: number
  completed_at: number | null
  /** Set exactly while it is pending. */
  next_action_at: number | null
}

export interface DreamRequestRow {
  /** Grows with each, from 1 on. */
  generation: number
  id: string
  profile_revision: number
  requested_at: number
  expires_at: number
}

export interface GrowthProfileRow {
  id: string
  revision: number
  settings: string
  created_at: number
  updated_at: number
}

/** A bot on a messaging platform, by which people write to the agent. */
export interface ChannelAccountRow {
  id: string
  /** Whose it is. */
  principal: string
  region: 'feishu' | 'lark'
  /** Its App ID. */
  app: string
  name: string
  status: 'active' | 'paused' | 'revoked'
  revision: number
  created_at: number
  updated_at: number
}

/** Somebody who has written to an account. */
export interface ChannelSenderRow {
  id: string
  account: string
  /** In the words of the platform. */
  sender: string
  name: string
  created_at: number
  wrote_at: number
  /** When they were last told that they have to wait, or 0. */
  told_at: number
  /** When the user has let them in. */
  claimed_at: number | null
}

/** Which conversation a chat belongs to. */
export interface ChannelThreadRow {
  id: string
  account: string
  /** A chat, or a topic in it, in the words of the platform. */
  thread: string
  conversation: string
  created_at: number
}

/** What somebody has written. Its words are the conversation's once they were handed to it. */
export interface ChannelMessageRow {
  /** Grows with each. */
  number: number
  /** Also of the message in the conversation. */
  id: string
  account: string
  /** In the words of the platform. */
  message: string
  sender: string
  thread: string
  in_group: number
  sent_at: number
  text: string
  /** A JSON list of {id, name}. */
  files: string
  received_at: number
  /** How often its files couldn't be fetched, and when the next try is due. */
  tries: number
  try_at: number
  handed_at: number | null
  has_asked: number
}

/** What is still to be sent to a chat, or couldn't be. */
export interface ChannelAnswerRow {
  /** By which the platform knows repetitions. */
  id: string
  account: string
  thread: string
  /** The message that it answers, in the words of the platform. */
  reply_to: string
  /** Either the run that has ended, or a `ChatLine`. */
  run: string | null
  line: string | null
  created_at: number
  tries: number
  try_at: number
  given_up_at: number | null
}

export interface ModelWindowRow {
  model: string
  max_tokens: number | null
  bytes_per_token: number | null
  learned_at: number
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

  `ALTER TABLE conversation ADD COLUMN branch TEXT NOT NULL DEFAULT '';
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
  CREATE INDEX branch_in_order ON branch (conversation, created_seq);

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
  ) STRICT, WITHOUT ROWID;

  CREATE TABLE goal (
    id TEXT PRIMARY KEY,
    conversation TEXT NOT NULL REFERENCES conversation,
    status INTEGER NOT NULL,
    -- 0 before the first attempt.
    pursuit_status INTEGER NOT NULL,
    -- When something is to be done about it, if no run says so.
    wake_at INTEGER,
    -- The whole, as the protocol tells it.
    state BLOB NOT NULL
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX goal_by_conversation ON goal (conversation);
  -- Drafts, and those that are active or paused.
  CREATE UNIQUE INDEX unfinished_goal ON goal (conversation) WHERE status IN (1, 2, 3);
  CREATE INDEX goal_to_wake ON goal (wake_at) WHERE wake_at IS NOT NULL;

  -- What a model at its address has taught about how much it can be told.
  CREATE TABLE model_window (
    model TEXT PRIMARY KEY,
    max_tokens INTEGER,
    bytes_per_token REAL,
    learned_at INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;`,

  // The versions of its artifact tell when a file has changed.
  'ALTER TABLE own_file DROP COLUMN changed_seq',

  `CREATE TABLE automation (
    id TEXT PRIMARY KEY,
    revision INTEGER NOT NULL,
    status INTEGER NOT NULL,
    definition BLOB NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    last_run_at INTEGER,
    next_run_at INTEGER
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX automation_to_run ON automation (next_run_at) WHERE next_run_at IS NOT NULL;

  -- They outlive their automation, since runs go on.
  CREATE TABLE occurrence (
    number INTEGER PRIMARY KEY,
    id TEXT NOT NULL UNIQUE,
    automation TEXT NOT NULL,
    status INTEGER NOT NULL,
    scheduled_at INTEGER NOT NULL,
    available_at INTEGER NOT NULL,
    claim_token TEXT,
    worker TEXT,
    lease_until INTEGER,
    attempt INTEGER NOT NULL,
    definition BLOB,
    conversation TEXT REFERENCES conversation,
    run TEXT REFERENCES run,
    error TEXT,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX occurrence_by_automation ON occurrence (automation, updated_at);
  CREATE INDEX occurrence_by_run ON occurrence (run) WHERE run IS NOT NULL;
  -- Those that wait, are in hand, or run.
  CREATE INDEX open_occurrence ON occurrence (status, available_at) WHERE status IN (1, 2, 3);`,

  `-- One at most: that of the only agent, once the user has saved it.
  CREATE TABLE growth_profile (
    id TEXT PRIMARY KEY,
    revision INTEGER NOT NULL,
    settings TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;

  CREATE TABLE dream_request (
    generation INTEGER PRIMARY KEY,
    id TEXT NOT NULL UNIQUE,
    profile_revision INTEGER NOT NULL,
    requested_at INTEGER NOT NULL,
    expires_at INTEGER NOT NULL
  ) STRICT;

  CREATE TABLE dream (
    id TEXT PRIMARY KEY,
    state INTEGER NOT NULL,
    retries INTEGER NOT NULL,
    generation INTEGER NOT NULL,
    route BLOB NOT NULL,
    effort TEXT NOT NULL,
    sources TEXT NOT NULL,
    looked_until INTEGER NOT NULL,
    created_at INTEGER NOT NULL,
    completed_at INTEGER,
    next_action_at INTEGER
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX dream_in_order ON dream (created_at, id);
  -- Those that were completed, and whose message stands. With all of these columns nobody has to look into the table.
  CREATE INDEX answer_by_end ON run (ended_revision, kind, status, retracted_seq)
    WHERE kind = 'answer' AND status = 5 AND retracted_seq IS NULL;

  CREATE TABLE experience (
    number INTEGER PRIMARY KEY,
    id TEXT NOT NULL UNIQUE,
    dream TEXT REFERENCES dream,
    kind INTEGER NOT NULL,
    state INTEGER NOT NULL,
    fact_key TEXT,
    version INTEGER NOT NULL,
    -- A JSON document, see "ClaimDocument".
    claim TEXT NOT NULL REFERENCES content,
    created_at INTEGER NOT NULL,
    learned_at INTEGER,
    changed_at INTEGER NOT NULL,
    uses INTEGER NOT NULL,
    successes INTEGER NOT NULL,
    failures INTEGER NOT NULL,
    last_used_at INTEGER
  ) STRICT;
  CREATE INDEX experience_by_state ON experience (state, number);
  CREATE INDEX experience_by_dream ON experience (dream) WHERE dream IS NOT NULL;

  CREATE TABLE experience_evidence (
    experience INTEGER NOT NULL REFERENCES experience,
    run TEXT NOT NULL REFERENCES run,
    PRIMARY KEY (experience, run)
  ) STRICT, WITHOUT ROWID;

  -- What a run has been told of.
  CREATE TABLE experience_use (
    run TEXT NOT NULL REFERENCES run,
    experience INTEGER NOT NULL REFERENCES experience,
    -- See "UseOutcome". Nothing for a fact, which each new conversation is told: that isn't counted.
    outcome INTEGER,
    PRIMARY KEY (run, experience)
  ) STRICT, WITHOUT ROWID;

  -- Those that have succeeded after they were told of experiences.
  CREATE TABLE helped_run (
    run TEXT PRIMARY KEY REFERENCES run,
    ended_at INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;
  CREATE INDEX helped_run_by_end ON helped_run (ended_at);

  -- The same decision under the same key again gets the same receipt.
  CREATE TABLE learning_decision (
    key TEXT PRIMARY KEY,
    subject TEXT NOT NULL,
    receipt BLOB NOT NULL
  ) STRICT, WITHOUT ROWID;`,

  `CREATE TABLE tool_server (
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
  ) STRICT, WITHOUT ROWID;`,

  `CREATE TABLE skill (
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
  ) STRICT;`,

  `-- Bots on messaging platforms, by which people write to the agent. Their secrets lie in the vault.
  CREATE TABLE channel_account (
    id TEXT PRIMARY KEY,
    principal TEXT NOT NULL,
    region TEXT NOT NULL,
    app TEXT NOT NULL,
    name TEXT NOT NULL,
    status TEXT NOT NULL,
    revision INTEGER NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  ) STRICT, WITHOUT ROWID;
  -- Two accounts of one app would each get half of its messages.
  CREATE UNIQUE INDEX living_channel_account ON channel_account (principal, app) WHERE status <> 'revoked';

  CREATE TABLE channel_sender (
    id TEXT PRIMARY KEY,
    account TEXT NOT NULL REFERENCES channel_account ON DELETE CASCADE,
    sender TEXT NOT NULL,
    name TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    wrote_at INTEGER NOT NULL,
    -- When they were last told that they have to wait.
    told_at INTEGER NOT NULL,
    -- When the user has let them in.
    claimed_at INTEGER,
    UNIQUE (account, sender)
  ) STRICT, WITHOUT ROWID;

  -- Which conversation a chat belongs to.
  CREATE TABLE channel_thread (
    id TEXT PRIMARY KEY,
    account TEXT NOT NULL REFERENCES channel_account ON DELETE CASCADE,
    thread TEXT NOT NULL,
    conversation TEXT NOT NULL REFERENCES conversation,
    created_at INTEGER NOT NULL,
    UNIQUE (account, thread)
  ) STRICT, WITHOUT ROWID;

  -- They stay, so that none reaches the agent twice. Their words are the conversation's once they were handed to it.
  CREATE TABLE channel_message (
    number INTEGER PRIMARY KEY,
    -- Also of the message in the conversation.
    id TEXT NOT NULL UNIQUE,
    account TEXT NOT NULL,
    message TEXT NOT NULL,
    sender TEXT NOT NULL REFERENCES channel_sender ON DELETE CASCADE,
    thread TEXT NOT NULL,
    in_group INTEGER NOT NULL,
    sent_at INTEGER NOT NULL,
    text TEXT NOT NULL,
    -- JSON.
    files TEXT NOT NULL,
    received_at INTEGER NOT NULL,
    tries INTEGER NOT NULL,
    try_at INTEGER NOT NULL,
    handed_at INTEGER,
    -- Whether its sender was told that the user has to decide something.
    has_asked INTEGER NOT NULL,
    UNIQUE (account, message)
  ) STRICT;
  CREATE INDEX channel_message_by_sender ON channel_message (sender, handed_at, sent_at);

  -- What is still to be sent, and what couldn't be.
  CREATE TABLE channel_answer (
    id TEXT PRIMARY KEY,
    account TEXT NOT NULL REFERENCES channel_account ON DELETE CASCADE,
    thread TEXT NOT NULL,
    -- A message, in the words of the platform.
    reply_to TEXT NOT NULL,
    -- Either the run that has ended, or one of the device's own lines.
    run TEXT REFERENCES run,
    line TEXT,
    created_at INTEGER NOT NULL,
    tries INTEGER NOT NULL,
    try_at INTEGER NOT NULL,
    given_up_at INTEGER
  ) STRICT, WITHOUT ROWID;`,

  SHARED_PROJECT_TABLES,
  'ALTER TABLE edit_candidate ADD COLUMN created_at INTEGER NOT NULL DEFAULT 0',
]
