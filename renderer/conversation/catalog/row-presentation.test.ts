/*
 * Pins down which mark, tone, tooltip and spoken label a row gets for a given state of its
 * conversation. Rows come from the catalogRow fixture and texts straight from the English locale
 * file, so that most expectations need no locale to be set. Only the last test switches the
 * interface language, and with it checks that readCatalogTexts yields the same texts as that file.
 */
import { describe, expect, test } from 'vitest'
import english from '../../locales/desktop/en-US/desktop/vnext/conversation.json'
import { setInterfaceLocale } from '../../shell/text/i18n.ts'
import { catalogRow, type RowFields } from './catalog.fixture.ts'
import { describeCatalogRow, readCatalogTexts, type CatalogIndicator } from './row-presentation.ts'

const copy = english.catalog
/**
 * One unread update with that outcome, to be spread into the fields of a row.
 */
const outcome = (kind: 'succeeded' | 'failed' | 'interrupted' | 'cancelled') => ({
  unread: { count: 1, latest_unread_outcome: { kind, error_class: '' } },
})

// The cases go down the ranking, and many also carry something of lower rank that has to lose. In
// the first, 'credential' stands last among the actions and still wins, over a running root too.
// An unread 'cancelled' has no mark of its own, so there the paused goal shows.
describe('of all that is true of a conversation the row shows what matters most', () => {
  test.each<[CatalogIndicator, string, RowFields]>([
    ['action_credential', 'attention', { actions: ['approval', 'oauth', 'credential'], root: { running: 1 } }],
    ['action_approval', 'attention', { actions: ['user_input', 'confirmation'], ...outcome('failed') }],
    ['action_resource', 'attention', { actions: ['dependency'] }],
    ['cancelling', 'quiet', { root: { running: 1 }, child: { cancelling: 1 } }],
    ['running', 'running', { root: { queued: 1 }, child: { running: 1 }, ...outcome('failed') }],
    ['queued', 'quiet', { root: { waiting: 1 }, child: { queued: 1 } }],
    ['waiting', 'quiet', { root: { waiting: 1 }, ...outcome('succeeded') }],
    ['unread_failed', 'danger', outcome('failed')],
    ['unread_interrupted', 'danger', outcome('interrupted')],
    ['unread_succeeded', 'news', { ...outcome('succeeded'), standing_goal_status: 'paused' }],
    ['goal_paused', 'quiet', { ...outcome('cancelled'), standing_goal_status: 'active', pursuit_status: 'paused' }],
    ['goal_active', 'quiet', { standing_goal_status: 'active' }],
    ['activity_time', 'quiet', { unread: { count: 1 }, standing_goal_status: 'achieved' }],
  ])('%s', (primary, tone, fields) => {
    const described = describeCatalogRow(catalogRow(1, fields), { copy })
    expect(described).toMatchObject({ primary, tone, primaryLabel: copy.indicators[primary] })
    // Only these two move; queued and waiting rows stand still.
    expect(described.animated).toBe(primary === 'running' || primary === 'cancelling')
  })
})

// Several reasons to wait may hold at once: a retry outranks a device, and a device any other
// reason. A waiting child changes the tooltip of a running row, whereas a waiting root beside a
// running one doesn't.
test.each<[string, RowFields]>([
  ['Awaiting approval', { actions: ['approval'] }],
  [copy.waitingRetry, { root: { waiting: 1 }, waitReasons: ['device', 'retry_backoff'] }],
  [copy.waitingDevice, { root: { waiting: 1 }, waitReasons: ['delegation', 'device'] }],
  [copy.waitingExternal, { root: { waiting: 1 } }],
  [copy.childWaiting, { root: { running: 1 }, child: { waiting: 1 } }],
  ['Running', { root: { running: 1, waiting: 1 } }],
])('the tooltip says "%s"', (tooltip, fields) => {
  expect(describeCatalogRow(catalogRow(1, fields), { copy }).primaryTooltip).toBe(tooltip)
})

test('the label tells everything, in the user’s language', async () => {
  const row = catalogRow(1, { title: '', lifecycle: 'archived', ...outcome('failed') })
  expect(describeCatalogRow(row, { copy, connectivity: 'offline' }).ariaLabel).toBe(
    'New conversation, Run failed, Unread updates: 1, Archived, Offline; showing the last known state',
  )
  expect(describeCatalogRow(catalogRow(7), { copy }).ariaLabel).toBe('Conversation 7')
  await setInterfaceLocale('en-US')
  // Fails if a key is missing from the texts read, and also if a placeholder such as {count} were
  // filled in or lost on the way.
  expect(readCatalogTexts()).toEqual(copy)
  await setInterfaceLocale('zh-CN')
  // The same row without a connectivity, which counts as fresh, so the label ends with the
  // archived state.
  expect(describeCatalogRow(row, { copy: readCatalogTexts() }).ariaLabel).toBe('新会话，运行失败，1 条未读更新，已归档')
})
