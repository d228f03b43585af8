import { decodeReply } from '@quillstead/agent-protocol/codec'
import type { ProjectTaskTarget as TargetMessage } from '@quillstead/agent-protocol/conversation_records'
import {
  ListProjectTasksResponseSchema,
  type ProjectTask as TaskMessage,
  type ProjectTaskPageCursor,
} from '@quillstead/agent-protocol/runtime'
import type {
  ProductCoordinationProject,
  ProjectTask,
  ProjectTaskPage,
  ProjectTaskStatus,
} from '@quillstead/types/coordination-projects'
import {
  parseProjectTaskTarget,
  PROJECT_TASK_TARGET_FIELDS,
  type ProjectTaskTarget,
} from '@quillstead/types/project-task-target'
import { productCoordinationProject } from './coordination-projects.ts'
import { ifSet, withoutAbsent } from './product-record.ts'

const MAX_TASKS = 128

/** A page is taken only when each of its tasks belongs to the project's current revision and lease. */
export function decodeProjectTaskPage(bytes: Uint8Array): ProjectTaskPage {
  const reply = decodeReply(ListProjectTasksResponseSchema, bytes)
  if (!reply.project || reply.tasks.length > MAX_TASKS) throw new Error('Invalid project task page')
  const project = productCoordinationProject(reply.project)
  const workItems = new Set<string>()
  const tasks = reply.tasks.map((task) => projectTask(task, project, workItems))
  return withoutAbsent<ProjectTaskPage>({
    project,
    tasks,
    next_cursor: ifSet(reply.nextCursor, (cursor) => taskCursor(cursor, project, tasks)),
  })
}

export function productProjectTaskTarget(message: TargetMessage | undefined): ProjectTaskTarget | undefined {
  return parseProjectTaskTarget(ifSet(message, targetFields))
}

/** Whether a command that was prepared for a request names the same target as the request. */
export function preparedProjectTaskTargetMatches(
  message: TargetMessage | undefined,
  expected: ProjectTaskTarget | undefined,
): boolean {
  if (!message || !expected) return !message && !expected
  const target = parseProjectTaskTarget(expected)
  const prepared = targetFields(message)
  return PROJECT_TASK_TARGET_FIELDS.every((field) => prepared[field] === target?.[field])
}

function projectTask(task: TaskMessage, project: ProductCoordinationProject, workItems: Set<string>): ProjectTask {
  const target = productProjectTaskTarget(task.target)
  if (!target) throw new Error('Project task target missing')
  const { objective, status } = task
  const { coordination_lease: lease } = project
  if (
    target.project_id !== project.project_id ||
    target.project_revision !== project.revision ||
    target.controller_conversation_id !== lease?.holder_conversation_id ||
    target.controller_fencing_token !== lease.fencing_token ||
    objective.trim() === '' ||
    !isTaskStatus(status) ||
    workItems.has(target.work_item_id)
  ) {
    throw new Error('Inconsistent project task page')
  }
  workItems.add(target.work_item_id)
  return withoutAbsent<ProjectTask>({
    target,
    objective,
    status,
    owner_conversation_id: task.ownerConversationId?.value,
  })
}

function taskCursor(
  cursor: ProjectTaskPageCursor,
  project: ProductCoordinationProject,
  tasks: ProjectTask[],
): ProjectTaskPage['next_cursor'] {
  const work_item_id = tasks.at(-1)?.target.work_item_id
  const project_revision = cursor.projectRevision.toString()
  if (!work_item_id || cursor.workItemId !== work_item_id || project_revision !== project.revision) {
    throw new Error('Invalid project task cursor')
  }
  return { work_item_id, project_revision }
}

function targetFields(message: TargetMessage): Partial<ProjectTaskTarget> {
  return {
    project_id: message.projectId?.value,
    work_item_id: message.workItemId,
    project_revision: message.projectRevision.toString(),
    work_item_revision: message.workItemRevision.toString(),
    controller_conversation_id: message.controllerConversationId?.value,
    controller_fencing_token: message.controllerFencingToken.toString(),
    assignment_epoch: message.assignmentEpoch?.toString(),
  }
}

const TASK_STATUSES: ReadonlySet<string> = new Set<ProjectTaskStatus>([
  'queued',
  'ready',
  'active',
  'blocked',
  'verifying',
  'completed',
  'superseded',
  'cancelled',
])

function isTaskStatus(status: string): status is ProjectTaskStatus {
  return TASK_STATUSES.has(status)
}
