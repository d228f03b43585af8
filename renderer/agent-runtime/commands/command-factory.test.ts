/*
 * Pins down how raw input from the screens becomes a command: what is trimmed, what is dropped,
 * what is put in order and what is refused. The factory comes from a fixture that yields
 * predictable ids and times, so a whole command can be compared literally. Answers to interactions
 * are tested directly through their normalizing function.
 */
import { expect, test } from 'vitest'
import { ConversationCommandFactory, normalizeInteractionResponse } from './command-factory.ts'
import { aFactory, aTurn, target } from './commands.fixture.ts'
import type { InteractionResponse } from './conversation-command.ts'

test('makes a message of what the user wrote and picked', () => {
  const command = aFactory().sendMessage(
    aTurn({
      text: ' Hello \n',
      model: '',
      requestedSkillRefs: ['b@1', 'a@1', 'b@1'],
      attachments: [
        { id: 'file', name: ' a.png ', mediaType: 'IMAGE/png', size: Number.NaN, path: '' },
        { id: 'other', name: 'b.txt', kind: 'file', size: 3 },
      ],
      modelSelection: {
        schemaVersion: 1,
        expectedRouteKind: 'device_direct',
        connectionId: 'c',
        providerId: 'p',
        modelId: 'm',
        catalogModelId: undefined,
      },
    }),
  )
  // The strict comparison also tells a missing key from one set to undefined, so the empty model,
  // the empty path, the NaN size and the undefined catalogModelId must be gone altogether. The
  // media type keeps its capitals although it was recognized as an image without regard to case.
  expect(command).toStrictEqual({
    type: 'message.send',
    commandId: 'id-1',
    idempotencyKey: 'message.send:id-1',
    conversationId: 'conversation',
    issuedAt: 1000,
    timeoutMs: 30_000,
    participantId: 'agent',
    activityKind: 'chat',
    executionScopeKey: 'scope',
    text: 'Hello',
    attachments: [
      { artifactId: 'file', name: 'a.png', mediaType: 'IMAGE/png', kind: 'image' },
      { artifactId: 'other', name: 'b.txt', size: 3, kind: 'file' },
    ],
    modelSelection: {
      schemaVersion: 1,
      expectedRouteKind: 'device_direct',
      connectionId: 'c',
      providerId: 'p',
      modelId: 'm',
    },
    enabledToolsets: [],
    requestedSkillRefs: ['a@1', 'b@1'],
  })
})

test('leaves out what is not told, and trims names', () => {
  const factory = aFactory()
  expect(factory.cancelMission({ ...target, missionId: ' m ' })).toMatchObject({
    missionId: 'm',
    reason: 'user_requested',
  })
  expect(factory.interruptSubagent({ ...target, subagentId: 'a', runtimeScopeKey: '' })).not.toHaveProperty(
    'runtimeScopeKey',
  )
  expect(factory.openSurface({ ...target, surface: 'files', resourceId: '' })).not.toHaveProperty('resourceId')
  expect(factory.retryRun({ ...target, runId: 'run', expectedAttempt: 1, model: ' m ' })).toMatchObject({ model: 'm' })
})

// A goal needs text even when it has an attachment, whereas a message can do with either. The task
// id is a single space on purpose: an empty one would be left out, but a blank one is refused. The
// last row ignores the factory it is given, because there the constructor itself must throw.
test.for<[string, (factory: ConversationCommandFactory) => unknown]>([
  ['Goal requires text', (factory) => factory.startGoal(aTurn({ text: ' ', attachments: [{ id: 'a', name: 'a' }] }))],
  ['Message requires text or attachments', (factory) => factory.sendMessage(aTurn({ text: ' ' }))],
  [
    'Attachment name cannot be empty',
    (factory) => factory.sendMessage(aTurn({ attachments: [{ id: 'a', name: '' }] })),
  ],
  ['Execution scope cannot be empty', (factory) => factory.sendMessage(aTurn({ executionScopeKey: '' }))],
  [
    'Task id cannot be empty',
    (factory) => factory.resolveMissionPlan({ ...target, missionId: 'm', taskId: ' ', decision: 'a' }),
  ],
  [
    'timeoutMs must be a positive integer',
    () => new ConversationCommandFactory({ createId: String, now: Date.now, timeoutMs: 0 }),
  ],
])('refuses: %s', ([message, make]) => {
  expect(() => make(aFactory())).toThrow(message)
})

test('takes answers as they are compared, but texts as typed', () => {
  const normalize = (kind: string, fields: object) =>
    normalizeInteractionResponse({ kind, ...fields } as InteractionResponse)
  expect(normalize('multi_select', { values: [' a', 'b'] })).toEqual({ kind: 'multi_select', values: ['a', 'b'] })
  expect(normalize('text_input', { text: ' a ' })).toEqual({ kind: 'text_input', text: ' a ' })
  // The second list has two different strings that become equal once trimmed, which shows that
  // uniqueness is checked after trimming.
  for (const values of [[], [' a', 'a']]) {
    expect(() => normalize('multi_select', { values })).toThrow('must be non-empty and unique')
  }
  expect(() => normalize('single_select', { value: ' ' })).toThrow('Interaction selection cannot be empty')
  // The cast in normalize lets a kind through that the type doesn't know, to reach the default
  // case.
  expect(() => normalize('other', {})).toThrow('Unsupported Interaction response: other')
})
