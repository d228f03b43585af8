import { beforeAll, expect, test } from 'vitest'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { aCall } from '../tool-call.fixture.ts'
import type { ToolCallView } from '../types/calls.ts'
import {
  buildPresentationOperationModel,
  presentationAuthoringLabel,
  presentationDetailText,
  presentationPointerText,
  presentationReadGroupLabel,
} from './presentation-authoring.ts'

beforeAll(() => setInterfaceLocale('zh-CN'))

function aStep(operation: string, result: object = {}, parameters: object = {}, fields: Partial<ToolCallView> = {}) {
  const answer = { version: 'presentation-authoring-tool-result/1', status: 'completed', ...result }
  return aCall('artifact.presentation.author@1', {
    arguments: { operation, parameters },
    result: { data: answer },
    ...fields,
  })
}
const modelOf = (...step: Parameters<typeof aStep>) => buildPresentationOperationModel(aStep(...step))
const ready = { artifact: { status: 'ready', artifact_id: 'a1', version: 2 } }
const failed = { error: true, executionStatus: 'failed' } as const

test.each<[Parameters<typeof aStep>, object]>([
  [['compile', ready], { badge: '已导出', summary: '可编辑 PPTX 已生成', outcome: 'published' }],
  [['compile'], { badge: '待审阅', summary: '预览已生成，等待排版审阅', outcome: 'review-pending' }],
  [['review', { decision: 'passed' }], { badge: '审阅通过', outcome: 'review-passed' }],
  [['review', { decision: 'needs_revision' }], { state: 'needs-revision', badge: '需调整', outcome: null }],
  [['publish', ready], { badge: '已交付', summary: '可编辑 PPTX 已交付', outcome: 'published' }],
  [['publish'], { badge: '已完成', summary: '操作已完成', outcome: null }],
  [['read', { requires_narrower_pointer: true }], { badge: '分段读取', outcome: 'read-partial' }],
  [['read', { status: 'other' }], { summary: '操作已完成' }],
  [['read', {}, {}, { result: JSON.stringify({ a: 'x'.repeat(1024 * 1024) }) }], { summary: '操作已完成' }],
  [['odd'], { title: 'PPT 创作', summary: '操作已完成' }],
  [['edit', {}, {}, { executionStatus: 'paused' }], { badge: '已暂停', summary: '已暂停，等待恢复' }],
])('the step %j has the outcome %j', (step, outcome) => {
  expect(modelOf(...step)).toMatchObject(outcome)
})

test.each<[object, Partial<ToolCallView>, string]>([
  [{ error: { code: 'dependency_timeout' } }, {}, '处理超时'],
  [{ error: { code: 'dependency_timeout' } }, { errorCode: 'policy_denied' }, '本次操作未获授权'],
  [{}, { detail: 'Runtime failure: model_route_unavailable.' }, '审阅模型暂时不可用'],
  [{ error_code: 'constructor' }, {}, '本次 PPT 操作未完成'],
  [{ error: { kind: 'malformed_json' }, diagnostic: { parse: { line: 3, column: 0 } } }, {}, '（第 3 行，第 0 列）'],
  [
    { error: { kind: 'malformed_json' }, diagnostic: { parse: { line: 0, column: 0 } } },
    {},
    '工具参数 JSON 格式错误，未执行',
  ],
  [{ error: { kind: 'truncated' }, diagnostic: { generation_limit: 'output_tokens' } }, {}, '模型本轮输出达到上限'],
])('the failure %j %j reads %s', (result, fields, summary) => {
  const answer = { schema_version: 'tool.argument-protocol-diagnostics@1', ...result }
  const model = modelOf('edit', {}, {}, { ...failed, result: answer, ...fields })
  expect(model?.summary).toContain(summary)
})

test('pictures stand in the order of the slides, and only those of slides that there are', () => {
  const image = (digit: string) => {
    const content_id = `5aa1d3c4-0000-4000-8000-00000000000${digit}`
    return { content_id, media_type: 'image/png', byte_length: '9', sha256: digit.repeat(64) }
  }
  const result = {
    value: { pages: [{ title: 'Open studio' }, {}, { title: 'Way' }] },
    draft: { page_ids: ['256', '258', '257'] },
    previews: [
      { page_id: '257', image: image('1') },
      { page_id: '256', image: image('2') },
      { page_id: '300', image: image('3') },
      { page_id: '258', image: { ...image('4'), media_type: 'text/html' } },
      'odd',
    ],
  }
  expect(modelOf('edit', result)?.previews).toEqual([
    { number: 1, title: '第 1 页：Open studio', image: image('2') },
    { number: 3, title: '第 3 页：Way', image: image('1') },
  ])
})

test('pages and notices are told by title and place', () => {
  const pages = [
    { title: 'Open  studio', description: 'Saturday' },
    { title: 'QUILLSTEAD:page:7', description: 'b' },
    { title: 'quillstead:layout:1' },
    'odd',
  ]
  const result = {
    value: { pages, title: 'Art Walk' },
    draft: { page_ids: ['p1', 'p2'] },
    diagnostics: [{ message: 'Text too long', page_id: 'p2' }, { message: ' ' }],
    import_diagnostics: [{ message: 'No font', page_id: 'p9' }],
  }
  expect(modelOf('read', result, { pointer: '/pages/1/nodes' })).toMatchObject({
    title: 'Art Walk',
    pages: [
      { key: 'page-0', title: 'Open studio', detail: 'Saturday' },
      { key: 'page-1', title: '第 2 页', detail: 'b' },
    ],
    pageCount: 4,
    notices: ['第 2 页：Text too long', 'No font'],
    hasDetails: true,
    readScope: { kind: 'page', index: 1 },
    metrics: [
      { key: 'pageCount', label: '页数', value: '2 页' },
      { key: 'readScope', label: '读取范围', value: '第 2 页 · 页面元素' },
    ],
  })
  expect(modelOf('read', result, {}, { executionStatus: 'running' })?.pages).toEqual([])
  expect(modelOf('read', { value: { pages: Array(20).fill({ title: 'a' }) } })).toMatchObject({
    pages: { length: 12 },
    pageCount: 20,
  })
  expect(modelOf('template', { value: [{ name: 'Cover' }], pointer: '/layouts' })?.pages[0]?.title).toBe('Cover')
})

test('pointers are said in words', () => {
  const texts = ['/layouts/2/pages/0', '/layouts', '/pages/12x', '/theme', '', '/pages/99999999999999999999'].map(
    presentationPointerText,
  )
  expect(texts).toEqual(['第 3 种版式 · 第 1 页', '模板版式', '页面内容', '主题与配色', '文稿内容', '页面内容'])
})

test('the line beside a step says what is special about it', () => {
  const detailOf = (...step: Parameters<typeof aStep>) => presentationDetailText(aStep(...step))
  expect(detailOf('edit', { draft: { page_ids: ['a', 'b'] } }, { operations: [1, 2], title: 'Art Walk' })).toBe(
    'Art Walk · 2 页 · 2 处',
  )
  expect(detailOf('compile')).toBe('预览已生成，等待排版审阅')
  expect(detailOf('describe')).toBe('')
  expect(detailOf('read', {}, { pointer: '/theme' }, failed)).toBe('主题与配色 · 本次 PPT 操作未完成')
  expect([presentationDetailText(aCall('a')), presentationAuthoringLabel(aCall('a'))]).toEqual([undefined, ''])
  expect(presentationAuthoringLabel(aStep(' compile '))).toBe('导出 PPT')
})

test('reads of one draft are told together', () => {
  const read = (page: number, draft_id = 'd1', fields = {}) =>
    aStep('read', {}, { pointer: `/pages/${page}`, draft_id }, fields)
  const pages = [0, 1, 2, 4].map((page) => read(page))
  expect(presentationReadGroupLabel(pages)).toEqual({ label: '读取 PPT 页面内容', summary: '第 1–3、5 页' })
  expect(presentationReadGroupLabel([read(1), aStep('read', {}, { draft_id: 'd1' })])?.summary).toBe('2 项')
  const others = [[read(1)], [read(1), read(2, 'd2')], [read(1), read(2, 'd1', failed)], [aStep('edit'), aStep('edit')]]
  expect(others.map(presentationReadGroupLabel)).toEqual([undefined, undefined, undefined, undefined])
})
