/*
 * Exercises the checks on commands and load queries together with the canonical JSON and the
 * fingerprint made from commands. The commands at the top come from one shared factory, and each
 * case spreads one of them and changes as little as it can, so that a refusal can be put down to
 * that change. Values just past a limit stand in the table of refusals and values on the limit in
 * the test after it, so a shifted bound makes one of the two fail.
 */
import { expect, test } from 'vitest'
import { ConversationId } from '../../conversation/domain/identifiers.ts'
import { canonicalCommandJson, commandFingerprint } from './command-fingerprint.ts'
import { validateConversationCommand, validateLoadQuery } from './command-validation.ts'
import { aFactory, aTurn, target } from './commands.fixture.ts'
import type { ConversationCommand, ConversationLoadQuery } from './conversation-command.ts'

const factory = aFactory()
const message = factory.sendMessage(aTurn())
const goal = factory.startGoal(aTurn())
const retry = factory.retryRun({ ...target, runId: 'run', expectedAttempt: 1 })
const resume = factory.resumeRun({ ...target, runId: 'run', expectedAttempt: 1, action: 'retry_dependency' })
const uuid = '01234567-89ab-4cde-8f01-23456789abcd'
const task = {
  project_id: uuid,
  work_item_id: uuid,
  project_revision: '1',
  work_item_revision: '1',
  controller_conversation_id: uuid,
  controller_fencing_token: '1',
}
/**
 * Puts the references on a finished command instead of handing them to the factory, so that it is
 * the validator that judges them as written.
 */
const skills = (...requestedSkillRefs: string[]) => ({ ...message, requestedSkillRefs })

// The rows are built while the module loads, so the factory calls inside them must not throw by
// themselves. The 33 references are all empty on purpose: the count is checked before the single
// entries, so the message about 32 wins over the one about an empty entry. "write@12345678901"
// fails for its eleven version digits, one more than the pattern takes.
test.for<[string, ConversationCommand]>([
  ['idempotencyKey cannot be empty', { ...message, idempotencyKey: ' ' }],
  ['timeoutMs must be between 1 and 300000', { ...message, timeoutMs: 300_001 }],
  ['timeoutMs must be between 1 and 300000', { ...message, timeoutMs: 1.5 }],
  ['issuedAt must be a non-negative number', { ...message, issuedAt: Number.NaN }],
  ['Message requires text or attachments', { ...message, text: ' ' }],
  ['Goal cannot be empty', { ...goal, text: '' }],
  ['A selected project task cannot start a replacement goal', factory.startGoal(aTurn({ projectTaskTarget: task }))],
  ['enabledToolsets[] cannot be empty', { ...message, enabledToolsets: ['a', ''] }],
  ['requestedSkillRefs must contain at most 32 SkillRefs', skills(...Array<string>(33).fill(''))],
  ['requestedSkillRefs[] must be a versioned SkillRef', skills('write@0')],
  ['requestedSkillRefs[] must be a versioned SkillRef', skills('Write@1')],
  ['requestedSkillRefs[] must be a versioned SkillRef', skills('write@12345678901')],
  ['turnSystemContext cannot be empty', { ...message, turnSystemContext: '' }],
  ['Recovery attempt must be a positive uint32', { ...resume, expectedAttempt: 2 ** 32 }],
  ['expectedAttempt must be a positive integer', { ...retry, expectedAttempt: 0 }],
  ['resourceId cannot be empty', { ...factory.openSurface({ ...target, surface: 'files' }), resourceId: '' }],
])('refuses: %s', ([expected, command]) => {
  // Compares code, whole message and retryable together, since a user error that counted as
  // retryable could be sent again in vain.
  expect(() => validateConversationCommand(command)).toThrow(
    expect.objectContaining({ code: 'invalid_input', message: expected, retryable: false }),
  )
})

test('accepts what stands at the edge', () => {
  validateConversationCommand({ ...message, timeoutMs: 300_000, issuedAt: 0 })
  // The same number that run.resume refuses above. A retry has no uint32 ceiling, only that of
  // safe integers.
  validateConversationCommand({ ...retry, expectedAttempt: 2 ** 32 })
  // No text at all is fine as long as something is attached.
  validateConversationCommand(factory.sendMessage(aTurn({ text: '', attachments: [{ id: 'a', name: 'a' }] })))
  // Both limits at once: 32 references, each with ten version digits and with every separator that
  // a name may contain.
  validateConversationCommand(skills(...Array<string>(32).fill('a.b_c-d@9999999999')))
})

test('older history needs to know where to go on', () => {
  // Sits on the edge in three fields, with cursor 0, limit 500 and timeout 1, and gives no
  // pageCursor, which only the direction "older" demands.
  const query: ConversationLoadQuery = {
    conversationId: ConversationId('conversation'),
    afterCursor: 0,
    direction: 'initial',
    limit: 500,
    timeoutMs: 1,
  }
  validateLoadQuery(query)
  expect(() => validateLoadQuery({ ...query, direction: 'older' })).toThrow('pageCursor cannot be empty')
  expect(() => validateLoadQuery({ ...query, limit: 501 })).toThrow('limit must be between 1 and 500')
  expect(() => validateLoadQuery({ ...query, afterCursor: -1 })).toThrow('afterCursor must be a non-negative integer')
})

test('every field of a command is in its fingerprint, in whatever order it was written', () => {
  // Sets the optional turn fields as well, because the loop below can only prove something about
  // fields that have a value.
  const full: ConversationCommand = {
    ...factory.sendMessage(
      aTurn({
        activityId: 'activity',
        model: 'model',
        modelDescriptor: { b: 1, a: 2 },
        reasoningEffort: 'high',
        projectTaskTarget: task,
        presentationTemplate: { template_id: uuid, version: 1, sha256: 'ab'.repeat(32) },
        approvalPolicy: 'ask',
        turnSystemContext: 'context',
        productContext: { a: 1 },
        attachments: [{ id: 'a', name: 'a', path: 'a', size: 1 }],
      }),
    ),
  }
  const fingerprint = commandFingerprint(full)
  // Reverses the top level only. The nested modelDescriptor is therefore written again by hand
  // with its keys swapped, to show that sorting reaches inner objects too.
  const reversed = Object.fromEntries(Object.entries(full).reverse()) as unknown as ConversationCommand
  expect(commandFingerprint({ ...reversed, modelDescriptor: { a: 2, b: 1 } } as ConversationCommand)).toBe(fingerprint)
  // The retry carries a key whose value is undefined. Its fingerprint has to work all the same,
  // although canonicalCommandJson refuses undefined.
  const commands: ConversationCommand[] = [full, { ...retry, modelSelection: undefined }, resume]
  for (const command of commands) {
    const original = commandFingerprint(command)
    // Changes one field at a time: issuedAt 1000 becomes 1001, a filled array becomes empty, an
    // empty one gets an entry, and anything else, objects included, becomes a text ending in
    // "new". A type altered like that would name no command, so it is skipped.
    for (const [field, value] of Object.entries(command)) {
      if (field === 'type' || value === undefined) continue
      const changed =
        typeof value === 'number' ? value + 1 : Array.isArray(value) ? (value.length > 0 ? [] : ['new']) : `${value}new`
      // The second argument of expect names the field in the failure, which the loop would
      // otherwise hide.
      expect(commandFingerprint({ ...command, [field]: changed } as ConversationCommand), field).not.toBe(original)
    }
  }
})

test('writes plain JSON only', () => {
  expect(canonicalCommandJson({ b: 1, a: [true, null] })).toBe('{"a":[true,null],"b":1}')
  // Wraps the number 1 in as many arrays as depth says. 16 is the deepest that is written, 17 is
  // one too many.
  const nested = (depth: number): unknown => (depth === 0 ? 1 : [nested(depth - 1)])
  expect(canonicalCommandJson(nested(16))).toContain('1')
  const cycle: Record<string, unknown> = {}
  // Leads back to itself through a second object, so comparing a value with its direct parent
  // wouldn't be enough to notice it.
  cycle.self = { cycle }
  for (const [value, expected] of [
    [nested(17), 'exceeds maximum depth'],
    [cycle, 'contains a cycle'],
    [{ a: Number.NaN }, 'contains a non-finite number'],
    [{ a: undefined }, 'must be JSON-compatible'],
    [1n, 'must be JSON-compatible'],
  ] as const) {
    expect(() => canonicalCommandJson(value)).toThrow(`Command payload ${expected}`)
  }
  // The same part twice is no cycle.
  const part = { a: 1 }
  expect(canonicalCommandJson([part, part])).toBe('[{"a":1},{"a":1}]')
})
