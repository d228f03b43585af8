import type { ToolTaskItem, ToolTaskStatus } from '../../../workbench-surfaces/tool-results/types/blocks.ts'
import { parseToolTaskProgress } from '../../../workbench-surfaces/tool-results/families/task-lists.ts'
import type { ConversationEntry } from '../../domain/entry.ts'
import type { ActivityStatus } from '../../domain/snapshot.ts'
import { oncePer } from '../../domain/stable-results.ts'
import { isTerminalRunStatus } from '../../domain/status-tests.ts'
import type { MissionGraphSummary } from '../../projections/mission-summary.ts'

/** How far the work of a conversation is. */
export interface TaskProgress {
  readonly kind: 'run_plan' | 'task_list' | 'mission'
  readonly tasks: readonly ToolTaskItem[]
}

/** What the agent has last said of its plan, with the lists that only add to it. */
export function planProgressOf(entries: readonly ConversationEntry[]): TaskProgress | undefined {
  let tasks: readonly ToolTaskItem[] = []
  for (const entry of entries.toReversed()) {
    const told = toldBy(entry)
    if (!told) continue
    tasks = mergeTasks(told.tasks, tasks)
    if (!told.merge) return { kind: told.kind, tasks }
  }
  return tasks.length > 0 ? { kind: 'task_list', tasks } : undefined
}

/** The steps of a mission, and last the mission itself. */
export function missionProgressOf({ rootId, title, status, nodes }: MissionGraphSummary): TaskProgress | undefined {
  const root = nodes.find(({ id }) => id === rootId)
  const steps = nodes.filter((node) => node !== root)
  if (steps.length === 0) return undefined
  const tasks = steps.map((step) => ({
    id: step.id,
    content: step.title || step.summary || step.ownerName,
    status: TASK_STATUSES[step.status],
  }))
  const whole = { id: `${rootId}:mission-status`, content: root?.summary || root?.title || title }
  return { kind: 'mission', tasks: [...tasks, { ...whole, status: TASK_STATUSES[status] }] }
}

/** New values win, new tasks come last. */
function mergeTasks(known: readonly ToolTaskItem[], added: readonly ToolTaskItem[]): readonly ToolTaskItem[] {
  return added.length === 0 ? known : [...new Map([...known, ...added].map((task) => [task.id, task])).values()]
}

const toldBy = oncePer(({ kind, tool, status, runId, runStatus }: ConversationEntry) => {
  // A call that came to nothing has changed no plan, whatever it asked for.
  if (kind !== 'tool' || !tool || status === 'failed' || status === 'cancelled') return undefined
  const told = parseToolTaskProgress({ ...tool, status, taskListId: tool.toolCallId ?? runId ?? '' })
  if (!told || !isTerminalRunStatus(runStatus)) return told
  // The agent has gone without saying more of it.
  const tasks = told.tasks.map((task) =>
    task.status === 'in_progress' ? { ...task, status: 'pending' as const } : task,
  )
  return { ...told, tasks }
})

const TASK_STATUSES: Readonly<Record<ActivityStatus, ToolTaskStatus>> = {
  pending: 'pending',
  planning: 'in_progress',
  waiting: 'pending',
  waiting_approval: 'blocked',
  running: 'in_progress',
  partial: 'in_progress',
  blocked: 'blocked',
  cancelling: 'in_progress',
  cancelled: 'cancelled',
  completed: 'completed',
  failed: 'failed',
  interrupted: 'cancelled',
}
