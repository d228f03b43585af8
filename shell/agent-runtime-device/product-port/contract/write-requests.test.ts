/*
 * Checks the write-request builders from a table: an entry holds a request that its builder takes,
 * the changes it must still take and those it must refuse, with the code of the refusal. A change
 * is spread over the base request, so two test bodies serve the whole table, and the builder is
 * looked up by its name among the module's exports. The requests are put together from shared
 * parts that speak of one conversation. Two tests at the end cover what the table doesn't: the
 * order of requested skills and the walk through the fields of resource requests.
 */
import { uuid } from '@quillstead/agent-runtime-product-client/messages.fixture'
import { describe, expect, test } from 'vitest'
import * as requests from './write-requests.ts'

const CONVERSATION = uuid(1)
const SCHEMA = 'quillstead.product.agent.v1'
/**
 * Epoch and sequence are decimal text, not numbers. Both stand at their lowest accepted value: the
 * cases below refuse an epoch of '0' and a sequence of '-1'.
 */
const expected_cursor = { conversation_id: CONVERSATION, home_epoch: '1', after_conversation_seq: '0' }
/**
 * 'ab' repeated 32 times gives the 64 lowercase hex digits of a SHA-256. The id is a UUID because
 * responses, run content and attachments demand one; a branch summary also takes the id 'summary'.
 */
const content_ref = { content_id: uuid(2), media_type: 'text/plain', byte_length: '5', sha256: 'ab'.repeat(32) }
const head = { schema_version: SCHEMA, expected_cursor }
/**
 * For builders that read the conversation from the request itself. The id must be the one in the
 * cursor, or the cursor is refused.
 */
const own = { ...head, conversation_id: CONVERSATION }
/**
 * Shared by the three builders that ask for a model: submit, edit and retry. The reasoning effort
 * is left out, so the plain request also shows that it may be missing.
 */
const asking = {
  ...head,
  requested_model_class: 'chat.balanced',
  reasoning_summary: false,
  permission_mode: 'trusted',
}
/**
 * The version stays at 1, so a case varies the id alone: 'a' and 127 times 'b' make the 128
 * characters that still pass, one more is refused.
 */
const skill = (id: string) => `${id}@1`

interface Builder {
  /** What the builder takes, unless it's changed. */
  request: object
  code: string
  /** Changes. Those that are refused may have a code of their own. */
  takes: object[]
  /**
   * A pair names its own code where a shared test refuses, such as that of the cursor or of a
   * content reference, before the builder's own code comes into play.
   */
  refuses: (object | [object, string])[]
}

/**
 * A key must be the name of an export. Limits are tested from both sides: a title of 500
 * characters passes and one of 501 doesn't, a retry takes attempt 2 ** 32 - 2 but not 2 ** 32 - 1.
 * A member set to undefined stands for one left out, while null counts as given. The 33 equal
 * skills are refused although they'd shrink to one, since the count comes before duplicates go.
 * The secure response with a null cursor pins the order: the cursor is tested first.
 */
const BUILDERS: Record<string, Builder> = {
  productCreateRequest: {
    request: { schema_version: SCHEMA, kind: 'direct', title: '', conversation_id: CONVERSATION },
    code: 'INVALID_CREATE_CONVERSATION_REQUEST',
    takes: [{ title: 'x'.repeat(500) }, { workspace_id: uuid(3) }, { kind: 'automation' }],
    refuses: [
      { title: 'x'.repeat(501) },
      { title: undefined },
      { kind: 'team' },
      { workspace_id: null },
      { conversation_id: 'ABCDEF00-0000-4000-8000-000000000001' },
      { conversation_id: uuid(0).replace('-4', '-9') },
      { conversation_id: uuid(0).replace('-8', '-c') },
    ],
  },
  productSubmitMessageRequest: {
    request: { ...asking, message_id: uuid(4) },
    code: 'INVALID_SUBMIT_MESSAGE_REQUEST',
    takes: [
      { reasoning_effort: 'ultra' },
      { requested_skill_refs: [skill(`a${'b'.repeat(127)}`)] },
      { presentation_template: { template_id: uuid(5), version: 2 ** 32 - 1, sha256: 'ab'.repeat(32) } },
    ],
    refuses: [
      { requested_model_class: '' },
      { requested_model_class: 'x'.repeat(256) },
      { reasoning_summary: 'true' },
      { reasoning_effort: null },
      { reasoning_effort: 'huge' },
      { permission_mode: undefined },
      { permission_mode: 'constructor' },
      { message_id: 'm' },
      { requested_skill_refs: null },
      { requested_skill_refs: Array<string>(33).fill('a@1') },
      { requested_skill_refs: ['a@01'] },
      { requested_skill_refs: ['1a@1'] },
      { requested_skill_refs: ['A@1'] },
      { requested_skill_refs: [skill(`a${'b'.repeat(128)}`)] },
      { requested_skill_refs: ['a@12345678901'] },
      { presentation_template: null },
      { presentation_template: [] },
      { presentation_template: { template_id: uuid(5), version: 2 ** 32, sha256: 'ab'.repeat(32) } },
      { presentation_template: { template_id: uuid(5), version: 1, sha256: 'AB'.repeat(32) } },
      [{ expected_cursor: null }, 'INVALID_EXPECTED_CURSOR'],
      [{ expected_cursor: { ...expected_cursor, conversation_id: uuid(9) } }, 'INVALID_EXPECTED_CURSOR'],
      [{ expected_cursor: { ...expected_cursor, home_epoch: '0' } }, 'INVALID_EXPECTED_CURSOR'],
      [{ expected_cursor: { ...expected_cursor, home_epoch: '01' } }, 'INVALID_EXPECTED_CURSOR'],
      [{ expected_cursor: { ...expected_cursor, home_epoch: String(2n ** 64n) } }, 'INVALID_EXPECTED_CURSOR'],
      [{ expected_cursor: { ...expected_cursor, after_conversation_seq: '-1' } }, 'INVALID_EXPECTED_CURSOR'],
    ],
  },
  productEditAndResubmitMessageRequest: {
    request: { ...asking, message_id: uuid(4), preserved_branch_id: uuid(5), replacement_branch_id: uuid(6) },
    code: 'INVALID_EDIT_AND_RESUBMIT_REQUEST',
    takes: [],
    refuses: [{ preserved_branch_id: uuid(6) }, [{ permission_mode: 'ask' }, 'INVALID_SUBMIT_MESSAGE_REQUEST']],
  },
  productRetryRunRequest: {
    request: { ...asking, source_message_id: uuid(4), expected_attempt_number: 1 },
    code: 'INVALID_RETRY_RUN_REQUEST',
    takes: [{ expected_attempt_number: 2 ** 32 - 2 }],
    refuses: [
      { expected_attempt_number: 2 ** 32 - 1 },
      { expected_attempt_number: 0 },
      { expected_attempt_number: '1' },
      { source_message_id: undefined },
    ],
  },
  productForkConversationContextRequest: {
    request: { ...head, branch_id: uuid(5), fork_from_record_id: uuid(6) },
    code: 'INVALID_FORK_CONTEXT_REQUEST',
    takes: [{ parent_branch_id: uuid(7) }, { branch_summary_ref: { ...content_ref, content_id: 'summary' } }],
    refuses: [{ parent_branch_id: null }, { branch_id: 'b' }, [{ branch_summary_ref: null }, 'INVALID_CONTENT_REF']],
  },
  productActivateContextBranchRequest: {
    request: head,
    code: 'INVALID_ACTIVATE_CONTEXT_BRANCH_REQUEST',
    takes: [],
    refuses: [{ schema_version: 'other' }],
  },
  productRetractMessageRequest: {
    request: { ...head, reason: 'x'.repeat(512) },
    code: 'INVALID_RETRACT_MESSAGE_REQUEST',
    takes: [],
    refuses: [{ reason: 'x'.repeat(513) }, { reason: ' x' }, { reason: 'x\u2003' }, { reason: '' }],
  },
  productSetConversationTitleRequest: {
    request: { ...head, title: 'Plans for May' },
    code: 'INVALID_SET_CONVERSATION_TITLE_REQUEST',
    takes: [],
    refuses: [{ title: 'Plans\n' }, { title: '' }],
  },
  productArchiveConversationRequest: {
    request: { ...head, active_run_policy: 'reject' },
    code: 'INVALID_ARCHIVE_CONVERSATION_REQUEST',
    takes: [{ active_run_policy: 'cancel_then_archive' }],
    refuses: [{ active_run_policy: undefined }],
  },
  productRespondInteractionRequest: {
    request: { ...own, response: { kind: 'approval', decision: 'deny' } },
    code: 'INVALID_RESPOND_INTERACTION_REQUEST',
    takes: [{ response: { kind: 'content', content_ref } }],
    refuses: [
      { response: { kind: 'approval', decision: 'maybe' } },
      { response: undefined },
      { conversation_id: undefined },
      { response: { kind: 'content', content_ref: { ...content_ref, content_id: 'x' } } },
      [{ response: { kind: 'content' } }, 'INVALID_CONTENT_REF'],
      [{ response: { kind: 'secure' } }, 'SECURE_INTERACTION_REQUIRES_SECURE_DEVICE_PORT'],
      [{ response: { kind: 'secure' }, expected_cursor: null }, 'INVALID_EXPECTED_CURSOR'],
    ],
  },
  productCancelInteractionRequest: {
    request: { ...own, reason: 'user_requested' },
    code: 'INVALID_CANCEL_INTERACTION_REQUEST',
    takes: [],
    refuses: [{ reason: 'bored' }],
  },
  productCancelRunRequest: {
    request: { ...own, reason: 'user_requested' },
    code: 'INVALID_CANCEL_RUN_REQUEST',
    takes: [],
    refuses: [{ reason: undefined }],
  },
  productResumeRunRequest: {
    request: { ...own, action: 'retry_dependency', expected_attempt_number: 2 ** 32 - 1 },
    code: 'INVALID_RESUME_RUN_REQUEST',
    takes: [],
    refuses: [{ expected_attempt_number: 2 ** 32 }, { expected_attempt_number: 1.5 }, { action: 'retry' }],
  },
  productEnqueueRunControlRequest: {
    request: {
      ...own,
      message_id: uuid(4),
      kind: 'follow_up',
      content: { kind: 'text', text: ' ' },
      attachment_refs: [],
    },
    code: 'INVALID_ENQUEUE_RUN_CONTROL_REQUEST',
    takes: [
      { attachment_refs: Array<object>(64).fill({ display_name: 'a', content_ref }) },
      { content: { kind: 'content_ref', content_ref } },
    ],
    refuses: [
      { attachment_refs: Array<object>(65).fill({ display_name: 'a', content_ref }) },
      { attachment_refs: undefined },
      { attachment_refs: [{ display_name: '', content_ref }] },
      { content: { kind: 'text', text: '' } },
      { content: { kind: 'content_ref', content_ref: { ...content_ref, content_id: 'x' } } },
      [{ attachment_refs: [{ display_name: 'a' }] }, 'INVALID_CONTENT_REF'],
    ],
  },
}

/**
 * Some builders take the request alone. JavaScript ignores the surplus argument, so they can all
 * be called alike.
 */
type Build = (request: object, conversationId: string) => object

describe.each(Object.entries(BUILDERS))('%s', (name, { request, code, takes, refuses }) => {
  // The `!` hides a misspelt key from the compiler. The build is then undefined, and the tests of
  // that entry fail with a TypeError that carries no code.
  const build = (requests as unknown as Record<string, Build>)[name]!

  test('takes what it should, also under the legacy schema', () => {
    for (const change of [{}, ...takes]) {
      // A partial match: members that the builder adds, such as an empty list of skills, don't
      // count as a difference.
      expect(build({ ...request, ...change }, CONVERSATION)).toMatchObject({ ...request, ...change })
    }
    // The expected request still has the current schema name, so this passes only if the builder
    // replaces the legacy one.
    expect(build({ ...request, schema_version: 'tavel.product.agent.v1' }, CONVERSATION)).toMatchObject(request)
  })

  // Vitest spreads array cases over the parameters only if every case is an array. The plain
  // object at the end prevents that, so a pair arrives whole and is taken apart below.
  test.each([...refuses, { schema_version: undefined }])('refuses %o', (refused) => {
    const [change, expected] = Array.isArray(refused) ? refused : [refused, undefined]
    // Only its first step is another builder's.
    const isEnvelope = 'schema_version' in change && name === 'productEditAndResubmitMessageRequest'
    // The case's own code goes first, then that of the submit builder, which opens the envelope
    // for an edit, and last the entry's.
    const refusal = { code: expected ?? (isEnvelope ? 'INVALID_SUBMIT_MESSAGE_REQUEST' : code) }
    expect(() => build({ ...request, ...change }, CONVERSATION)).toThrow(expect.objectContaining(refusal))
  })
})

test('requested skills are named once each, by the order of their characters', () => {
  const skillsOf = (part: object) =>
    requests.productSubmitMessageRequest({ ...asking, message_id: uuid(4), ...part }, CONVERSATION).requested_skill_refs
  // The second 'b@1' goes, and 'a@10' precedes 'a@9' because '1' sorts before '9': versions are
  // compared as text, not as numbers.
  expect(skillsOf({ requested_skill_refs: ['b@1', 'a@9', 'a@10', 'b@1'] })).toEqual(['a@10', 'a@9', 'b@1'])
  expect(skillsOf({})).toEqual([])
})

// A null says that the request is taken, and 'CODE' stands for the code that the caller passes in.
// The entry 'no record' passes because list items that aren't records aren't looked into, and 2 **
// 64 is one more than an unsigned 64-bit number holds.
test.each([
  [{ expected_revision: '0', name: '' }, null],
  [{ expected_revision: '007' }, 'CODE'],
  [{ expected_revision: 7 }, 'CODE'],
  [{ parent_node_id: null }, 'CODE'],
  [{ mutations: [] }, 'CODE'],
  [{ mutations: [{ node_id: 'x' }] }, 'CODE'],
  [{ mutations: ['no record'] }, null],
  [{ operations: [{ start_byte: String(2n ** 64n) }] }, 'CODE'],
  [{ content_ref: { ...content_ref, content_id: 'x' } }, 'CODE'],
  [{ content_ref: { ...content_ref, sha256: '' } }, 'INVALID_CONTENT_REF'],
])('of a resource request %o is refused with %s', (fields, code) => {
  const build = () =>
    requests.normalizedResourceCommandRequest({ schema_version: SCHEMA, ...fields }, 'INVALID_RESOURCE_MUTATION')
  // Only the exact word 'CODE' is replaced, so 'INVALID_CONTENT_REF' stays as it is and shows that
  // a broken reference keeps its own code.
  if (code === null) expect(build()).toMatchObject(fields)
  else expect(build).toThrow(expect.objectContaining({ code: code.replace(/^CODE$/, 'INVALID_RESOURCE_MUTATION') }))
})
