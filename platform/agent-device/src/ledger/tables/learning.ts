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

export const LEARNING_TABLES = `
  -- One at most: that of the only agent, once the user has saved it.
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
  ) STRICT, WITHOUT ROWID`
