/*
 * Checks how events of the app, team missions and work handed over are put into blocks. Each
 * answer goes through one of three block builders, and `told` shortens the blocks to lines that
 * can be compared at a glance. Where a line would hide a detail, the test looks at the blocks
 * themselves. The locale is set first because the expected labels are Chinese.
 */
import { beforeAll, expect, test } from 'vitest'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { aCall } from '../tool-call.fixture.ts'
import type { ToolResultBlock } from '../types/blocks.ts'
import { asyncDispatchBlocks } from './async-dispatch.ts'
import { runtimeEventResultBlocks } from './events.ts'
import { teamMissionBlocks } from './teams.ts'

beforeAll(() => setInterfaceLocale('zh-CN'))

/** What one reads of blocks, in short. */
function told(blocks: ToolResultBlock[] | null) {
  // Null blocks come out as undefined, so a declined call differs from an empty list. A block of
  // rows yields one line per row, with the tone in brackets if it has one.
  return blocks?.flatMap((block) => {
    switch (block.kind) {
      case 'keyValues':
        return block.rows.map(({ label, value, tone }) => `${label}=${value}${tone ? ` (${tone})` : ''}`)
      case 'entryList':
        return `${block.title}[${block.count}]: ${block.items.map(({ title, subtitle }) => [title, subtitle].join('/')).join(', ')}`
      case 'document':
        return `${block.title}: ${block.content}`
      case 'text':
        return `${block.text}${block.tone ? ` (${block.tone})` : ''}`
      default:
        return block.kind
    }
  })
}

/**
 * Puts the event's name beside its members under `data`, the wrapping that the table below relies
 * on.
 */
const event = (name: string, members: object) => ({ data: { quillstead_event: name, ...members } })

// The first case lists one item but counts two, because the empty object in the catalog has
// nothing to show. Further cases expect an empty list where the event's main part is missing, and
// "constructor" must not be taken for a known event through what objects inherit.
test.each<[string, unknown, string[]]>([
  [
    'agent_profile_design_context',
    { summary: { toolset_count: null }, catalog: ['web', {}], tags: [1], system_toolsets: ['a'], note: 'n' },
    ['目录=设计上下文', '工具组=0', '设计上下文[2]: web/', 'n (muted)'],
  ],
  [
    'agent_profile_draft_saved',
    { draft: { name: 'Ada', status: 'ready', files: { soulMarkdown: '  Be kind' } } },
    ['事件=草案已保存', '名称=Ada', '状态=ready (success)', 'SOUL.md:   Be kind'],
  ],
  ['agent_profile_draft_saved', { draft: {} }, []],
  [
    'agent_profile_draft_skill_installed',
    { skill_name: 's', draft: { name: 'Ada', tags: ['x'] } },
    ['技能=s', '标签[1]: x/'],
  ],
  ['automation_job_removed', { removed: true }, ['事件=已移除自动化任务', '任务数=0', '已移除=true (success)']],
  [
    'automation_job_listed',
    { jobs: [{ id: 7, enabled: false, schedule: { cron: '0 9 * * *', tz: 'UTC' } }] },
    ['事件=自动化任务列表', '任务数=1', '自动化任务[1]: 7/已停用 · 0 9 * * * · UTC'],
  ],
  [
    'team_mission_edge_created',
    { success: true, edge: { source: 'A', target: 'B', id: 'e' }, graph_summary: { node_count: 2 } },
    ['状态=true (success)', '节点数=2', '已创建依赖[1]: A -> B/'],
  ],
  ['team_mission_node_created', { graph_summary: { node_count: 2 } }, []],
  ['constructor', {}, []],
])('the event %s with %j', (name, members, expected) => {
  // The tool's name says nothing here, so the event named in the data must be what decides.
  expect(told(runtimeEventResultBlocks(aCall('some_tool'), event(name, members as object)))).toEqual(expected)
})

test('tools that name no event are known by their name, or by the one that models use', () => {
  // The slice states no totals, so the counts of 1 and 0 have to come from the nodes and the
  // missing edges.
  const slice = { graph_slice: { nodes: [{ id: 'n', kind: 'worker', status: 'ready' }] } }
  expect(told(runtimeEventResultBlocks(aCall('team_mission_graph_slice'), slice))).toEqual([
    '节点数=1',
    '依赖数=0',
    '任务节点[1]: n/执行节点 · ready',
  ])
  // Members with Chinese names must be understood as well, including the tone that goes with
  // "done".
  const inChinese = { 结果: '完成', 状态: 'done' }
  expect(told(runtimeEventResultBlocks(aCall('team_mission_graph_summary'), inChinese))).toEqual([
    '结果=完成',
    '状态=done (success)',
    '任务图摘要 (muted)',
  ])
  // The tool's own name is unknown here and the alias alone leads to a block. Without the alias
  // the same name gives null.
  const aliased = aCall('odd', { presentationAlias: 'artifact.presentation.build@2' })
  expect(runtimeEventResultBlocks(aliased, { title: 'Deck' })).toHaveLength(1)
  expect(runtimeEventResultBlocks(aCall('odd'), [1])).toBeNull()
})

// A score without label or maximum is named by its place and measured against 5, and 3.25 is
// rounded to 3.3. With an empty answer the profile still counts as available.
test.each<[string, object, string[]]>([
  ['team_mission_team_profile', {}, ['状态=可用']],
  [
    'team_mission_team_profile',
    {
      success: false,
      status: 'x',
      team_profile: { radar_scores: [{ score: 3.25 }, { label: 'B', score: 4, max: 10 }] },
    },
    ['状态=失败 (error)', '快照=x', '能力 1=3.3/5', 'B=4/10'],
  ],
  [
    'team_mission_status',
    { graph_summary: { mission: { title: 'M', status: 'odd' }, nodes: [{ title: 'n', role: 'qa' }] } },
    ['任务=M', '状态=odd (muted)', '节点数=1', '任务节点[1]: n/质检'],
  ],
])('%s with %j', (name, answer, expected) => {
  expect(told(teamMissionBlocks(aCall(name), answer))).toEqual(expected)
})

test('work that was handed over tells how it goes', () => {
  const said = (name: string, answer: object) => told(asyncDispatchBlocks(aCall(name), answer))
  expect(said('dispatch_agent_async', {})).toEqual(['状态=已派发 (muted)', '类型=智能员工任务'])
  // `told` leaves out `isRunning`, so this case is compared with the rows directly.
  expect(asyncDispatchBlocks(aCall('get_activity'), { status: 'running' })).toMatchObject([
    { rows: [{ value: '执行中', isRunning: true }, { key: 'kind' }] },
  ])
  expect(said('get_activity', { found: false })).toEqual(['状态=未找到 (error)', '类型=异步任务'])
  // The report arrives as JSON text inside a field, and the summary of its result must still be
  // found.
  const report = JSON.stringify({ results: [{ summary: 'All good' }] })
  expect(said('get_activity', { result_json: report })).toEqual(['类型=异步任务', '执行结果: All good'])
  expect(said('get_weather', {})).toBeUndefined()
})
