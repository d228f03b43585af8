import type { DatabaseSync } from 'node:sqlite'
import { ARTIFACT_TABLES } from './artifacts.ts'
import { AUTOMATION_TABLES } from './automations.ts'
import { CHANNEL_TABLES } from './channels.ts'
import { BRANCH_TABLES, CONVERSATION_TABLES, MODEL_WINDOW_TABLE } from './conversations.ts'
import { GOAL_TABLES } from './goals.ts'
import { LEARNING_TABLES } from './learning.ts'
import { PRESENTATION_TABLES } from './presentations.ts'
import { PROJECT_SERVICE_TABLES, SHARED_PROJECT_TABLES } from './shared-projects.ts'
import { LEDGER_VERSION } from '../../../wire/ledger-version.ts'
import { SKILL_TABLES } from './skills.ts'
import { TOOL_SERVER_TABLES } from './tool-servers.ts'

/** Brings a ledger of any earlier version to this one, or only so far. */
export function migrate(database: DatabaseSync, wanted: number = LEDGER_VERSION): void {
  const { user_version: version } = database.prepare('PRAGMA user_version').get() as { user_version: number }
  const newest = Math.max(version, wanted)
  if (newest > LEDGER_VERSION) throw new Error(`The ledger has version ${newest}, which is newer than this device`)
  if (version >= wanted) return
  // Together: each commit waits for the disk, and a new ledger needs them all.
  const missing = MIGRATIONS.slice(version, wanted).join(';')
  database.exec(`BEGIN IMMEDIATE; ${missing}; PRAGMA user_version = ${wanted}; COMMIT`)
}

/**
 * Carried out once each, in this order: none that has been shipped may change. Records are the truth and never change.
 * The rows beside them follow from the records, and say where to find what.
 */
const MIGRATIONS = [
  CONVERSATION_TABLES,
  [BRANCH_TABLES, ARTIFACT_TABLES, GOAL_TABLES, MODEL_WINDOW_TABLE].join(';'),
  // The versions of its artifact tell when a file has changed.
  'ALTER TABLE own_file DROP COLUMN changed_seq',
  AUTOMATION_TABLES,
  LEARNING_TABLES,
  TOOL_SERVER_TABLES,
  SKILL_TABLES,
  CHANNEL_TABLES,
  SHARED_PROJECT_TABLES,
  'ALTER TABLE edit_candidate ADD COLUMN created_at INTEGER NOT NULL DEFAULT 0',
  'ALTER TABLE model_window ADD COLUMN has_called INTEGER NOT NULL DEFAULT 0',
  'ALTER TABLE occurrence ADD COLUMN is_by_hand INTEGER NOT NULL DEFAULT 0',
  PROJECT_SERVICE_TABLES,
  PRESENTATION_TABLES,
  // There are few, and somebody looks for them all the time.
  `CREATE INDEX archived_by_change ON conversation (changed_at DESC, id) WHERE archived_at IS NOT NULL;
   CREATE INDEX archived_by_activity ON conversation (active_at DESC, id) WHERE archived_at IS NOT NULL`,
  'ALTER TABLE model_window ADD COLUMN longest_bytes INTEGER NOT NULL DEFAULT 0',
  // From here on each device begins with an empty log: see `OWN_LOGS_SINCE`.
  '',
] as const satisfies { length: typeof LEDGER_VERSION }
