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

export const GOAL_TABLES = `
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
  CREATE INDEX goal_to_wake ON goal (wake_at) WHERE wake_at IS NOT NULL`
