/*
 * Turns a catalog row into what the list draws: one mark with its tone and tooltip, and a label
 * that spells out everything. describeCatalogRow picks the mark first and derives text, tone and
 * movement from it, while counts and flags come straight from the row. The functions that describe
 * a row keep no state and get their texts passed in; readCatalogTexts fetches those for the
 * current language, and has to be called again when the language changes.
 */
import type { CatalogActionKind, CatalogRunCounts } from '@quillstead/types/conversation-catalog'
import { translateValue } from '../../shell/text/translate.ts'
import type { CatalogConnection, ConversationCatalogRow } from './catalog-records.ts'

/** The one mark that a row shows, of all that is true of its conversation. */
export type CatalogIndicator =
  | 'action_approval'
  | 'action_input'
  | 'action_credential'
  | 'action_oauth'
  | 'action_budget'
  | 'action_resource'
  | 'cancelling'
  | 'running'
  | 'waiting'
  | 'queued'
  | 'unread_failed'
  | 'unread_interrupted'
  | 'unread_succeeded'
  | 'goal_paused'
  | 'goal_active'
  /** None: the row shows when something last happened. */
  | 'activity_time'

/** What the colour of a mark says: waits for the user, broken, new, under way, or nothing to worry about. */
export type CatalogTone = 'attention' | 'danger' | 'news' | 'running' | 'quiet'

export interface CatalogRowPresentation {
  primary: CatalogIndicator
  primaryLabel: string
  primaryTooltip: string
  tone: CatalogTone
  animated: boolean
  /**
   * Independent of the mark: a running conversation may have unread updates as well.
   */
  unread: boolean
  unreadCount: number
  unreadAriaLabel?: string
  executing: boolean
  /**
   * Taken from the count of required actions, whereas the mark goes by their kinds.
   */
  actionRequired: boolean
  archived: boolean
  selected: boolean
  connectivity: CatalogConnection
  /** Absent when everything is fresh. */
  connectivityLabel?: string
  activityAt: string
  ariaLabel: string
}

/** Placeholders stand as they are written. */
export interface CatalogTexts extends Record<(typeof TEXTS)[number], string> {
  /**
   * A Record, so the compiler asks for a text as soon as an indicator is added.
   */
  indicators: Record<CatalogIndicator, string>
  connectivity: Record<Exclude<CatalogConnection, 'fresh'>, string>
}

export interface RowPresentationOptions {
  copy: CatalogTexts
  connectivity?: CatalogConnection
  selected?: boolean
}

export function describeCatalogRow(
  row: ConversationCatalogRow,
  { copy, connectivity = 'fresh', selected = false }: RowPresentationOptions,
): CatalogRowPresentation {
  const primary = primaryIndicator(row)
  const primaryLabel = copy.indicators[primary]
  const { count } = row.unread
  // Fills the first {count} of the text; a second one would stay as it is.
  const unreadAriaLabel = count > 0 ? copy.unreadCount.replace('{count}', String(count)) : undefined
  const archived = row.lifecycle === 'archived'
  const connectivityLabel = connectivity === 'fresh' ? undefined : copy.connectivity[connectivity]
  // In the order in which they are read out. Whatever doesn't apply is undefined, false or empty
  // and is filtered out before joining, so it leaves no stray separator.
  const facts = [
    row.title || copy.newConversation,
    primaryLabel,
    unreadAriaLabel,
    archived && copy.archived,
    connectivityLabel,
  ]
  return {
    primary,
    primaryLabel,
    primaryTooltip: catalogIndicatorTooltip(primary, row, copy),
    tone: TONES[primary],
    animated: primary === 'running' || primary === 'cancelling',
    unread: count > 0,
    unreadCount: count,
    unreadAriaLabel,
    executing: countOf(row, 'running') > 0,
    actionRequired: row.action_required.count > 0,
    archived,
    selected,
    connectivity,
    connectivityLabel,
    activityAt: row.last_user_visible_activity_at,
    ariaLabel: facts.filter(Boolean).join(copy.separator),
  }
}

/** Whether the row would show more than a time. */
export function hasMark(row: ConversationCatalogRow): boolean {
  // The count is asked for too, because unread updates needn't lead to a mark: one without an
  // outcome, and no goal, still gives 'activity_time'.
  return row.unread.count > 0 || primaryIndicator(row) !== 'activity_time'
}

/**
 * Says more than the label in two cases. A waiting row names its reason, so 'device' together with
 * 'retry_backoff' gives the text for a retry. A running row with a waiting child says so.
 */
export function catalogIndicatorTooltip(
  primary: CatalogIndicator,
  { execution }: Pick<ConversationCatalogRow, 'execution'>,
  copy: CatalogTexts,
): string {
  const label = copy.indicators[primary]
  if (primary === 'waiting') {
    if (execution.wait_reasons.includes('retry_backoff')) return copy.waitingRetry
    return execution.wait_reasons.includes('device') ? copy.waitingDevice : copy.waitingExternal
  }
  return primary === 'running' && execution.child.waiting > 0 ? copy.childWaiting : label
}

/** In the user's language, which whatever computes with them follows. */
export function readCatalogTexts(): CatalogTexts {
  // Each placeholder is filled with itself.
  const read = (group: 'indicators' | 'connectivity' | null, key: string) =>
    translateValue(CATALOG, group ? [group, key] : key, { count: '{count}', label: '{label}' }, '')
  const readAll = <Key extends string>(group: 'indicators' | 'connectivity' | null, keys: readonly Key[]) =>
    Object.fromEntries(keys.map((key) => [key, read(group, key)])) as Record<Key, string>
  // The indicators are taken from the keys of TONES, so a new one is read as soon as it has a
  // tone. The connection states are listed by hand, and the return type fails to compile if one is
  // left out.
  return {
    ...readAll(null, TEXTS),
    indicators: readAll('indicators', Object.keys(TONES) as CatalogIndicator[]),
    connectivity: readAll('connectivity', ['stale', 'degraded', 'offline']),
  }
}

const CATALOG = 'desktop.vnext.conversation.catalog'
/**
 * Serves twice: as the keys to read and, through `as const`, as the type of the keys in
 * CatalogTexts.
 */
const TEXTS = [
  'newConversation',
  'archived',
  'unreadCount',
  'separator',
  'waitingRetry',
  'waitingDevice',
  'waitingExternal',
  'childWaiting',
] as const

/** What the user can be asked to do, the most urgent first. */
const ACTION_INDICATORS: ReadonlyMap<CatalogActionKind, CatalogIndicator> = new Map([
  ['credential', 'action_credential'],
  ['oauth', 'action_oauth'],
  ['approval', 'action_approval'],
  ['confirmation', 'action_approval'],
  ['user_input', 'action_input'],
  ['selection', 'action_input'],
  ['budget', 'action_budget'],
  ['resource', 'action_resource'],
  ['dependency', 'action_resource'],
])

/**
 * The order of these entries carries no rank; that lies in primaryIndicator and ACTION_INDICATORS.
 */
const TONES: Record<CatalogIndicator, CatalogTone> = {
  action_approval: 'attention',
  action_input: 'attention',
  action_credential: 'attention',
  action_oauth: 'attention',
  action_budget: 'attention',
  action_resource: 'attention',
  cancelling: 'quiet',
  running: 'running',
  waiting: 'quiet',
  queued: 'quiet',
  unread_failed: 'danger',
  unread_interrupted: 'danger',
  unread_succeeded: 'news',
  goal_paused: 'quiet',
  goal_active: 'quiet',
  activity_time: 'quiet',
}

/** The first that applies: what waits for the user comes before what runs, and that before what is over. */
function primaryIndicator(row: ConversationCatalogRow): CatalogIndicator {
  const { action_required: required, unread, standing_goal_status: goal, pursuit_status: pursuit } = row
  // A Map is walked in the order of its entries, so its order decides and not that of the row's
  // kinds: 'approval' before 'credential' in the row still gives 'action_credential'.
  for (const [kind, indicator] of ACTION_INDICATORS) {
    if (required.kinds.some((wanted) => wanted === kind)) return indicator
  }
  // Here too the order is the rank. A queued root with a running child gives 'running', since each
  // state is counted over the whole conversation.
  const state = (['cancelling', 'running', 'queued', 'waiting'] as const).find((each) => countOf(row, each) > 0)
  if (state) return state
  const outcome = unread.count > 0 ? unread.latest_unread_outcome?.kind : undefined
  // A cancelled run is no news that deserves a mark, so it falls through to the goal.
  if (outcome && outcome !== 'cancelled') return `unread_${outcome}`
  if (goal === 'paused' || pursuit === 'paused') return 'goal_paused'
  return goal === 'active' ? 'goal_active' : 'activity_time'
}

/**
 * Sums the conversation's own runs, those of its children and those of its pursuit, so that one in
 * any of them is enough.
 */
function countOf({ execution: { root, child, pursuit } }: ConversationCatalogRow, state: keyof CatalogRunCounts) {
  return root[state] + child[state] + pursuit[state]
}
