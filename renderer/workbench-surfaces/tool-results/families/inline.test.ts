/*
 * Checks what known tools show below their calls, from the raw answer to the finished blocks. The
 * table sends tool names and answers through buildInlineToolResultBlocks, and tell shortens the
 * blocks so that a case fits on a few lines. The later tests cover failed calls and call the
 * presentation builders directly. Expected words are Chinese, so they depend on the locale that is
 * set first.
 */
import { beforeAll, expect, test } from 'vitest'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { aCall } from '../tool-call.fixture.ts'
import { buildInlineToolResultBlocks } from './inline.ts'
import {
  buildPresentationBuildBlocks,
  buildPresentationGenerationBlocks,
  buildSlideRegenerationBlocks,
} from './presentation-builds.ts'

// Both the labels and words such as 已完成 come from the translations, so this has to run before the
// first case.
beforeAll(() => setInterfaceLocale('zh-CN'))

/** What a block says, in short: a row is "label=value". */
function tell(blocks: ReturnType<typeof buildInlineToolResultBlocks>): unknown[] | undefined {
  // Null turns into undefined here, so a case that expects [] fails if the tool was not known at
  // all.
  return blocks?.map((block) => {
    // Keys and tones of rows are lost in this short form; a case in the table can't notice a
    // change in them.
    if (block.kind === 'keyValues') return block.rows.map(({ label, value }) => `${label}=${value}`)
    // Text, code, images and videos stay whole and are compared member by member, tone included.
    if (block.kind !== 'entryList') return block
    // Missing parts leave no gap between the bars: a title with nothing but a body reads "a|b".
    // The key and the url are not compared.
    const items = block.items.map(({ title, subtitle, body, meta = [] }) =>
      [title, subtitle, body, ...meta].filter(Boolean).join('|'),
    )
    // Title and count form the name, so the count can be checked against a shorter list of items.
    return { [`${block.title} ${block.count}`]: items }
  })
}
const text = (said: string, tone?: string) => ({ kind: 'text', text: said, ...(tone && { tone }) })

// Each case is a tool name, its answer and the blocks in short. In the first, 57 entries keep
// their count but show 20. In the second, { id: 1 } has no title and is dropped, yet the count
// stays 2. In the third, the answer is JSON text, and its summary "a" is not repeated because the
// title row already says it. create_goal has a title and still shows nothing, as its presentation
// is not an inline one.
test.each<[string, unknown, unknown[]]>([
  [
    'task_hub_search',
    { items: Array(57).fill('a'), summary: 'b' },
    [{ '执行结果 57': Array(20).fill('a') }, ['数量=57'], text('b')],
  ],
  [
    'task_hub_search',
    { items: [{ name: 'a', state: 'open', text: 'b', link: 'c' }, { id: 1 }] },
    [{ '执行结果 2': ['a|open|b'] }, ['数量=2']],
  ],
  ['resource_node_move', '{"data": {"success": true, "title": "a", "summary": "a"}}', [['状态=已完成', '标题=a']]],
  ['resource_node_move', { error: 'gone' }, [text('gone', 'error')]],
  ['resource_node_move', {}, []],
  ['create_goal', { title: 'a' }, []],
  ['presentation_build', {}, [['状态=已完成', '演示文稿=演示文稿']]],
  [
    'image_generation_tool',
    { data: { images: ['https://a.test/1', 'file:///a'], image_url: 'https://a.test/1', prompt: 'Roof' } },
    [{ kind: 'image', source: 'https://a.test/1', alt: 'Roof' }],
  ],
  [
    'image_generation_tool',
    { images: ['blob:1', 'blob:2'] },
    [
      { kind: 'image', source: 'blob:1', alt: '生成图片（1）' },
      { kind: 'image', source: 'blob:2', alt: '生成图片（2）' },
    ],
  ],
  [
    'image_generation_tool',
    { images: ['ftp://a'], thumbnail: 'https://a.test/small' },
    [{ kind: 'image', source: 'https://a.test/small', alt: '生成图片' }],
  ],
  ['image_generation_tool', { status: 'processing' }, [['状态=生成中', '图片=生成图片']]],
  [
    'video_generation_tool',
    { video_url: 'https://a.test/v', thumbnail: 'https://a.test/p' },
    [{ kind: 'video', source: 'https://a.test/v', title: '生成视频', poster: 'https://a.test/p' }],
  ],
  ['video_generation_tool', { artifact: { status: 'generating', title: 'Roof' } }, [['状态=生成中', '视频=Roof']]],
  [
    'data_python_run',
    { metrics: { output_files: 0, wall_time_millis: 12 }, stdout: 'a' },
    [['状态=生成失败', '耗时=12 ms', '输出文件=0 个'], { kind: 'code', language: 'text', text: 'a' }],
  ],
  [
    'data_python_run',
    {
      status: 'completed',
      diagnostics: [{}, { message: 'no name', path: 'a.py', line: 3, severity: 'error', code: 'E1' }],
      output: { filename: 'a.csv', version: 2, byte_length: 9 },
    },
    [['状态=已完成'], { '代码诊断 1': ['no name|a.py:3|错误|E1'] }, { '生成的项目文件 1': ['a.csv|版本 2|9 B'] }],
  ],
  [
    'media_inspect',
    {
      verdict: 'pass',
      findings: [
        {
          observation: 'too dark',
          fix_hint: 'light',
          start_sec: 1,
          end_sec: 2.5,
          severity: 'major',
          modality: 'visual',
        },
      ],
    },
    [['结论=验收通过'], { '具体发现 1': ['too dark|修复建议：light|主要|画面|1s - 2.5s'] }],
  ],
  ['media_inspect', { verdict: 'answered' }, [text('审阅完成')]],
  [
    'presentation_template_list',
    { items: [{ name: 'Plain', scope: 'private', layout_count: 3 }, {}], selected_template: { name: 'Plain' } },
    [['当前选择=Plain'], { '可用 PPT 模板 2': ['Plain|个人模板|3 种布局'] }],
  ],
  [
    'presentation_template_list',
    { next_cursor: 'c' },
    [text('没有找到匹配的 PPT 模板', 'muted'), text('还有更多模板可供查找', 'muted')],
  ],
  [
    'presentation_template_inspect',
    {
      total_layout_count: 2,
      manifest: {
        editable_capabilities: ['text', 'odd', 'text', 'chart'],
        layouts: [{ family: 'cover', slots: [1] }, {}],
      },
    },
    [['布局总数=2', '可编辑内容=文字、图表'], { '已读取布局 2': ['封面|封面|1 个内容位置', '布局 2'] }],
  ],
  ['presentation_template_inspect', {}, [text('未返回可展示的模板信息', 'muted')]],
])('%s that answers %j shows %j', (name, result, blocks) => {
  // For images, the cases also hold that file and ftp addresses are not shown, that an address
  // given twice appears once, and that a thumbnail steps in when no listed image can be used.
  // Numbers are put into the alternative text only when there are several images.
  expect(tell(buildInlineToolResultBlocks(aCall(name), result))).toEqual(blocks)
})

test('a failure says why, as far as anybody knows', () => {
  const failed = aCall('web_fetch', { error: true, executionStatus: 'failed' })
  // The answer holds nothing to show, so the general sentence for a failure appears.
  expect(buildInlineToolResultBlocks(failed, {})).toEqual([text('执行失败', 'error')])
  // A detail on the call takes the place of that general sentence.
  expect(buildInlineToolResultBlocks({ ...failed, detail: 'No such page' }, {})).toEqual([
    text('No such page', 'error'),
  ])
  // Null, not an empty list: other families may still present this tool.
  expect(buildInlineToolResultBlocks(aCall('unknown'), {})).toBeNull()
})

test('presentations made slide by slide tell of each slide that needs attention', () => {
  // Page numbers come in both spellings, and the second issue says nothing about itself.
  const diagnostics = [
    { page_number: 3, issues: [{ kind: 'overflow', detail: 'too long' }] },
    { pageNumber: 5, issues: [{}] },
  ]
  // The hints are counted from the diagnostics, one on each page. The empty issue still gets an
  // entry, with the general title and its page.
  expect(
    tell(buildPresentationBuildBlocks({ status: 'completed', pageCount: 9, qa_status: 'needs_revision', diagnostics })),
  ).toEqual([
    ['状态=已生成', '总页数=9', '质量检查=待完善', '待处理布局提示=2'],
    { '布局检查 2': ['overflow|第 3 页|too long', '布局提示|第 5 页'] },
  ])
  // An explicit issue_count of 0 wins over the two diagnostics, so there is no row for hints. A
  // status without a translation is shown as it came.
  expect(tell(buildPresentationBuildBlocks({ status: 'odd', issue_count: 0, diagnostics }))?.[0]).toEqual(['状态=odd'])

  // Neither page has a usable number, so the place in the list supplies it: index 0 is page 1 and
  // index 1 is page 2.
  const failure = { status: 'failed', failed_pages: [{ error: 'no text' }, { page_number: null }], message: 'stopped' }
  expect(tell(buildPresentationGenerationBlocks('presentation_generation_failed', failure))).toEqual([
    ['状态=生成失败'],
    { '失败页面 2': ['第 1 页|第 1 页|no text', '第 2 页'] },
    text('stopped', 'error'),
  ])
  // Without a kind that tells of failure, the message is muted and not an error.
  expect(buildPresentationGenerationBlocks('', { message: 'a' })).toEqual([text('a', 'muted')])
  expect(tell(buildSlideRegenerationBlocks({ page_number: 2, message: 'done' }))).toEqual([
    ['重新生成页=2'],
    text('done', 'success'),
  ])
})
