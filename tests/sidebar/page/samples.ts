/*
 * Builds the workspaces and conversation rows that the scripted shell answers with, in English or
 * Chinese. Short tables of folders and samples go through one function, which numbers the rows,
 * ties them to their folder and turns days into times. A list can also carry a page limit or a
 * kind of trouble, which the shell acts out. Each call builds new records, and the shell then
 * changes these arrays in place.
 */
import type { WorkspaceRecord } from '@quillstead/types/workspace-files'
import type { ConversationCatalogRow } from '../../../renderer/conversation/catalog/catalog-records.ts'
import { catalogRow, type RowFields, workspaceRecord } from '../../../renderer/conversation/catalog/catalog.fixture.ts'

/** What the played shell says. */
export interface SampleList {
  /**
   * A row belongs to the workspace whose runtimeScopeId equals its workspace_id; the workspace's
   * id is another field.
   */
  workspaces: WorkspaceRecord[]
  rows: ConversationCatalogRow[]
  /** The agent gives no more at once. */
  maxPage?: number
  /** The list never comes, or can't be read, or nobody tells of its changes any more. */
  trouble?: 'slow' | 'failed' | 'lost'
}

/**
 * The day is "MM-DD" for noon, "MM-DDTHH:MM" for a given time, or empty for now. The year is
 * always the current one. The fields override whatever the row would get otherwise.
 */
type Sample = [title: string, day: string, fields?: RowFields]

export function sampleLists(isChinese: boolean): Partial<Record<string, SampleList>> {
  const say = (english: string, chinese: string) => (isChinese ? chinese : english)
  // Kept in a constant because "lost" shows the same rows with trouble added. The rows share one
  // day, so their order rests on the milliseconds that sampleList gives them.
  const marks = sampleList([
    [
      say('Waits for you', '等你处理'),
      [say('Approval', '审批'), '03-06', { actions: ['approval'] }],
      [say('Reply', '回复'), '03-06', { actions: ['user_input'] }],
      [say('Credentials', '凭据'), '03-06', { actions: ['credential'] }],
      [say('Authorization', '授权'), '03-06', { actions: ['oauth'] }],
      [say('Budget', '预算'), '03-06', { actions: ['budget'] }],
    ],
    [
      say('Under way', '进行中'),
      [say('Dependency', '依赖'), '03-06', { actions: ['dependency'], root: { waiting: 1 } }],
      [say('Running', '运行'), '03-06', { root: { running: 1 } }],
      [say('Stopping', '终止'), '03-06', { root: { cancelling: 1 } }],
      [say('Waiting', '等待'), '03-06', { root: { waiting: 1 }, waitReasons: ['retry_backoff'] }],
      [say('Queued', '排队'), '03-06', { root: { queued: 1 } }],
    ],
    [
      say('Over', '已结束'),
      [say('Failed', '失败'), '03-06', { unread: news('failed') }],
      [say('Interrupted', '中断'), '03-06', { unread: news('interrupted') }],
      [say('Finished', '完成'), '03-06', { unread: news('succeeded') }],
      [say('New message', '新消息'), '03-06', { unread: { count: 1 } }],
    ],
    [
      say('Goals', '目标'),
      [say('Paused', '暂停'), '03-06', { standing_goal_status: 'paused' }],
      [say('In progress', '推进'), '03-06', { standing_goal_status: 'active' }],
    ],
  ])
  // An ordinary list whose workspaces are then flagged as missing; the scripted shell takes the
  // flag off when the folder is relocated.
  const moved = sampleList([[say('Old house', '老房子'), [say('Floor plan', '平面图'), '03-06']]])
  return {
    moved: { ...moved, workspaces: moved.workspaces.map((each) => ({ ...each, isMissing: true as const })) },
    drawn: sampleList([
      [
        say('Harbour Street', '海港街 12 号'),
        [say('Compare the roofing quotes', '比较三份屋顶报价'), '', { root: { running: 1 } }],
        [say('Kitchen measurements to plan', '厨房尺寸整理成平面图'), '', { actions: ['approval'] }],
        [say('Permit letter, second draft', '施工许可信第二稿'), ''],
        [say('Paint colours for the hallway', '走廊的墙面颜色'), '03-06'],
        [say('Insurance: what is covered?', '保险：哪些在范围内？'), '03-02'],
        [say('Garden fence', '花园围栏'), '02-26'],
        [say('Chimney', '烟囱'), '02-25'],
      ],
      [
        say('Studio', '工作室'),
        [say('Invoice reminders for March', '三月催款提醒'), '03-10', { unread: { count: 1 } }],
        [say('Portfolio captions in English', '作品集英文说明'), '03-09'],
        [say('Sort the scans by client', '按客户整理扫描件'), '03-04'],
      ],
      [
        '',
        [say('Trains to Lisbon in May', '五月去里斯本的火车'), '03-08'],
        [say('Birthday list', '生日清单'), '02-27'],
      ],
    ]),
    year: yearOfUse(say),
    marks,
    lost: { ...marks, trouble: 'lost' },
    loading: { workspaces: [], rows: [], trouble: 'slow' },
    failed: { workspaces: [], rows: [], trouble: 'failed' },
    empty: { workspaces: [workspaceRecord(0, 'workspace', 'default')], rows: [] },
  }
}

/** Folders with their conversations, the first on top. The one without a name is the default folder. */
function sampleList(folders: [name: string, ...Sample[]][]): SampleList {
  // Counts on across the folders, so no two rows of a list share a number. In "drawn" the first
  // folder has 1 to 7, the second 8 to 10 and the default one 11 and 12. Tests address rows by
  // these numbers, so inserting a sample shifts those after it.
  let number = 0
  const now = new Date()
  const workspaces = folders.map(([name], index) =>
    workspaceRecord(index, name || 'workspace', name ? 'local' : 'default'),
  )
  const rows = folders.flatMap(([, ...samples], folder) =>
    samples.map(([title, day, fields], index) => {
      // "03-06" becomes noon of that day in local time, as the text names no zone. Rows without a
      // day share the one "now" object, which is harmless because its time is turned into text
      // before the next row changes it.
      const time = day ? new Date(`${now.getFullYear()}-${day.includes('T') ? day : `${day}T12:00`}`) : now
      // Rows of the same day would tie. The first gets .999 seconds, the second .998 and so on, so
      // sorting by the latest activity keeps the order of the table.
      time.setMilliseconds(999 - index)
      return catalogRow(++number, {
        title,
        workspace_id: workspaces[folder]!.runtimeScopeId,
        last_user_visible_activity_at: time.toISOString(),
        ...fields,
      })
    }),
  )
  return { workspaces, rows }
}

/** The latest page holds hardly more than runs of automations, while some folders were last used months ago. */
function yearOfUse(say: (english: string, chinese: string) => string): SampleList {
  // The runs come newest first, and just the first one takes the extra fields.
  const runs = (title: string, count: number, everyHours: number, latest: RowFields = {}) =>
    Array.from({ length: count }, (_, index): Sample => {
      // Hours below zero roll back into earlier days: with one run an hour, index 0 gives
      // "03-09T18:00", index 19 "03-08T23:00" and index 599 "02-12T19:00". The slice drops the
      // year, which sampleList fills in again.
      const time = new Date(Date.UTC(2026, 2, 9, 18 - index * everyHours)).toISOString().slice(5, 16)
      return [title, time, { kind: 'automation', ...(index === 0 && latest) }]
    })
  const mailbox = say('Watch the mailbox', '查看邮箱')
  // One run waiting for approval lies in the middle of the 600 others, and four conversations from
  // January lie behind them. Whoever reads just the first pages of this folder finds one
  // conversation and many runs.
  const list = sampleList([
    [
      say('Studio', '工作室'),
      [say('Invoice reminders for March', '三月催款提醒'), '03-10'],
      ...runs(mailbox, 600, 1, { unread: news('succeeded') }),
      [mailbox, '03-02', { kind: 'automation', actions: ['approval'] }],
      [say('Sort the scans by client', '按客户整理扫描件'), '01-20'],
      [say('Portfolio captions in English', '作品集英文说明'), '01-18'],
      [say('Letterhead', '信头'), '01-15'],
      [say('Price list', '价目表'), '01-14'],
    ],
    [say('Backups', '备份'), ...runs(say('Back up the photos', '备份照片'), 12, 24)],
    [
      say('Receipts', '收据'),
      ...Array.from({ length: 25 }, (_, index): Sample => {
        // Counts down from 25 to 1 and serves as the day of January too, so week 25 is the latest
        // and week 1 the oldest. Neighbouring rows are a day apart, whatever their titles say.
        const week = 25 - index
        const day = new Date(Date.UTC(2026, 0, week)).toISOString().slice(5, 10)
        return [say(`Receipts of week ${week}`, `第 ${week} 周的收据`), day]
      }),
    ],
    [
      say('Old flat', '旧公寓'),
      [say('Final meter readings', '最终抄表'), '01-09'],
      [say('Handover protocol', '交接记录'), '01-07'],
      [say('Find a moving company', '寻找搬家公司'), '01-04'],
    ],
  ])
  // Pages of 20 make the 25 receipts need a second page and bury the older conversations of the
  // first folder deep.
  return { ...list, maxPage: 20 }
}

/**
 * Unread with an outcome of a run. A plain new message has a count alone, as in the sample lists
 * above.
 */
function news(kind: 'succeeded' | 'failed' | 'interrupted'): RowFields['unread'] {
  return { count: 1, latest_unread_outcome: { kind, error_class: '' } }
}
