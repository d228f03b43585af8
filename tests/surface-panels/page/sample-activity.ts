/*
 * Builds one fixed activity with its runs, results, file, timeline and events, in English or
 * Chinese. It reads no clock and nothing random, so the same language gives the same content each
 * time. Other samples spread it and put a timeline of their own in place of this one.
 */
import type { ConversationEntry } from '../../../renderer/conversation/domain/entry.ts'
import { ActivityId, ArtifactId, RunId, TimelineItemId } from '../../../renderer/conversation/domain/identifiers.ts'
import type { ActivityDetail } from '../../../renderer/conversation/projections/activity-detail.ts'
import type { ActivityRunRow } from '../../../renderer/conversation/projections/activity-runs.ts'
import { previewEntry } from '../../../renderer/conversation/workbench/state/preview/timeline-entries.ts'

/** Three teammates who get an open day ready. */
export function sampleActivity(isChinese: boolean): ActivityDetail {
  const say = (english: string, chinese: string) => (isChinese ? chinese : english)
  // Derives the ids from the name, so run('Iris', …) becomes run-Iris with the activity task-Iris.
  // Names must therefore differ within the activity.
  const run = (name: string, taskIndex: number, status: ActivityRunRow['status']): ActivityRunRow => ({
    id: `run-${name}`,
    activityId: `task-${name}`,
    participantId: name,
    participantName: name,
    goal: '',
    model: 'Halden 2 Large',
    progress: 0,
    taskIndex,
    status,
    attempt: 1,
    updatedAt: 0,
  })
  // Has to equal the id that run() makes for Iris, or the entries of the timeline would belong to
  // no run in the list.
  const iris = { runId: RunId('run-Iris'), runStatus: 'running' } as const
  // The path serves twice, as the detail of the call and as its argument. Negative seconds place
  // an entry before the zero point.
  const tool = (id: string, seconds: number, name: string, path: string): ConversationEntry =>
    previewEntry(id, 'tool', seconds, { ...iris, tool: { toolCallId: id, name, detail: path, arguments: { path } } })
  // The figures are written by hand and have to agree with the lists: three runs, of which Otto's
  // is completed, give totalRuns 3, completedRuns 1 and a progress of about a third. The timeline
  // runs from -60 to -10. Its last entry is a finished call turned into a running one by the
  // status set after the spread, and the last event shows the same edit under way.
  return {
    id: ActivityId('sample'),
    kind: 'delegation',
    title: say('Get the open studio ready', '准备开放工作室'),
    status: 'running',
    updatedAt: 0,
    stage: say('Proofreading', '校对'),
    progress: 33.4,
    completedRuns: 1,
    totalRuns: 3,
    failedRuns: 0,
    pendingApprovals: 1,
    summary: say(
      'Proofread the texts, complete the addresses and prepare the files for print.',
      '校对文字，补全地址，准备印刷文件。',
    ),
    resultSummary: say('All 64 guests have an address now.', '64 位客人的地址都齐了。'),
    resultData: [
      { key: say('Guests', '客人'), value: '64' },
      { key: say('Languages', '语言'), value: say('Swedish, English', '瑞典语、英语') },
    ],
    cancellable: true,
    runs: [run('Iris', 0, 'running'), run('Otto', 1, 'completed'), run('Tove', 2, 'queued')],
    artifacts: [
      {
        id: ArtifactId('guests'),
        name: say('Guests 2026.xlsx', '客人名单 2026.xlsx'),
        mediaType: 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
        availability: 'available',
        updatedAt: 0,
      },
    ],
    timelineEntries: [
      previewEntry('request', 'message', -60, {
        runId: iris.runId,
        participantKind: 'user',
        participantName: 'AI Assistant',
        text: say(
          'Proofread the page and the invitation in Swedish and English. Names, dates and times must match.',
          '校对网页和请柬的瑞典语和英语。姓名、日期和时间必须一致。',
        ),
      }),
      tool('page', -50, 'read_file', 'open-studio.html'),
      tool('invitation', -45, 'read_file', 'Invitation.md'),
      previewEntry('memory', 'tool', -40, {
        ...iris,
        tool: { toolCallId: 'memory', name: 'memory_search', detail: say('studio address', '工作室地址') },
      }),
      previewEntry('answer', 'message', -30, { ...iris, text: say(ANSWER, ANSWER_ZH) }),
      { ...tool('edit', -10, 'edit_file', 'open-studio.html'), status: 'streaming' },
    ],
    events: [
      {
        id: TimelineItemId('begun'),
        kind: 'message',
        status: 'completed',
        text: say('Otto has found the missing addresses.', 'Otto 找到了缺少的地址。'),
        participantName: 'Otto',
        artifactIds: [],
        occurredAt: 0,
      },
      {
        id: TimelineItemId('edit'),
        kind: 'tool',
        status: 'streaming',
        text: '',
        participantName: 'Iris',
        artifactIds: [],
        occurredAt: 0,
      },
    ],
  }
}

/**
 * Markdown with a table and bold text, so the panel has more than plain paragraphs to draw. The
 * address is the one row that differs, and the last call of the timeline edits the page named
 * there. The constant stands below the function that uses it, which works because it is read when
 * the function is called, after the module has loaded.
 */
const ANSWER = `The language is clean in both. One thing doesn’t match:

| Detail | Page | Invitation |
|---|---|---|
| Day | Saturday 18 April | Saturday 18 April |
| Hours | 11–17 | 11–17 |
| Address | **Rope Walk 14** | Rope Walk 4 |

Your letterhead says Rope Walk 4, so I’m correcting the page.`

/**
 * Has the same rows and the same bold cell as the English text, so both languages show the same
 * structure. Change the two together.
 */
const ANSWER_ZH = `两处的文字都没问题，只有一处不一致：

| 内容 | 网页 | 请柬 |
|---|---|---|
| 日期 | 4 月 18 日星期六 | 4 月 18 日星期六 |
| 时间 | 11–17 | 11–17 |
| 地址 | **Rope Walk 14** | Rope Walk 4 |

信笺上写的是 Rope Walk 4，所以我改网页。`
