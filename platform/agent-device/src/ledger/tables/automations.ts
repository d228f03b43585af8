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
  /** 1 when the user has begun it, who may do so at any time. */
  is_by_hand: number
}

export const AUTOMATION_TABLES = `
  CREATE TABLE automation (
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
  CREATE INDEX open_occurrence ON occurrence (status, available_at) WHERE status IN (1, 2, 3)`
