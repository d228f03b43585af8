/*
 * Runs writes of the product port against a device handler that acknowledges whatever it gets, and
 * checks which commands get that far. A table row holds an operation and its arguments; the write
 * helper builds a new port for it, adds the key, and reports the outcome together with the
 * handler's calls. The first test compares the undisturbed command with altered ones that go
 * through the same helper. The others bend a single member of the command and expect the mismatch
 * code, with the handler left uncalled.
 */
import type { Message } from '@bufbuild/protobuf'
import type { CallContext, DeviceHandlers } from '@quillstead/agent-device/src/handlers'
import type { CreateConversationCommand } from '@quillstead/agent-protocol/runtime'
import { uuid } from '@quillstead/agent-runtime-product-client/messages.fixture'
import { expect, test, vi } from 'vitest'
import { unnoticedChanges } from './altered-commands.fixture.ts'
import { ACK, type AlterCommand, CONVERSATION, createTestPort, CURSOR } from './port.fixture.ts'
import type { RuntimeProductPort } from './runtime-product-port.ts'

const content = (number: number) => ({
  content_id: uuid(number),
  media_type: 'text/plain',
  byte_length: '5',
  sha256: 'ab'.repeat(32),
})
const head = { schema_version: 'quillstead.product.agent.v1', expected_cursor: CURSOR }
/**
 * For operations whose first argument is an interaction or a run: the conversation then has to
 * stand in the request itself.
 */
const own = { ...head, conversation_id: CONVERSATION }
/**
 * Fills the optional members as well, so that the command built from it has them to alter. The
 * skill list is neither sorted nor free of repeats: a@10 comes before a@9 and is named twice.
 */
const message = {
  ...head,
  message_id: uuid(10),
  requested_model_class: 'chat.balanced',
  reasoning_summary: true,
  reasoning_effort: 'high',
  permission_mode: 'request_approval',
  requested_skill_refs: ['b@1', 'a@10', 'a@9', 'a@10'],
  presentation_template: { template_id: uuid(11), version: 2, sha256: 'cd'.repeat(32) },
  project_task_target: {
    project_id: uuid(30),
    work_item_id: uuid(31),
    project_revision: '1',
    work_item_revision: '2',
    controller_conversation_id: uuid(32),
    controller_fencing_token: '3',
    assignment_epoch: '4',
  },
  content: { kind: 'text', text: 'Hello' },
  attachment_refs: [{ display_name: 'a.txt', content_ref: content(12) }],
}
const answer = { ...own, response: { kind: 'approval', decision: 'approve_session' } }
const steering = {
  ...own,
  message_id: uuid(10),
  kind: 'steering',
  content: message.content,
  attachment_refs: message.attachment_refs,
}
const fork = {
  ...head,
  branch_id: uuid(18),
  parent_branch_id: uuid(19),
  fork_from_record_id: uuid(20),
  branch_summary_ref: content(21),
}
/**
 * Both repeat the whole message, its message_id uuid(10) included, and add only the members that
 * their own operation needs.
 */
const edit = { ...message, preserved_branch_id: uuid(14), replacement_branch_id: uuid(15) }
const retry = { ...message, source_message_id: uuid(17), expected_attempt_number: 2 }
/**
 * Takes the schema version alone from head, so a creation goes without an expected_cursor.
 */
const automation = {
  schema_version: head.schema_version,
  kind: 'automation',
  title: 'Daily',
  conversation_id: CONVERSATION,
  workspace_id: uuid(25),
}

type Operation = keyof RuntimeProductPort
/**
 * Arguments stand in the order of the port's method, without the key that comes last. Two
 * operations have two rows each, because their requests come in two shapes: an approval or a
 * content as the answer, and text or a content reference as the steering.
 */
const WRITES: [Operation, ...unknown[]][] = [
  ['submitMessage', CONVERSATION, message],
  ['editAndResubmitMessage', CONVERSATION, uuid(13), edit],
  ['retryRun', CONVERSATION, uuid(16), retry],
  ['forkConversationContext', CONVERSATION, fork],
  ['activateContextBranch', CONVERSATION, uuid(18), head],
  ['retractMessage', CONVERSATION, uuid(10), { ...head, reason: 'Wrong window' }],
  ['respondInteraction', uuid(22), answer],
  ['respondInteraction', uuid(22), { ...answer, response: { kind: 'content', content_ref: content(23) } }],
  ['cancelInteraction', uuid(22), { ...own, reason: 'user_requested' }],
  ['enqueueRunControl', uuid(16), steering],
  ['enqueueRunControl', uuid(16), { ...steering, content: { kind: 'content_ref', content_ref: content(24) } }],
  ['resumeRun', uuid(16), { ...own, action: 'retry_dependency', expected_attempt_number: 2 }],
  ['cancelRun', uuid(16), { ...own, reason: 'user_requested' }],
  ['archiveConversation', CONVERSATION, { ...head, active_run_policy: 'cancel_then_archive' }],
  ['setConversationTitle', CONVERSATION, { ...head, title: 'Plans' }],
  ['createConversation', automation],
]

/** Carries out one write against a device that takes every command. */
async function write([operation, ...args]: [Operation, ...unknown[]], alter?: AlterCommand) {
  const executed = vi.fn<(command: Message, call: CallContext) => typeof ACK>(() => ACK)
  // The device's handler for this one operation has a longer name than the port's method. With the
  // wrong name the mock would never be called.
  const method = operation === 'activateContextBranch' ? 'activateConversationContextBranch' : operation
  const port = createTestPort({ [method]: executed } as DeviceHandlers, { alter })
  const call = port[operation] as (...args: unknown[]) => Promise<unknown>
  // Going through call keeps the port as `this`, since the method was taken off its object. A
  // rejection becomes the outcome, so tests can match a refusal in the same way as an answer.
  const outcome = await call.call(port, ...args, 'key').catch((error: unknown) => error)
  return { outcome, isExecuted: executed.mock.calls.length > 0, executed }
}

test.each(WRITES)('%s reaches the device under its key, and only as it was asked for', async (...asked) => {
  const { outcome, executed } = await write(asked)
  expect(outcome).toMatchObject({ command_id: uuid(7), disposition: 'committed' })
  // There is a first call to look at only because the outcome above was committed.
  const [command, { idempotencyKey }] = executed.mock.calls[0]!
  expect(idempotencyKey).toBe('key')
  // Each altered run gets its own port and mock through write, so a call from one run can't count
  // for another. An empty list means that no alteration slipped through.
  expect(await unnoticedChanges(command, (alter) => write(asked, alter))).toEqual([])
})

/**
 * The underscored names exist only to keep those three members out of plain.
 */
const { project_task_target: _task, presentation_template: _template, reasoning_effort: _effort, ...plain } = message
/**
 * Has neither a parent branch nor a summary, which are the two members that the fork rows below
 * add to the command.
 */
const bareFork = { ...head, branch_id: uuid(18), fork_from_record_id: uuid(20) }
const { workspace_id: _workspace, ...ownAutomation } = automation
const withSkills = { surface: 1, requestedSkillRefs: ['a@1'] }

/** What requests may leave out, commands must leave out too. */
test.each<[string, [Operation, ...unknown[]], object]>([
  ['a task', ['submitMessage', CONVERSATION, plain], { projectTaskTarget: {} }],
  ['a template', ['submitMessage', CONVERSATION, plain], { presentationTemplate: {} }],
  ['a scope', ['submitMessage', CONVERSATION, plain], { executionScope: undefined }],
  ['features', ['submitMessage', CONVERSATION, plain], { requestedFeatures: undefined }],
  ['metadata', ['submitMessage', CONVERSATION, plain], { metadata: undefined }],
  ['no task', ['submitMessage', CONVERSATION, message], { projectTaskTarget: undefined }],
  ['skills', ['retryRun', CONVERSATION, uuid(16), retry], { admissionSelection: withSkills }],
  ['a parent', ['forkConversationContext', CONVERSATION, bareFork], { parentBranchId: { value: '' } }],
  ['a summary', ['forkConversationContext', CONVERSATION, bareFork], { branchSummaryRef: {} }],
  ['a proposal', ['setConversationTitle', CONVERSATION, { ...head, title: 'Plans' }], { proposalRecordId: {} }],
  ['a workspace', ['createConversation', ownAutomation], { workspaceId: { value: '' } }],
  ['no home', ['createConversation', ownAutomation], { controlHome: undefined }],
  ['another answer', ['respondInteraction', uuid(22), answer], { response: {} }],
])('refuses %s that the request does not have', async (_, asked, change) => {
  // The same request has to succeed unaltered first; otherwise a refusal below could come from the
  // request and not from the change.
  expect(await write(asked).then(({ outcome }) => outcome)).toMatchObject({ disposition: 'committed' })
  // Replaces whole members of the command in place. A member given as undefined is overwritten
  // too, which is how the row "no task" takes away a target that the request did have.
  const { outcome, isExecuted } = await write(asked, (command) => Object.assign(command, change))
  expect(outcome).toMatchObject({ code: 'PREPARED_DEVICE_COMMAND_IDENTITY_MISMATCH' })
  expect(isExecuted).toBe(false)
})

test('a creation expects no position of the conversation, not even the first', async () => {
  const { outcome, isExecuted } = await write(['createConversation', automation], (command) => {
    const { metadata } = command as CreateConversationCommand
    // Sets zero, which is easily mistaken for no value at all: the port has to tell 0n from what
    // it put there itself. The line presumes that a creation command carries metadata with a
    // conversation guard.
    metadata!.conversationGuard!.expectedConversationSeq = 0n
  })
  expect(outcome).toMatchObject({ code: 'PREPARED_DEVICE_COMMAND_IDENTITY_MISMATCH' })
  expect(isExecuted).toBe(false)
})
