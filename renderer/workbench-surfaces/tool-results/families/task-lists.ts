/*
 * Recognises tools that keep a plan or a list of tasks and reads the tasks out of their calls. One
 * path makes the block that is drawn; the other tells the conversation which list changed, its
 * phase and whether to merge. Both rely on the same bounded search for tasks and on the same table
 * of status words. Values may be objects or JSON text at each layer, and empty records count as
 * absent, so the fallbacks move on to the next place.
 */
import { isJsonObject, type JsonObject } from '@quillstead/types/json-object'
import { translate } from '../../../shell/text/translate.ts'
import type { Family, ToolTaskItem, ToolTaskStatus } from '../types/blocks.ts'
import type { ToolTaskProgress } from '../types/results.ts'
import { itemsOf } from '../values/entry-items.ts'
import { MAX_DEPTH, parseJsonLoose } from '../values/json.ts'
import { members } from '../values/members.ts'
import { toolNameKey } from '../values/names.ts'
import { firstNumeric } from '../values/numbers.ts'
import { firstScalarText, firstStringText, scalarText } from '../values/readers.ts'

/**
 * Names are brought to a common form before they are looked up here, so entries must be written in
 * that form. Versions are part of the name and each accepted one is listed.
 */
const PLAN_TOOL_NAMES = ['plan_get', 'plan_update', 'plan.get@1', 'plan.update@1', 'plan.get@2', 'plan.update@2']
const TASK_LIST_TOOL_NAMES = ['todo', 'list_tasks', 'task_list', 'todo_list', 'todo_list_tool', 'update_plan']

export function isPlanTool(name: string): boolean {
  return PLAN_TOOL_NAMES.includes(toolNameKey(name))
}

/** Whether the tool keeps a plan or a list of tasks. */
export function isTaskListTool(name: string): boolean {
  // The last test finds the Chinese words for task list anywhere in the raw name, so a name such
  // as 更新任务列表 counts as well.
  return isPlanTool(name) || TASK_LIST_TOOL_NAMES.includes(toolNameKey(name)) || name.includes('任务列表')
}

/** The tasks as they stand after the call. */
export const taskListBlocks: Family = (call, value) => {
  if (!isTaskListTool(call.name)) return null
  const answer = parseFilledRecord(value)
  const inner = parseFilledRecord(answer?.data) ?? answer
  const result = parseFilledRecord(inner?.result) ?? parseFilledRecord(inner?.value) ?? inner
  const current = parseFilledRecord(result?.current) ?? result
  const plan = parseFilledRecord(current?.plan)
  // A filled plan is searched first. The raw value is the last resort, which is what lets a bare
  // array of tasks work, since no record can be read from it.
  const items = extractToolTaskItems(plan ?? result ?? inner ?? value)
  if (items.length === 0) return null

  const said = firstScalarText(plan?.phase, result?.phase, result?.status, inner?.phase, inner?.status)
  const revision = firstNumeric(plan?.revision, result?.revision)
  // A phase or status in words wins. The revision is used only without one: revision 4 then reads
  // Revision 4 in English.
  const phase =
    said || (revision === undefined ? '' : translate('desktop.toolResults.taskLists.revision', { number: revision }))
  // Steps of a plan are known by their place, so their own ids are replaced, starting from
  // plan-step-1. Other lists keep the ids that were read or made for them.
  const shown = isPlanTool(call.name)
    ? {
        items: items.map((item, index) => ({ ...item, id: `plan-step-${index + 1}` })),
        title: translate('desktop.toolResults.taskLists.plan'),
      }
    : { items }
  return [{ kind: 'taskList', ...shown, ...(phase && { phase }) }]
}

/**
 * Arguments and results are unknown because they may arrive parsed or as JSON text; both are
 * accepted.
 */
export interface ToolTaskProgressInput {
  readonly name: string
  readonly arguments?: unknown
  readonly result?: unknown
  readonly resultText?: string
  readonly status?: string
  readonly phase?: string
  readonly taskListId?: string
}

/** What the call tells of the tasks that the conversation is about. Nothing for other tools. */
export function parseToolTaskProgress(call: ToolTaskProgressInput): ToolTaskProgress | undefined {
  if (!isTaskListTool(call.name)) return undefined
  const [args, result, resultText] = [call.arguments, call.result, call.resultText].map(parseJsonLoose)
  // The first source that holds tasks wins: the result, then its text, then the arguments. What
  // was asked for thus serves only while the answer shows no tasks, as with an empty result.
  const tasks = [result, resultText, args].map((value) => extractToolTaskItems(value)).find((items) => items.length > 0)
  if (!tasks) return undefined

  // Empty records stand in for what is missing, so the members below can be read without further
  // tests.
  const asked = parseFilledRecord(args) ?? {}
  const outer = parseFilledRecord(result) ?? parseFilledRecord(resultText) ?? {}
  const answer = parseFilledRecord(outer.result) ?? parseFilledRecord(outer.value) ?? outer
  const plan = parseFilledRecord((parseFilledRecord(answer.current) ?? answer).plan) ?? {}
  const isPlan = isPlanTool(call.name)
  // What the answer says goes before what was asked, and the call's own fields come last. Merging
  // is the exception: the argument goes first, and since only null and undefined fall through, an
  // explicit false there overrules a true in the answer. A plan never merges.
  return {
    kind: isPlan ? 'run_plan' : 'task_list',
    taskListId:
      firstStringText(
        ...members(answer, 'task_list_id'),
        ...members(outer, 'task_list_id', 'list_id'),
        ...members(asked, 'task_list_id', 'list_id'),
        call.taskListId,
      ) || 'current',
    phase:
      firstStringText(
        plan.phase,
        answer.phase,
        answer.status,
        outer.phase,
        outer.status,
        asked.phase,
        asked.status,
        call.phase,
        call.status,
      ) || 'planning',
    tasks,
    merge: !isPlan && isMergeFlag(asked.merge ?? answer.merge ?? outer.merge),
  }
}

/** The tasks in an answer, however it wraps them. */
export function extractToolTaskItems(value: unknown, depth = 0): ToolTaskItem[] {
  // The limit keeps an answer that wraps itself thousands of times from exhausting the stack; such
  // an answer simply has no tasks.
  if (depth > MAX_DEPTH) return []
  const parsed = parseJsonLoose(value)
  if (Array.isArray(parsed)) return itemsOf(parsed, toolTaskItem)
  const record = parseFilledRecord(parsed)
  if (!record) return []
  // The presence of current settles the search even when it is empty or null, so older tasks
  // beside it do not reappear as if they were current.
  if ('current' in record) return extractToolTaskItems(record.current, depth + 1)
  for (const name of ['steps', 'tasks', 'todos', 'items', 'plan', 'value', 'data', 'result', 'output']) {
    const items = extractToolTaskItems(record[name], depth + 1)
    if (items.length > 0) return items
  }
  return []
}

export function normalizeTaskStatus(value: unknown): ToolTaskStatus {
  // The word is brought to the form of the table first, so In Progress and in-progress both give
  // in_progress. Words that are not in the table, and null, give unknown.
  return STATUSES.get(toolNameKey(scalarText(value))) ?? 'unknown'
}

/**
 * Written by status for reading, then turned around so that each word leads to its status. A word
 * must stand under one status only, as a later entry would silently replace an earlier one.
 */
const STATUSES: ReadonlyMap<string, ToolTaskStatus> = new Map(
  Object.entries({
    completed: ['completed', 'complete', 'done', 'success', 'succeeded'],
    in_progress: ['in_progress', 'running', 'active', 'working', 'executing'],
    cancelled: ['cancelled', 'canceled', 'interrupted', 'terminated', 'stopped', 'aborted'],
    failed: ['failed', 'fail', 'failure', 'error', 'errored'],
    blocked: ['blocked'],
    pending: ['pending', 'todo', 'ready', 'waiting', 'waiting_dependency', 'queued'],
  } satisfies Partial<Record<ToolTaskStatus, string[]>>).flatMap(([status, words]) =>
    words.map((word) => [word, status as ToolTaskStatus]),
  ),
)

function toolTaskItem(element: unknown, index: number): ToolTaskItem | undefined {
  const task = parseFilledRecord(element) ?? {}
  const content = firstStringText(task.content, task.title, task.text, task.task, task.name)
  // A task without any text is dropped, even when it has an id.
  if (!content) return undefined
  // An id of its own is preferred; otherwise the position counts from one, so index 1 gives
  // task-2.
  const id = firstStringText(task.id, task.key, ...members(task, 'step_id', 'task_id'))
  return { id: id || `task-${index + 1}`, content, status: normalizeTaskStatus(task.status) }
}

function isMergeFlag(value: unknown): boolean {
  // Text is accepted in any case and with spaces around it, so ' YES ' is true. Other numbers,
  // other words and a missing value are all false.
  return value === true || value === 1 || /^\s*(true|yes|on|merge)\s*$/i.test(typeof value === 'string' ? value : '')
}

/** Empty ones say nothing. */
function parseFilledRecord(value: unknown): JsonObject | undefined {
  // Parsing comes before the test, so a record in JSON text passes too. Arrays and empty records
  // give undefined, which lets the ?? chains above go on to the next candidate.
  const parsed = parseJsonLoose(value)
  return isJsonObject(parsed) && Object.keys(parsed).length > 0 ? parsed : undefined
}
