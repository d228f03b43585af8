/*
 * Checks what an unfolded step shows and what is copied from it. A table pairs calls with the
 * exact blocks expected and asks each time whether the step can be unfolded, since the two answers
 * must agree. Further tests follow the reason of a failure through translation and the blocks into
 * plain text. The last one sends malformed results through each known tool and some unregistered
 * ones, where all that counts is that nothing throws and the text stays well formed.
 */
import { RUN_REASONS } from '@quillstead/types/run-reasons'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { setInterfaceLocale } from '../../shell/text/i18n.ts'
import { toolCallDetailText } from './detail.ts'
import { buildToolExecutionPanelModel } from './execution-panel.ts'
import { HOSTILE_RESULTS } from './hostile-results.fixture.ts'
import { TOOL_PRESENTATIONS } from './presentations.ts'
import { buildToolResultBlocks, hasToolResultBlocks } from './result-blocks.ts'
import { buildToolResultSurfaceItem, sameToolResultSurfaceItem, toolResultSurfaceText } from './surface-item.ts'
import { toolPreviewTarget } from './targets.ts'
import { aCall } from './tool-call.fixture.ts'
import type { ToolCallView } from './types/calls.ts'

beforeAll(() => setInterfaceLocale('en-US'))

/**
 * Several rows repeat this detail as the error in the result, to see that the reason is shown once
 * and not twice.
 */
const failed: Partial<ToolCallView> = { executionStatus: 'failed', error: true, detail: 'No such file: a.md' }
const reason = { kind: 'text', text: failed.detail, tone: 'error' }
const blocksOf = (name: string, fields: Partial<ToolCallView>) => buildToolResultBlocks(aCall(name, fields))?.blocks

test.each<[string, Partial<ToolCallView>, unknown]>([
  ['delegate_task', { result: 'ok', summary: 'a' }, undefined],
  ['unknown', {}, undefined],
  ['unknown', { summary: ' done ' }, [{ kind: 'text', text: 'done' }]],
  ['unknown', { result: '', resultText: ' \n' }, undefined],
  ['unknown', { result: 42 }, [{ kind: 'text', text: '42' }]],
  ['unknown', { result: 'a\nb' }, [{ kind: 'text', text: 'a\nb', preformatted: true }]],
  ['unknown', { resultText: '{"a": 1}', summary: 'a' }, [{ kind: 'text', text: 'a' }]],
  ['files.read@2', { result: { view: { text: 'a' } }, executionStatus: 'awaiting', summary: 'a' }, undefined],
  ['artifact.presentation.author@1', { result: {}, summary: 'a' }, undefined],
  ['device.terminal.session.list@1', { result: { sessions: [] } }, undefined],
  ['read_file', { ...failed, result: { error: failed.detail } }, [reason]],
  ['files.read@2', failed, [reason]],
  [
    'run_terminal_command',
    { ...failed, result: { error: failed.detail }, arguments: { command: 'ls' } },
    [{ kind: 'code', text: '$ ls', commandLength: 4 }, reason],
  ],
  ['web_fetch', { ...failed, result: { error: failed.detail } }, [reason]],
])('%s with %j shows %j', (name, fields, blocks) => {
  // `toEqual` takes a property that is undefined for one that is missing, but `preformatted: true`
  // has to be there where it is expected. Among the rows, structured text from an unknown tool
  // gives way to the summary, while plain text over two lines is shown as it is.
  expect(blocksOf(name, fields)).toEqual(blocks)
  // No blocks means undefined, never an empty list, so this comparison is enough.
  expect(hasToolResultBlocks(aCall(name, fields))).toBe(blocks !== undefined)
})

test('why the model’s call came to nothing is told in the user’s language, and once', async () => {
  await setInterfaceLocale('zh-CN')
  // Registered before the first expectation, so that English comes back even when one fails; the
  // tests after this one rely on it.
  onTestFinished(async () => void (await setInterfaceLocale('en-US')))
  const call = { ...failed, detail: RUN_REASONS.noSuchTool }
  const told = [{ ...reason, text: '模型调用了一个不存在的工具。' }]
  // One tool that is not registered and one that is, as they reach their blocks by different ways.
  for (const name of ['repo_open', 'web_fetch']) {
    // The result holds the reason as it came, in its untranslated form, and still just the
    // translated one may appear.
    expect(blocksOf(name, { ...call, result: { error: call.detail } })).toEqual(told)
  }
})

test('what the agent hands over and writes down shows with its words', () => {
  const objective = 'Proofread the page'
  // The teammate and the task are known from the arguments only, the outcome from the result only;
  // the text has to bring both together.
  const delegation = aCall('delegation.delegate@3', {
    arguments: { name: 'Iris', objective },
    result: { activity_id: 'a', status: 'completed', result: 'Two slips.' },
  })
  expect(buildToolResultSurfaceItem(delegation)?.text).toBe(
    'Status: Done\nTeammate: Iris\nTask: Proofread the page\nTwo slips.',
  )
  // The words of the note stand in the arguments, while the result gives only its title and ids.
  const note = aCall('artifact.note.create@1', {
    arguments: { title: 'Guests', content: '64 names' },
    result: { artifact_id: 'a', title: 'Guests', content_id: 'c' },
  })
  expect(buildToolResultSurfaceItem(note)?.text).toBe('Note: Guests\n64 names')
})

test('a file is copied as its lines, anything else as all that it says', () => {
  const result = { content: 'a\n\n b', line_start: 1, line_end: 3, total_lines: 9 }
  // The later `line_end` replaces the 3 above. The call yields two blocks, yet the text below
  // holds the lines of the file alone.
  const call = aCall('read_file', { result: { ...result, line_end: 4 } })
  expect(buildToolResultBlocks(call)?.blocks).toHaveLength(2)
  const item = buildToolResultSurfaceItem(call)
  expect(item).toMatchObject({
    entryId: 'call',
    invocationId: null,
    status: 'complete',
    text: 'a\n\n b',
    label: 'content',
  })
  // The copy is another object with the same fields, so the items have to be compared by what they
  // hold and not by identity.
  expect(sameToolResultSurfaceItem(item!, buildToolResultSurfaceItem({ ...call })!)).toBe(true)
  expect(sameToolResultSurfaceItem(item!, { ...item!, text: 'b' })).toBe(false)
  // While a call is running there is no item, even if it has a result already.
  expect(buildToolResultSurfaceItem({ ...call, phase: 'running' })).toBeUndefined()

  const command = aCall('run_terminal_command', { result: { stdout: '\u001B[31ma', exit_code: 1 } })
  // Here the exit code is part of the text, ahead of the output, and the colour code is gone.
  expect(buildToolResultSurfaceItem(command)?.text).toBe('Exit code: 1\na')
  expect(
    toolResultSurfaceText({ blocks: [{ kind: 'progress', state: 'pending', title: 'a', measureLabel: 'b' }] }),
  ).toBeUndefined()
})

/** Those that nobody has registered are known by their names only. */
const OTHER_TOOLS =
  'decision_evaluate text_to_speech browser_tabs computer_use memory todo clarify skill_view image_analyze recall write ' +
  'get_activity team_mission_status team_mission_graph_summary mcp__figma__get_metadata unknown'
/**
 * Canonical keys bring in each registered version. The first piece of the other names ends in a
 * space, without which `write` and `get_activity` would be joined into one name.
 */
const TOOLS = [...TOOL_PRESENTATIONS.map(({ canonicalKey }) => canonicalKey), ...OTHER_TOOLS.split(' ')]

test.each(HOSTILE_RESULTS)('%s harm no step', (_, value) => {
  for (const name of TOOLS) {
    // The value comes bare, wrapped as a result and as an item of a list, since families look for
    // their data at different depths.
    for (const result of [value, { result: value }, { items: [value] }]) {
      const call = aCall(name, { result, arguments: { questions: value, parameters: value } })
      // `isWellFormed` is false for half a surrogate pair, as is left when text is cut through an
      // emoji. Having no text is fine too.
      expect(buildToolResultSurfaceItem(call)?.text.isWellFormed() ?? true).toBe(true)
      // What these three return doesn't matter here; they only must not throw.
      toolCallDetailText(call)
      toolPreviewTarget(call)
      buildToolExecutionPanelModel(call)
    }
  }
})
