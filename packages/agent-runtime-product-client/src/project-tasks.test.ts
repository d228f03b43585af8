import { create } from '@bufbuild/protobuf'
import { ProjectTaskTargetSchema } from '@quillstead/agent-protocol/conversation_records'
import { ListProjectTasksResponseSchema } from '@quillstead/agent-protocol/runtime'
import { describe, expect, it, test } from 'vitest'
import { encode, id, refusedField, TIME, uuid } from './messages.fixture.ts'
import { decodeProjectTaskPage, preparedProjectTaskTargetMatches, productProjectTaskTarget } from './project-tasks.ts'

const target = {
  projectId: id(1),
  workItemId: uuid(2),
  projectRevision: 4n,
  workItemRevision: 5n,
  controllerConversationId: id(6),
  controllerFencingToken: 8n,
}
const targetRecord = {
  project_id: uuid(1),
  work_item_id: uuid(2),
  project_revision: '4',
  work_item_revision: '5',
  controller_conversation_id: uuid(6),
  controller_fencing_token: '8',
}
const targetMessage = (part: object = {}) => create(ProjectTaskTargetSchema, { ...target, ...part })

describe('the target of a task', () => {
  it('is read from a message', () => {
    expect(productProjectTaskTarget(targetMessage())).toStrictEqual(targetRecord)
    expect(productProjectTaskTarget(targetMessage({ assignmentEpoch: 9n }))?.assignment_epoch).toBe('9')
    expect(productProjectTaskTarget(undefined)).toBeUndefined()
    const refuse = (part: object) => () => productProjectTaskTarget(targetMessage(part))
    expect(refuse({ projectId: undefined })).toThrow('Invalid project task identity')
    expect(refuse({ assignmentEpoch: 0n })).toThrow('Invalid project task version')
  })

  it('matches the one of a request only when all its members do', () => {
    const matches = (part?: object, expected?: object) =>
      preparedProjectTaskTargetMatches(part && targetMessage(part), expected && { ...targetRecord, ...expected })
    expect(matches()).toBe(true)
    expect(matches({})).toBe(false)
    expect(matches(undefined, {})).toBe(false)
    expect(matches({}, {})).toBe(true)
    expect(matches({ assignmentEpoch: 9n }, { assignment_epoch: '9' })).toBe(true)
    expect(matches({}, { assignment_epoch: '9' })).toBe(false)
    expect(matches({ assignmentEpoch: 9n }, {})).toBe(false)
    expect(matches({ controllerFencingToken: 7n }, {})).toBe(false)
    expect(matches({ workItemId: uuid(3) }, {})).toBe(false)
    expect(() => matches({}, { project_revision: '0' })).toThrow('Invalid project task version')
  })
})

describe('a page of tasks', () => {
  const lease = { leaseId: id(7), holderConversationId: id(6), fencingToken: 8n, acquiredAt: TIME, expiresAt: TIME }
  const project = {
    projectId: id(1),
    tenantId: id(2),
    ownerPrincipalId: id(3),
    title: 'Move',
    revision: 4n,
    coordinationLease: lease,
    createdAt: TIME,
    updatedAt: TIME,
  }
  const task = (part: object = {}, targetPart: object = {}) => ({
    target: { ...target, ...targetPart },
    objective: ' Pack ',
    status: 'ready',
    ...part,
  })
  const decode = (page: object) => decodeProjectTaskPage(encode(ListProjectTasksResponseSchema, { project, ...page }))

  it('has the tasks of one project', () => {
    const tasks = [task(), task({ ownerConversationId: id(9), status: 'superseded' }, { workItemId: uuid(3) })]
    const nextCursor = { workItemId: uuid(3), projectRevision: 4n }
    const page = decode({ tasks, nextCursor })
    expect(page.project).toMatchObject({ project_id: uuid(1), revision: '4' })
    expect(page.tasks).toStrictEqual([
      { target: targetRecord, objective: ' Pack ', status: 'ready' },
      {
        target: { ...targetRecord, work_item_id: uuid(3) },
        objective: ' Pack ',
        status: 'superseded',
        owner_conversation_id: uuid(9),
      },
    ])
    expect(page.next_cursor).toStrictEqual({ work_item_id: uuid(3), project_revision: '4' })
    expect(Object.keys(decode({}))).toEqual(['project', 'tasks'])
  })

  it('has at most 128 of them', () => {
    const tasks = Array.from({ length: 129 }, (_, index) => task({}, { workItemId: uuid(index + 10) }))
    expect(decode({ tasks: tasks.slice(1) }).tasks).toHaveLength(128)
    expect(() => decode({ tasks })).toThrow('Invalid project task page')
    expect(() => decode({ project: undefined })).toThrow('Invalid project task page')
  })

  test.each([
    ['of another project', task({}, { projectId: id(9) })],
    ['at an older revision', task({}, { projectRevision: 3n })],
    ['under another conversation', task({}, { controllerConversationId: id(9) })],
    ['under an older lease', task({}, { controllerFencingToken: 7n })],
    ['without an objective', task({ objective: ' \n' })],
    ['of an unknown status', task({ status: 'done' })],
    ['that stands there twice', task()],
  ])('is refused for a task %s', (_, wrong) => {
    const tasks = [task(), wrong]
    expect(() => decode({ tasks })).toThrow('Inconsistent project task page')
  })

  it('is refused for a task without a target, or of a project that nobody leases', () => {
    expect(() => decode({ tasks: [{ objective: 'Pack', status: 'ready' }] })).toThrow('Project task target missing')
    const unleased = { ...project, coordinationLease: undefined }
    expect(() => decode({ project: unleased, tasks: [task()] })).toThrow('Inconsistent project task page')
    expect(refusedField(() => decode({ project: { ...project, revision: 0n } }))).toBe('Project revision')
  })

  test.each([
    [[], { workItemId: uuid(2), projectRevision: 4n }],
    [[], { workItemId: '', projectRevision: 4n }],
    [[task()], { workItemId: uuid(3), projectRevision: 4n }],
    [[task()], { workItemId: uuid(2), projectRevision: 3n }],
  ])('is refused when it does not end where the next one begins', (tasks, nextCursor) => {
    expect(() => decode({ tasks, nextCursor })).toThrow('Invalid project task cursor')
  })
})
