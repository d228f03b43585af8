/*
 * Turns an untested value into a write request or throws a refusal with a code. A builder first
 * has the envelope normalized by `accepted`, then tests the members it knows, and mostly returns
 * the normalized request itself; creation and submission return a copy with some members replaced.
 * The first failing test decides the code, so the order of the tests is part of the behaviour.
 * Content references and cursors refuse with codes of their own. Resource requests take another
 * way: one recursive walk tests their fields by name, whatever the command.
 */
import { PRODUCT_SCHEMA } from '@quillstead/agent-runtime-product-client/scalars'
import type { Untested } from '@quillstead/types/json-object'
import type { PresentationTemplateRef } from '@quillstead/types/presentation-template-ref'
import type {
  ArchiveConversationRequest,
  CancelRequest,
  CreateConversationRequest,
  EditAndResubmitMessageRequest,
  EnqueueRunControlRequest,
  ForkConversationContextRequest,
  GuardedRequest,
  ModelDemands,
  PermissionModeWord,
  RespondInteractionRequest,
  ResumeRunRequest,
  RetractMessageRequest,
  RetryRunRequest,
  SetConversationTitleRequest,
  SubmitMessageRequest,
} from '@quillstead/types/product-requests'
import { REASONING_EFFORTS } from '@quillstead/types/reasoning-efforts'
import { isCanonicalUuid } from '@quillstead/types/uuid'
import type { ResourceRequestErrorCode, RuntimeProductPortErrorCode } from '../port-error.ts'
import { isSha256, normalizedContentRef } from './content-references.ts'
import {
  canonicalUuid,
  isRecord,
  isText,
  isWholeNumber,
  normalizeProductRequest,
  productExpectedCursor,
  type ProductRequest,
  refuse,
  validDecimalU64,
} from './primitives.ts'

/**
 * One function for each kind of write request. It tests what later steps rely on and gives the request as the control
 * plane gets it. Members that no rule names pass as they are.
 */

/** Each message brings its model, so the one named here is nobody's business yet. */
export function productCreateRequest(value: unknown): Omit<CreateConversationRequest, 'model_selection'> {
  const code = 'INVALID_CREATE_CONVERSATION_REQUEST'
  // The workspace is taken out so that an undefined one leaves no key in the result. A null isn't
  // undefined: it reaches the UUID test and is refused.
  const { workspace_id, ...request } = accepted<CreateConversationRequest>(value, code)
  const { kind, title } = request
  if (kind !== 'direct' && kind !== 'automation') return refuse(code)
  // The length counts UTF-16 units, so a character outside the basic plane takes two of the 500.
  // No lower bound is set here.
  if (typeof title !== 'string' || title.length > 500) return refuse(code)
  const conversation_id = canonicalUuid(request.conversation_id, code)
  const workspace = workspace_id === undefined ? {} : { workspace_id: canonicalUuid(workspace_id, code) }
  // The tested values come after the spread and so win over what the request brought.
  return { ...request, schema_version: PRODUCT_SCHEMA, kind, title, conversation_id, ...workspace }
}

/**
 * The tests of the cursor and the message id only throw; their results are dropped, and a caller
 * that needs the cursor's parts has to parse it again. Skills and template do come back changed
 * and replace the members of the request.
 */
export function productSubmitMessageRequest(value: unknown, conversationId: string): Untested<SubmitMessageRequest> {
  const code = 'INVALID_SUBMIT_MESSAGE_REQUEST'
  const request = accepted<SubmitMessageRequest>(value, code)
  ensure(asksModel(request), code)
  canonicalUuid(request.message_id, code)
  productExpectedCursor(request.expected_cursor, conversationId)
  const requested_skill_refs = canonicalRequestedSkillRefs(request.requested_skill_refs)
  const presentation_template = productPresentationTemplateRef(request.presentation_template)
  // The list of skills is set even if the request had none. Without a template the spread adds
  // nothing.
  return { ...request, requested_skill_refs, ...(presentation_template && { presentation_template }) }
}

/**
 * Whatever a submission must fulfil is tested first and refused with the submission's code, the
 * envelope included. Only the two branch ids have the code of the edit.
 */
export function productEditAndResubmitMessageRequest(
  value: unknown,
  conversationId: string,
): Untested<EditAndResubmitMessageRequest> {
  const code = 'INVALID_EDIT_AND_RESUBMIT_REQUEST'
  const request: Untested<EditAndResubmitMessageRequest> = productSubmitMessageRequest(value, conversationId)
  const preservedBranchId = canonicalUuid(request.preserved_branch_id, code)
  // The branch that is kept and the one that replaces it must differ; the same UUID twice is
  // refused even though each is valid.
  ensure(canonicalUuid(request.replacement_branch_id, code) !== preservedBranchId, code)
  return request
}

/**
 * The largest unsigned 32-bit number, 4294967295. A retry may name at most 4294967294, so that the
 * number after it still fits.
 */
const MAX_U32 = 2 ** 32 - 1

export function productRetryRunRequest(value: unknown, conversationId: string): Untested<RetryRunRequest> {
  const code = 'INVALID_RETRY_RUN_REQUEST'
  const request = accepted<RetryRunRequest>(value, code)
  // The retry gets the next number.
  ensure(asksModel(request) && isWholeNumber(request.expected_attempt_number, 1, MAX_U32 - 1), code)
  canonicalUuid(request.source_message_id, code)
  productExpectedCursor(request.expected_cursor, conversationId)
  return request
}

/**
 * The two optional members are tested unless they're undefined, so null is refused. The summary's
 * reference needn't have a UUID as its content id, unlike those in responses and run controls.
 */
export function productForkConversationContextRequest(
  value: unknown,
  conversationId: string,
): Untested<ForkConversationContextRequest> {
  const code = 'INVALID_FORK_CONTEXT_REQUEST'
  const request = accepted<ForkConversationContextRequest>(value, code)
  productExpectedCursor(request.expected_cursor, conversationId)
  canonicalUuid(request.branch_id, code)
  canonicalUuid(request.fork_from_record_id, code)
  if (request.parent_branch_id !== undefined) canonicalUuid(request.parent_branch_id, code)
  if (request.branch_summary_ref !== undefined) normalizedContentRef(request.branch_summary_ref)
  return request
}

/**
 * Nothing but the envelope and the cursor is tested, since no other member is needed to activate a
 * branch.
 */
export function productActivateContextBranchRequest(value: unknown, conversationId: string): Untested<GuardedRequest> {
  const request = accepted<GuardedRequest>(value, 'INVALID_ACTIVATE_CONTEXT_BRANCH_REQUEST')
  productExpectedCursor(request.expected_cursor, conversationId)
  return request
}

export function productRetractMessageRequest(value: unknown, conversationId: string): Untested<RetractMessageRequest> {
  const code = 'INVALID_RETRACT_MESSAGE_REQUEST'
  const request = accepted<RetractMessageRequest>(value, code)
  ensure(isTrimmedText(request.reason), code)
  productExpectedCursor(request.expected_cursor, conversationId)
  return request
}

/**
 * The limit is the 512 characters of `isTrimmedText`, not the 500 of a creation, and white space
 * at either end is refused rather than cut off.
 */
export function productSetConversationTitleRequest(
  value: unknown,
  conversationId: string,
): Untested<SetConversationTitleRequest> {
  const code = 'INVALID_SET_CONVERSATION_TITLE_REQUEST'
  const request = accepted<SetConversationTitleRequest>(value, code)
  ensure(isTrimmedText(request.title), code)
  productExpectedCursor(request.expected_cursor, conversationId)
  return request
}

export function productArchiveConversationRequest(
  value: unknown,
  conversationId: string,
): Untested<ArchiveConversationRequest> {
  const code = 'INVALID_ARCHIVE_CONVERSATION_REQUEST'
  const request = accepted<ArchiveConversationRequest>(value, code)
  ensure(request.active_run_policy === 'reject' || request.active_run_policy === 'cancel_then_archive', code)
  productExpectedCursor(request.expected_cursor, conversationId)
  return request
}

/** The requests from here on name their conversation themselves. */

export function productRespondInteractionRequest(value: unknown): Untested<RespondInteractionRequest> {
  const code = 'INVALID_RESPOND_INTERACTION_REQUEST'
  const request = accepted<RespondInteractionRequest>(value, code)
  // Comes before the look at the response, so a stale or missing cursor is reported even for a
  // secure response.
  ensureOwnConversation(request, code)
  // Anything that isn't a record becomes an empty one, has no kind and ends in the default case.
  const response = isRecord(request.response) ? request.response : {}
  switch (response.kind) {
    case 'approval':
      ensure(APPROVAL_DECISIONS.has(response.decision), code)
      break
    case 'content':
      // Two codes are possible: a malformed reference is refused inside `normalizedContentRef`, a
      // sound one with an id that isn't a UUID gets the code of this request.
      ensure(isCanonicalUuid(normalizedContentRef(response.content_ref).contentId), code)
      break
    case 'secure':
      return refuse('SECURE_INTERACTION_REQUIRES_SECURE_DEVICE_PORT')
    default:
      return refuse(code)
  }
  return request
}

export function productCancelInteractionRequest(value: unknown): Untested<CancelRequest> {
  return cancelRequest(value, 'INVALID_CANCEL_INTERACTION_REQUEST')
}

export function productCancelRunRequest(value: unknown): Untested<CancelRequest> {
  return cancelRequest(value, 'INVALID_CANCEL_RUN_REQUEST')
}

export function productResumeRunRequest(value: unknown): Untested<ResumeRunRequest> {
  const code = 'INVALID_RESUME_RUN_REQUEST'
  const request = accepted<ResumeRunRequest>(value, code)
  const { action, expected_attempt_number } = request
  // The whole range is open here, up to 4294967295, whereas a retry has to leave room for one
  // more.
  ensure(action === 'retry_dependency' && isWholeNumber(expected_attempt_number, 1, MAX_U32), code)
  ensureOwnConversation(request, code)
  return request
}

const MAX_ATTACHMENTS = 64

export function productEnqueueRunControlRequest(value: unknown): Untested<EnqueueRunControlRequest> {
  const code = 'INVALID_ENQUEUE_RUN_CONTROL_REQUEST'
  const request = accepted<EnqueueRunControlRequest>(value, code)
  const { kind, attachment_refs } = request
  ensure(kind === 'steering' || kind === 'follow_up', code)
  // The count is tested before any attachment is, so an overlong list is refused without a walk
  // through it. A missing list is refused too: no attachments means an empty array.
  if (!Array.isArray(attachment_refs) || attachment_refs.length > MAX_ATTACHMENTS) return refuse(code)
  canonicalUuid(request.conversation_id, code)
  canonicalUuid(request.message_id, code)
  productExpectedCursor(request.expected_cursor, request.conversation_id)
  testRunControlContent(request.content)
  for (const attachment of attachment_refs) testAttachmentRef(attachment)
  return request
}

/** For the writes of resources and file edits. What they lack is refused by `assertWholeResourceRequest`. */
export function normalizedResourceCommandRequest(value: unknown, code: ResourceRequestErrorCode): ProductRequest {
  const request = accepted(value, code)
  // The walk only throws; the request goes back as `accepted` gave it.
  testResourceFields(request, code)
  return request
}

/** The parts of requests. */

const MAX_REQUESTED_SKILLS = 32
/**
 * A lowercase letter, up to 127 more characters, then a version of one to ten digits without a
 * leading zero. So 'a@10' fits, but 'a@01', '1a@1' and 'A@1' don't.
 */
const VERSIONED_SKILL_REF = /^[a-z][a-z0-9._-]{0,127}@[1-9][0-9]{0,9}$/

/**
 * Gives the skills in one fixed form, so that requests naming the same skills in another order or
 * twice come out equal: ['b@1', 'a@2', 'b@1'] becomes ['a@2', 'b@1']. The limit of 32 applies to
 * the list as sent, before duplicates go.
 */
function canonicalRequestedSkillRefs(value: unknown): string[] {
  if (value === undefined) return []
  const isSkillRef = (ref: unknown): ref is string => typeof ref === 'string' && VERSIONED_SKILL_REF.test(ref)
  if (!Array.isArray(value) || value.length > MAX_REQUESTED_SKILLS || !value.every(isSkillRef)) {
    return refuse('INVALID_SUBMIT_MESSAGE_REQUEST')
  }
  return [...new Set(value)].sort()
}

/**
 * Builds a new object of the three known members, so others in the template are dropped. Only
 * undefined means no template; null is read as an empty record and refused.
 */
function productPresentationTemplateRef(value: unknown): PresentationTemplateRef | undefined {
  if (value === undefined) return undefined
  const { template_id, version, sha256 } = isRecord(value) ? value : {}
  const isReference = isWholeNumber(version, 1, MAX_U32) && isSha256(sha256) && isCanonicalUuid(template_id)
  return isReference ? { template_id, version, sha256 } : refuse('INVALID_SUBMIT_MESSAGE_REQUEST')
}

function testRunControlContent(value: unknown): void {
  const content = isRecord(value) ? value : {}
  // Text that is too long falls through to the next test and is refused there, because its kind
  // isn't 'content_ref'.
  if (content.kind === 'text' && isText(content.text, 1_000_000)) return
  ensure(content.kind === 'content_ref', 'INVALID_ENQUEUE_RUN_CONTROL_REQUEST')
  testRunControlContentRef(content.content_ref)
}

function testAttachmentRef(value: unknown): void {
  if (!isRecord(value) || !isText(value.display_name, 255)) return refuse('INVALID_ENQUEUE_RUN_CONTROL_REQUEST')
  testRunControlContentRef(value.content_ref)
}

function testRunControlContentRef(value: unknown): void {
  ensure(isCanonicalUuid(normalizedContentRef(value).contentId), 'INVALID_ENQUEUE_RUN_CONTROL_REQUEST')
}

/**
 * The type makes the compiler demand an entry for each permission word, so a new word can't be
 * forgotten here.
 */
const PERMISSION_MODES: Readonly<Record<PermissionModeWord, true>> = {
  request_approval: true,
  approve_for_me: true,
  full_access: true,
  supervised: true,
  trusted: true,
  deny: true,
}

/**
 * With undefined in the set a missing effort passes, but null doesn't.
 */
const KNOWN_EFFORTS: ReadonlySet<unknown> = new Set([undefined, ...REASONING_EFFORTS])
const APPROVAL_DECISIONS: ReadonlySet<unknown> = new Set(['approve', 'approve_session', 'deny'])

/**
 * The type argument is a label for the members that may be there. Their values remain untested
 * until a builder looks at them.
 */
function accepted<Request>(value: unknown, code: RuntimeProductPortErrorCode): Untested<Request> {
  return normalizeProductRequest(value) ?? refuse(code)
}

/**
 * A plain boolean test doesn't narrow types. Where the code after it needs the narrowed type, the
 * builders write `return refuse(...)` instead.
 */
function ensure(condition: boolean, code: RuntimeProductPortErrorCode): void {
  if (!condition) refuse(code)
}

/**
 * `Object.hasOwn` keeps inherited names such as 'constructor' from passing as a mode, and a
 * missing mode becomes the text 'undefined', which is no key either.
 */
function asksModel(request: Untested<ModelDemands>): boolean {
  return (
    isText(request.requested_model_class, 255) &&
    typeof request.reasoning_summary === 'boolean' &&
    KNOWN_EFFORTS.has(request.reasoning_effort) &&
    Object.hasOwn(PERMISSION_MODES, String(request.permission_mode))
  )
}

function isTrimmedText(value: unknown): boolean {
  return isText(value, 512) && value.trim() === value
}

function cancelRequest(value: unknown, code: RuntimeProductPortErrorCode): Untested<CancelRequest> {
  const request = accepted<CancelRequest>(value, code)
  ensure(request.reason === 'user_requested', code)
  ensureOwnConversation(request, code)
  return request
}

function ensureOwnConversation(request: Untested<CancelRequest>, code: RuntimeProductPortErrorCode): void {
  // The id is tested before the cursor is compared with it, so a missing conversation gets the
  // caller's code and not the cursor's.
  productExpectedCursor(request.expected_cursor, canonicalUuid(request.conversation_id, code))
}

const RESOURCE_IDS: ReadonlySet<string> = new Set([
  'change_set_id',
  'node_id',
  'parent_node_id',
  'file_artifact_id',
  'artifact_id',
  'artifact_version_id',
  'session_id',
  'operation_id',
  'command_id',
  'target_parent_node_id',
])
/**
 * These travel as decimal text: '0' passes, while the number 7 and '007' are refused.
 */
const RESOURCE_NUMBERS: ReadonlySet<string> = new Set([
  'expected_revision',
  'base_version',
  'expected_session_revision',
  'expected_sequence',
  'expected_file_version',
  'byte_offset',
  'start_byte',
  'end_byte',
])

/**
 * Goes by names alone: a known name is tested wherever it turns up, an unknown one passes. Given {
 * mutations: [{ node_id: 'x' }] }, the list isn't empty, its item is a record, and the second call
 * refuses 'x' with the code handed down.
 */
function testResourceFields(fields: ProductRequest, code: RuntimeProductPortErrorCode): void {
  for (const [name, value] of Object.entries(fields)) {
    // Undefined counts as left out. Null goes on to the tests, so a null parent_node_id is
    // refused.
    if (value === undefined) continue
    if (name === 'content_ref') ensure(isCanonicalUuid(normalizedContentRef(value).contentId), code)
    else if (RESOURCE_IDS.has(name)) canonicalUuid(value, code)
    else if (RESOURCE_NUMBERS.has(name)) ensure(validDecimalU64(value), code)
    else if (name === 'mutations' || name === 'operations') {
      if (!Array.isArray(value) || value.length === 0) return refuse(code)
      // Items that aren't records are passed over, not refused.
      for (const item of value) if (isRecord(item)) testResourceFields(item, code)
    }
  }
}
