import { expect, test, vi } from 'vitest'
import { aRun, anItem } from '../../conversation/domain/conversation.fixture.ts'
import { ConversationApplicationError } from '../../conversation/domain/errors.ts'
import { RunId } from '../../conversation/domain/identifiers.ts'
import { CONVERSATION_MODES } from '../../conversation/domain/conversation-modes.ts'
import type { ModelSelection } from '../../model-connections/model-records.ts'
import { aFactory } from '../commands/commands.fixture.ts'
import { activeRunOf } from './active-run.ts'
import {
  ConversationController,
  type ConversationSendInput,
  type ConversationTurnOperations,
} from './conversation-controller.ts'
import { CREATION_PARTICIPANT } from './creation-options.ts'
import { applyExecutionParticipantNames, type ExecutionParticipant } from './execution-participant.ts'
import { openSession } from './scripted-conversation.fixture.ts'

const agent: ExecutionParticipant = { ...CREATION_PARTICIPANT, id: 'agent', name: 'Ada', model: 'pen' }
const workspace = { id: 'w', name: 'Website', path: '/website', runtimeScopeId: 's', removable: true }
const selection: ModelSelection = {
  schemaVersion: 1,
  expectedRouteKind: 'device_direct',
  connectionId: 'mine',
  providerId: 'acme',
  modelId: 'brush',
}

async function openController(participant = agent, turns?: ConversationTurnOperations) {
  const scene = openSession()
  const controller = new ConversationController(
    scene.session,
    aFactory(),
    { participants: [participant], selectedParticipantId: participant.id, workspace },
    turns,
    {
      translate: (key, params) => `${key} ${JSON.stringify(params ?? {})}`,
      resolveModelDescriptor: ({ model: id }) => ({ id, api_format: 'agent_runtime_product', runtime_owner: 'device' }),
    },
  )
  await controller.start()
  const lastSent = () => scene.application.execute.mock.lastCall![0]
  return { ...scene, controller, lastSent }
}

const say = (fields: Partial<ConversationSendInput> = {}): ConversationSendInput => ({
  text: 'Hello',
  attachments: [],
  requestedSkillRefs: [],
  ...fields,
})

test('tells the agent all that goes with a message', async () => {
  const participant = { ...agent, capabilities: [...agent.capabilities, 'task.discover'], reasoningEffort: 'high' }
  const { controller, lastSent } = await openController({
    ...participant,
    enabledToolsets: ['quillstead_task_hub', 'web'],
  })
  const photo = {
    id: 'a',
    name: 'photo.png',
    mediaType: 'IMAGE/PNG',
    size: 5,
    previewUrl: 'quillstead-attachment://a/',
  }
  await controller.send(say({ attachments: [photo], mode: { id: 'task_discovery', phase: 'active' } }))
  expect(lastSent()).toMatchObject({
    type: 'message.send',
    conversationId: 'conversation',
    text: 'Hello',
    attachments: [{ artifactId: 'a', path: photo.previewUrl, kind: 'image' }],
    model: 'pen',
    modelDescriptor: { id: 'pen' },
    reasoningEffort: 'high',
    enabledToolsets: ['quillstead_task_hub', 'web'],
    approvalPolicy: 'approve_for_me',
    turnSystemContext: CONVERSATION_MODES.task_discovery.activeSystemContext,
    productContext: { interaction_mode: 'task_discovery', interaction_mode_phase: 'active' },
  })
})

test('a goal starts with the message that chooses it', async () => {
  const { controller, lastSent } = await openController()
  await controller.send(say({ mode: { id: 'goal', phase: 'selected' } }))
  expect(lastSent().type).toBe('goal.start')
  await controller.send(say({ mode: { id: 'goal', phase: 'active' } }))
  expect(lastSent()).toMatchObject({
    type: 'message.send',
    turnSystemContext: CONVERSATION_MODES.goal.activeSystemContext,
  })
})

test('nothing is said while the agent works, and the composer stays as it is', async () => {
  const { controller, application } = await openController()
  application.tell({ runs: [aRun('run')] })
  const listener = vi.fn<() => void>()
  controller.subscribe(listener)
  await expect(controller.send(say())).rejects.toMatchObject({
    code: 'command_conflict',
    publicMessage: expect.stringContaining('activeRunSubmitBlocked'),
  })
  expect(listener).toHaveBeenCalledOnce()
  expect(controller.snapshot).toMatchObject({ composerOperation: 'streaming', activeRun: { id: 'run', attempt: 1 } })
})

test.each([
  ['left', { active: false }, {}, 'unableToReceive {"name":"Ada"}'],
  ['can’t answer', { capabilities: ['chat'] }, {}, 'unableToReceive {"name":"Ada"}'],
  ['knows no tasks', {}, { mode: { id: 'task_discovery', phase: 'selected' } as const }, 'capabilitySelectionFailed'],
])('an agent that %s gets no message', async (_why, fields, input, text) => {
  const { controller, application } = await openController({ ...agent, ...fields })
  await expect(controller.send(say(input))).rejects.toThrow(text)
  expect(controller.snapshot).toMatchObject({
    composerOperation: 'failed',
    commandError: expect.stringContaining(text),
  })
  expect(application.execute).not.toHaveBeenCalled()
})

test('tells when a message outlasts the page, or never will', async () => {
  const { controller, application, store } = await openController()
  const steps: string[] = []
  const told = controller.whenStored.then(() => steps.push('told'))
  store.save.mockImplementation(async () => {
    await controller.send(say())
    await Promise.resolve()
    steps.push('stored')
  })
  application.execute.mockImplementation(async () => {
    await told
    throw new Error('Gone')
  })
  await expect(controller.send(say())).rejects.toThrow('Gone')
  expect(steps).toEqual(['stored', 'told'])

  const other = await openController()
  other.store.save.mockRejectedValue(new Error('Full'))
  await expect(other.controller.send(say())).rejects.toThrow('Full')
  await other.controller.whenStored
})

test('is stopping until the run has ended', async () => {
  const { controller, application, lastSent } = await openController()
  await controller.stop()
  expect(application.execute).not.toHaveBeenCalled()
  application.tell({ runs: [aRun('run')] })
  await Promise.all([controller.stop(), controller.stop()])
  expect(application.execute).toHaveBeenCalledOnce()
  expect(lastSent()).toMatchObject({ type: 'run.stop', runId: 'run' })
  expect(controller.snapshot.composerOperation).toBe('stopping')
  application.tell({ runs: [aRun('run', { status: 'cancelled' })] })
  expect(controller.snapshot.composerOperation).toBe('idle')
})

test('sends again what was never sent, and has everything else done anew with the model of now', async () => {
  const { controller, application, lastSent } = await openController()
  const failure = new ConversationApplicationError('owner_unavailable', 'Gone', { publicMessage: 'Please wait' })
  application.execute.mockRejectedValueOnce(failure)
  await expect(controller.send(say())).rejects.toBe(failure)
  expect(controller.snapshot).toMatchObject({ composerOperation: 'failed', commandError: 'Please wait' })
  const first = lastSent()
  await controller.retry(controller.snapshot.entries[0]!.runId!, 1)
  expect(lastSent()).toEqual(first)
  expect(controller.snapshot).toMatchObject({ composerOperation: 'idle', entries: [{ status: 'completed' }] })

  controller.setModelConfiguration({ model: 'brush', modelSelection: selection, reasoningEffort: 'low' })
  await controller.retry('run', 2)
  expect(lastSent()).toMatchObject({
    type: 'run.retry',
    runId: 'run',
    expectedAttempt: 2,
    model: 'brush',
    modelSelection: selection,
    reasoningEffort: 'low',
    approvalPolicy: 'approve_for_me',
  })
})

test('uses the model that was chosen last, and tells only of changes', async () => {
  const { controller } = await openController({ ...agent, modelSelection: { ...selection, modelId: 'pen' } })
  const listener = vi.fn<() => void>()
  controller.subscribe(listener)
  const choice = { model: 'brush', modelSelection: selection, reasoningEffort: 'low' }
  controller.setModelConfiguration(choice)
  controller.setModelConfiguration({ ...choice, model: ' brush ' })
  controller.setPermission('approve_for_me')
  expect(listener).toHaveBeenCalledTimes(2)
  expect(controller.snapshot).toMatchObject(choice)

  controller.setModel('pen')
  expect(controller.snapshot).toMatchObject({ model: 'pen', reasoningEffort: 'low' })
  expect(controller.snapshot.modelSelection).toBeUndefined()
  expect(() => controller.setModel(' ')).toThrow('Model cannot be empty')
  expect(() => controller.setModelConfiguration({ model: 'pen', reasoningEffort: 'wild' })).toThrow('effort: wild')

  controller.replaceExecutionParticipants([{ ...agent, id: 'other', name: 'Bob' }], 'nobody')
  expect(controller.snapshot.participant).toMatchObject({ id: 'other', model: 'pen' })
  expect(() => controller.replaceExecutionParticipants([], '')).toThrow('requires an execution participant')
})

test('gives back what was taken back, even if the conversation can’t be read then', async () => {
  const draft = { text: 'Hello', attachments: [] }
  const branch = vi.fn<ConversationTurnOperations['branch']>(async () => {})
  const recall: ConversationTurnOperations['recall'] = async (_turn, keepDraft) => {
    keepDraft(draft)
    return undefined
  }
  const { controller, application } = await openController(agent, {
    recall,
    branch,
    otherWays: async () => [],
    takeOtherWay: async () => {},
  })
  application.load.mockRejectedValueOnce(new Error('Gone'))
  const keep = vi.fn()
  await controller.recallTurn({ turnId: 'turn' }, keep)
  expect(keep).toHaveBeenCalledExactlyOnceWith(draft)
  expect(application.load).toHaveBeenCalledTimes(2)
  await controller.branchTurn({ turnId: 'turn' })
  expect(branch).toHaveBeenCalledWith({ turnId: 'turn' }, agent)
})

test('shows the agent’s rows under its name, and others as they are', async () => {
  const { controller, application } = await openController({ ...agent, avatar: 'ada.png' })
  const runs = [aRun('run', { status: 'completed' })]
  const { participantId } = runs[0]!.context
  application.tell({
    runs,
    items: [anItem('answer', { text: 'Hi', participantId, runId: RunId('run') }), anItem('note')],
  })
  const { entries, participants } = controller.snapshot
  expect(entries).toMatchObject([{ participantName: 'Ada', participantAvatar: 'ada.png' }, { id: 'note' }])
  expect(controller.snapshot.entries).toBe(entries)
  expect(applyExecutionParticipantNames(entries, participants)).toBe(entries)
})

test.each([
  ['the latest', { a: { startedAt: 1 }, b: { startedAt: 3 }, c: { startedAt: 2 } }, 'b'],
  ['one that waits for its turn', { a: {}, b: { startedAt: 3 } }, 'a'],
  ['none that another has begun', { a: { startedAt: 1 }, b: { startedAt: 3, parent: 'a' } }, 'a'],
  ['any, if each has begun the other', { a: { startedAt: 1, parent: 'b' }, b: { startedAt: 3, parent: 'a' } }, 'b'],
])('of several runs counts %s', (_which, runs, id) => {
  const all = Object.entries<{ startedAt?: number; parent?: string }>(runs).map(([name, { parent, ...fields }]) => {
    const run = aRun(name, fields)
    return parent ? { ...run, context: { ...run.context, parentRunId: RunId(parent) } } : run
  })
  expect(activeRunOf({ runs: new Map(all.map((run) => [run.id, run])) })?.id).toBe(id)
})
