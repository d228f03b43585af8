import { isJsonObject } from './json-object.ts'
import { isRuntimeIdentifier } from './uuid.ts'

/**
 * The task of a project that a message or a command works on. It pins what its sender saw: the revisions of both, and
 * the lease of the conversation that controls the project. Numbers are positive, in decimal digits.
 */
export interface ProjectTaskTarget {
  readonly project_id: string
  readonly work_item_id: string
  readonly project_revision: string
  readonly work_item_revision: string
  readonly controller_conversation_id: string
  readonly controller_fencing_token: string
  readonly assignment_epoch?: string
}

export const PROJECT_TASK_TARGET_FIELDS: readonly (keyof ProjectTaskTarget)[] = [
  'project_id',
  'work_item_id',
  'project_revision',
  'work_item_revision',
  'controller_conversation_id',
  'controller_fencing_token',
  'assignment_epoch',
]

/** An absent value gives none. */
export function parseProjectTaskTarget(value: unknown): ProjectTaskTarget | undefined {
  if (value === undefined) return undefined
  if (!isJsonObject(value)) throw new Error('Invalid project task target')
  const known: readonly string[] = PROJECT_TASK_TARGET_FIELDS
  if (!Object.keys(value).every((field) => known.includes(field))) {
    throw new Error('Invalid project task target fields')
  }
  const fields: Partial<Record<keyof ProjectTaskTarget, unknown>> = value
  const { project_id, work_item_id, controller_conversation_id } = fields
  if (
    !isRuntimeIdentifier(project_id) ||
    !isRuntimeIdentifier(work_item_id) ||
    !isRuntimeIdentifier(controller_conversation_id)
  ) {
    throw new Error('Invalid project task identity')
  }
  const { project_revision, work_item_revision, controller_fencing_token, assignment_epoch } = fields
  if (
    !isVersion(project_revision) ||
    !isVersion(work_item_revision) ||
    !isVersion(controller_fencing_token) ||
    (assignment_epoch !== undefined && !isVersion(assignment_epoch))
  ) {
    throw new Error('Invalid project task version')
  }
  return Object.freeze({
    project_id,
    work_item_id,
    project_revision,
    work_item_revision,
    controller_conversation_id,
    controller_fencing_token,
    ...(assignment_epoch !== undefined && { assignment_epoch }),
  })
}

const MAX_VERSION = 2n ** 64n - 1n

function isVersion(value: unknown): value is string {
  return typeof value === 'string' && /^[1-9][0-9]{0,19}$/.test(value) && BigInt(value) <= MAX_VERSION
}
