/*
 * Reads the answers of the task hub tools into one common result. The tool's name gives the kind,
 * and the kind decides how each element is unwrapped and whether a confirmation can be asked for.
 * Every task is then given a source and an access record, and tasks without an id are dropped.
 * Calls to other tools give undefined.
 */
import { isJsonObject, ownMember } from '@quillstead/types/json-object'
import { listOrEmpty, textOrEmpty } from '@quillstead/types/untested-values'
import { toolWireName } from '../presentations.ts'
import type { ToolCallView } from '../types/calls.ts'
import type { TaskHubResultItem, TaskHubToolKind, TaskHubToolResult } from '../types/results.ts'
import { recordOrEmpty, scalarText } from '../values/readers.ts'

const TASK_HUB_TOOL_KINDS: Readonly<Record<string, TaskHubToolKind>> = {
  task_hub_search: 'search',
  task_hub_get_details: 'details',
  task_hub_list_my_tasks: 'my_tasks',
  task_hub_prepare_changes: 'proposal',
}

/** Whether the call shows tasks of the hub, as cards of their own. */
export function isTaskHubResultTool(call: ToolCallView): boolean {
  return kindOf(call) !== undefined
}

export function taskHubToolResult(call: ToolCallView): TaskHubToolResult | undefined {
  const kind = kindOf(call)
  if (!kind) return undefined
  const answer = recordOrEmpty(call.result ?? call.resultText)
  // Data and error are taken from the same level: inside result when that is an object, else from
  // the answer itself. An error beside a result object is therefore not read.
  const { data, error } = isJsonObject(answer.result) ? answer.result : answer
  const { items, result_set_id, proposal_id, requires_confirmation } = recordOrEmpty(data)
  const resultSetId = scalarText(result_set_id)
  const proposalId = scalarText(proposal_id)
  const errorCode = scalarText(recordOrEmpty(error).code)
  // Ids and codes that are empty are left out altogether, so their presence can be tested.
  // Confirmation needs both a proposal and the boolean true.
  return {
    kind,
    items: listOrEmpty(items)
      .map((element) => taskHubResultItem(taskIn(element, kind)))
      .filter((item) => item !== undefined),
    ...(resultSetId && { resultSetId }),
    ...(proposalId && { proposalId }),
    requiresConfirmation: kind === 'proposal' && requires_confirmation === true,
    ...(errorCode && { errorCode }),
  }
}

function taskHubResultItem(value: unknown): TaskHubResultItem | undefined {
  const item = recordOrEmpty(value)
  const id = textOrEmpty(item.id)
  if (!id) return undefined
  const source = recordOrEmpty(item.source)
  const access = recordOrEmpty(item.access)
  // The spreads come first so that the checked members replace the raw ones while all other
  // members of the task pass through. A task without a source is shown as coming from Task Hub.
  return {
    ...item,
    id,
    source: { ...source, id: scalarText(source.id) || 'task-hub', name: scalarText(source.name) || 'Task Hub' },
    access: {
      ...access,
      outcome: access.outcome === 'blocked' ? 'blocked' : 'full',
      reason_code: textOrEmpty(access.reason_code),
    },
  }
}

function kindOf(call: ToolCallView): TaskHubToolKind | undefined {
  // Looks at own members only, so a tool named constructor does not match what every object
  // inherits.
  return ownMember(TASK_HUB_TOOL_KINDS, toolWireName(call))
}

/** Some answers wrap each task. */
function taskIn(element: unknown, kind: TaskHubToolKind): unknown {
  const { item, task, catalog_item } = recordOrEmpty(element)
  if (kind === 'details') return item
  if (kind !== 'my_tasks') return element
  // The first wrapper that is an object with members wins: {task: {}, catalog_item: t} gives t.
  // With none filled the result is undefined, which has no id and is dropped later.
  return [task, catalog_item, item].find((wrapped) => isJsonObject(wrapped) && Object.keys(wrapped).length > 0)
}
