/*
 * Builds catalog rows, pages and workspace records from small numbers, with defaults a caller
 * overrides field by field. One number settles both a row's id and its activity time, so order and
 * identity can be predicted. Rows go into a page, which takes its cursor from the last of them.
 */
import type { CatalogRunCounts } from '@quillstead/types/conversation-catalog'
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import type { ConversationCatalogPage, ConversationCatalogRow } from './catalog-records.ts'

/** The id that ends with this number. */
export function idOf(number: number): string {
  // Pads to twelve digits, so 7 ends in 000000000007 and ids sort as text in the order of their
  // numbers.
  return `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`
}

/**
 * Every row's pursuit points at this very object, whereas root and child are copies. Changing a
 * row's pursuit in place would change it in all rows.
 */
const COUNTS: CatalogRunCounts = { queued: 0, running: 0, waiting: 0, cancelling: 0 }

export interface RowFields extends Partial<Omit<ConversationCatalogRow, 'execution' | 'unread' | 'action_required'>> {
  root?: Partial<CatalogRunCounts>
  child?: Partial<CatalogRunCounts>
  waitReasons?: ConversationCatalogRow['execution']['wait_reasons']
  actions?: ConversationCatalogRow['action_required']['kinds']
  unread?: Partial<ConversationCatalogRow['unread']>
}

/** A quiet conversation, the later the greater its number. */
export function catalogRow(number: number, fields: RowFields = {}): ConversationCatalogRow {
  const { root, child, waitReasons = [], actions = [], unread, ...others } = fields
  // One minute per number: 3 gives 00:03 UTC on 1 January 2026, whatever the clock says.
  const time = new Date(Date.UTC(2026, 0, 1) + number * 60_000).toISOString()
  // The remaining fields are spread last and replace defaults whole, so a given control_home must
  // be complete; root, child and unread are merged instead.
  return {
    schema_version: 'quillstead.product.agent.v1',
    tenant_id: idOf(0),
    conversation_id: idOf(number),
    kind: 'direct',
    title: `Conversation ${number}`,
    lifecycle: 'active',
    control_home: { kind: 'device', device_id: idOf(1) },
    home_epoch: '1',
    catalog_revision: '1',
    last_activity_position: '1',
    last_user_visible_activity_at: time,
    metadata_updated_at: time,
    execution: {
      root: { ...COUNTS, ...root },
      child: { ...COUNTS, ...child },
      pursuit: COUNTS,
      wait_reasons: waitReasons,
    },
    action_required: { count: actions.length, kinds: actions },
    unread: { count: 0, seen_through: '0', latest_visible_revision: '0', ...unread },
    ...others,
  }
}

export function catalogPage(
  position: number,
  conversations: ConversationCatalogRow[],
  hasMore = false,
): ConversationCatalogPage {
  // The given order is kept, and an empty page gets no cursor even with hasMore, since there is no
  // row to continue after.
  const last = conversations.at(-1)
  return {
    schema_version: 'quillstead.product.agent.v1',
    snapshot_position: String(position),
    conversations,
    ...(hasMore &&
      last && {
        next_cursor: {
          snapshot_position: String(position),
          after_activity_at: last.last_user_visible_activity_at,
          after_conversation_id: last.conversation_id,
        },
      }),
  }
}

/** A registered folder. */
export function workspaceRecord(
  number: number,
  name: string,
  kind: WorkspaceRecord['kind'] = 'local',
): WorkspaceRecord {
  const time = new Date(0).toISOString()
  // The two ids differ on purpose of lookups: number 2 has the id workspace-2 but a scope id
  // ending in 902.
  return {
    id: `workspace-${number}`,
    name,
    path: `/home/mara/${name}`,
    runtimeScopeId: idOf(900 + number),
    kind,
    createdAt: time,
    updatedAt: time,
  }
}
