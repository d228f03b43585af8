/*
 * Checks how a tool's name, id, arguments and answer decide what is shown of a call. Names go
 * straight to toolClassifier, while calls that ask a question are mostly built by the request
 * helper and read back as data or as a card. Large results are compared with toMatchObject, which
 * ignores members that aren't listed but wants arrays of the same length.
 */
import { beforeAll, expect, test } from 'vitest'
import { setInterfaceLocale } from '../../shell/text/i18n.ts'
import type { InteractionToolCall } from './interaction-data.ts'
import { runtimeSkillDisplay, skillRefKey } from './runtime-skills.ts'
import { normalizeToolName, toolClassifier } from './tool-classifier.ts'

// The labels expected below are Chinese, so the locale has to be set before the first test body
// asks for one.
beforeAll(() => setInterfaceLocale('zh-CN'))

// 'odd' has no label and keeps its name, while 'odd@2' gets the general one. 'constructor' would
// fail if the lookup found what plain objects inherit.
test.each([
  [' Web-Search@3 ', '网络搜索', true],
  ['system.time.current', '查看时间', true],
  ['odd@2', '工具调用', false],
  ['odd', 'odd', false],
  ['constructor', 'constructor', false],
  ['artifact_note_create', '创建笔记', false],
  ['Todo_List_Tool', '任务列表管理', true],
  ['any_task_agent', 'any_task_agent', true],
  ['xiaohongshu_search_task_agent', 'xiaohongshu_search_task_agent', false],
  ['workspace_ls_tool', 'workspace_ls_tool', true],
  ['', '', false],
])('%j is called “%s” and shown inline: %s', (name, label, isInline) => {
  expect(toolClassifier.getToolDisplayName(name)).toBe(label)
  expect(toolClassifier.shouldShowInlineDisplay(name)).toBe(isInline)
})

test('names and ids say what kind of tool it is', () => {
  expect(normalizeToolName('Jina.web-Parser tool@12')).toBe('jina_web_parser_tool')
  expect(['odd@2', 'artifact_x_build@2', ''].map(toolClassifier.isInlineToolResultTool)).toEqual([true, false, false])
  const ids = ['tool_ask_input_7', 'tool_ask_input', undefined]
  // The trailing number is required: 'tool_ask_input' without it yields null.
  expect(ids.map(toolClassifier.extractInteractionSubToolFromId)).toEqual(['ask_input', null, null])
  // isTodoListTool compares exactly and misses the capitals; for a tool named 'x' the kind alone
  // is enough.
  expect([
    toolClassifier.isTodoListTool('Todo_List_Tool'),
    toolClassifier.isInteractionTool('x', 'interaction'),
  ]).toEqual([false, true])
})

const request = (args: object): InteractionToolCall => ({
  function_name: 'interaction_request',
  interaction_id: 'i',
  arguments: { kind: 'single_select', title: 'Which?', ...args },
})

test('a question counts as asked when all of it has arrived', () => {
  const isComplete = toolClassifier.areInteractionArgsComplete
  // A select needs choices, a text input doesn't. The arrow keeps map's index from arriving as the
  // second argument, which carries the result.
  expect(
    [request({}), request({ choices: ['a'] }), request({ kind: 'text_input' })].map((call) => isComplete(call)),
  ).toEqual([false, true, true])
  expect(isComplete(request({ choices: ['a'] }), { result: { arguments_complete: false } })).toBe(false)
  expect(isComplete({ function_name: 'ask_select', arguments: { question: 'a' } })).toBe(false)
  expect(isComplete({ function_name: 'other', arguments: {} })).toBe(false)
})

test('an answered question tells what was chosen', () => {
  const answer = { status: 'submitted', response: { values: ['b'] } }
  const options = [{ value: 'a' }, { value: 'b', label: 'B' }, 'c']
  // Three options go in and two come out: the bare string 'c' is dropped. 'a' has no label and is
  // shown by its value.
  expect(
    toolClassifier.getInteractionToolData(request({ kind: 'multi_select', options }), { result: answer }),
  ).toMatchObject({
    options: [{ label: 'a', disabled: true }, { label: 'B' }],
    selected_labels: ['B'],
    result: { success: true, user_input: null },
  })
  const canceled = toolClassifier.getInteractionToolData(request({ kind: 'confirm' }), {
    result: { status: 'cancelled' },
  })
  expect(canceled).toMatchObject({
    success: false,
    selected_options: [],
    options: [{ label: '确认' }, { label: '取消' }],
  })
  // Without a function_name the tool is known by its id, tool_ask_select_1. Index 1 then selects
  // 'b', whose id is its position as a string.
  const asked = { tool_call_id: 'tool_ask_select_1', arguments: { options: ['a', 'b'] } }
  expect(toolClassifier.getInteractionToolData(asked, { result: { selected_indexes: [1] } })).toMatchObject({
    title: '请选择',
    options: [{ selected: false }, { id: '1', selected: true }],
  })
})

// What matches an option is a selection, and what matches none becomes the user's own input, so
// one answer can be split into '9:15' and 'on foot'.
test.each([
  ['confirm', { confirmed: true }, ['yes'], null],
  ['confirm', { confirmed: false }, ['no'], null],
  ['single_select', { value: '10:40' }, ['10:40'], null],
  ['single_select', { value: 'The night train' }, [], 'The night train'],
  ['multi_select', { values: ['9:15', 'on foot'] }, ['9:15'], 'on foot'],
  ['text_input', { text: 'By the sea' }, [], 'By the sea'],
])('of a %s the answer %j is shown', (kind, answer, selected, input) => {
  // The agent may name its options by their labels alone.
  const call = request({ kind, ...(kind.endsWith('select') && { options: [{ label: '9:15' }, { label: '10:40' }] }) })
  expect(toolClassifier.getInteractionToolData(call, answer)).toMatchObject({
    selected_options: selected,
    user_input: input,
    status: 'submitted',
  })
})

test('a card offers the answers', () => {
  const card = (call: InteractionToolCall) => toolClassifier.getInteractionCardProps(call, undefined, 'c')
  const select = (preset: unknown) => ({
    function_name: 'ask_select',
    tool_call_id: 't',
    arguments: { options: ['a', 'b'], default: preset },
  })
  // A preset may be an index, a value or a list of indexes: 'a' stands at position 0 and gives
  // '0'.
  expect([1, 'a', [0, 1]].map((preset) => card(select(preset))?.selectedOptions)).toEqual([['1'], ['0'], ['0', '1']])
  expect(card(select(0))).toMatchObject({ interactionId: 't', allowSkip: true, allowCancel: true, apiMode: 'legacy' })
  expect(card(request({ kind: 'text_input', required: false }))).toMatchObject({
    interactionId: 'i',
    allowSkip: false,
    apiMode: 'runtime',
    textInputConfig: { max_length: 8000, required: false },
  })
  const approval = { interaction_type: 'approval', interaction: { title: 'Run it?' }, arguments: {} }
  // The empty object accepts a second option of any content, but there must be exactly two.
  expect(card(approval)).toMatchObject({
    interactionType: 'authorize',
    title: 'Run it?',
    options: [{ id: 'authorize' }, {}],
  })
  expect(card({ function_name: 'ask_input' })).toBeNull()
})

test('skills are shown under their own names, or not at all', () => {
  // Case and version don't matter. A hidden skill still gets an icon, and an unknown one has no
  // localizationKey.
  expect(['Media-Creation@2', 'quillstead-base@3', 'mine'].map(runtimeSkillDisplay)).toEqual([
    { visible: true, localizationKey: 'mediaCreation', iconKind: 'image' },
    { visible: false, iconKind: 'home' },
    { visible: true, iconKind: 'skill' },
  ])
  expect(['@a', '@a@2'].map(skillRefKey)).toEqual(['@a', '@a'])
})
