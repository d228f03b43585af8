/*
 * Feeds ledger events one by one into a projector and checks the call, its message and the
 * message's stream part after each step. Every test begins with fresh contents, a fresh ledger and
 * an admitted run, so the first tool event is the second record. `event` builds and applies the
 * next record, `tool` does so for one invocation, and `call` reads what has become of it. The last
 * test builds the same state from a stored item and compares the two.
 */
import type { ProjectedToolInvocation } from '@quillstead/types/projection'
import { FOR_MODEL } from '@quillstead/types/run-reasons'
import { beforeEach, expect, test } from 'vitest'
import { aProjector } from './projector.fixture.ts'
import { Contents, Ledger, RUN_ID, SIGNAL, timeAt, wireRef } from './records.fixture.ts'
import { finalizeReconcilingTools, installProjectedTool } from './tool-calls.ts'

let contents: Contents
let ledger: Ledger
let page: ReturnType<typeof aProjector>

beforeEach(async () => {
  contents = new Contents()
  ledger = new Ledger()
  page = aProjector(contents)
  await event('run_admitted')
})

const event = (type: string, data?: Record<string, unknown>) => page.apply(ledger.event(type, data))
/**
 * The data is spread behind the default id, so a test can name another invocation, as `again` does
 * below.
 */
const tool = (type: string, data?: Record<string, unknown>) =>
  event(`tool_invocation_${type}`, { invocation_id: { value: 'call' }, ...data })
/**
 * Looked up anew each time, because a repeated request puts another object under the same id and
 * the last test replaces `page`.
 */
const call = () => page.projector.invocationToolCalls.get('call')!

test('a call is shown from its request to its result', async () => {
  const request_ref = wireRef(contents.refer({ path: 'a' }))
  const request = { tool_ref: { key: 'device.workspace.file.read@1' }, tool_call_id: 'one', request_ref }
  expect(await tool('requested', request)).toEqual({ messageIndex: 0, responseAction: true })
  expect(call()).toMatchObject({ status: 'pending', function_name: 'read_file', arguments: { path: 'a' } })
  await tool('waiting_interaction')
  expect(call()).toMatchObject({ status: 'executing', runtime_status: 'awaiting' })
  await tool('started')
  // An update writes every state field, so the `awaiting` of the step before is cleared rather
  // than kept.
  expect(call()).toMatchObject({ status: 'executing', runtime_status: undefined })

  // What can't be read changes nothing, so that it can be applied again.
  const missing = { ...contents.refer('gone'), content_id: 'missing' }
  // The result is read before the call is touched, so a rejected read leaves it `executing`.
  await expect(tool('succeeded', { result_ref: wireRef(missing) })).rejects.toThrow('no such content')
  expect(call().status).toBe('executing')
  await tool('succeeded', { result_ref: wireRef(contents.refer({ text: 'tea' })) })
  const [message] = page.projector.messages
  expect(message?.tool_results).toMatchObject({ one: { result: { text: 'tea' } } })
  expect(message?.streamItems).toMatchObject([{ type: 'tool_call', order: 2, segmentId: 'call' }])
  // The very same object, not an equal one: later updates of the indexed call show in the stream
  // without being copied there.
  expect(message?.streamItems?.[0]?.tool_call).toBe(call())

  // Another attempt of the same call.
  await tool('requested', { ...request, invocation_id: 'again' })
  // `again` has the tool call id `one` as well, so it replaces the part of `call` instead of
  // standing beside it.
  expect(message?.streamItems).toMatchObject([{ segmentId: 'again' }])

  // An array is valid JSON but no object, so it can't serve as arguments.
  await expect(tool('requested', { request_ref: wireRef(contents.refer([])) })).rejects.toThrow('must be a JSON object')
  await tool('requested')
  expect(call()).toMatchObject({ actual_tool_name: 'quillstead.capability.unknown@1', tool_call_id: 'call' })
  const told = wireRef(contents.refer({ error: 'No', [FOR_MODEL]: 'No, but there are others' }))
  await tool('failed', {
    error: { code: 'ERROR_CODE_POLICY_DENIED', safe_message: 'No' },
    diagnostic_result_ref: told,
  })
  expect(call()).toMatchObject({ status: 'failed', error: 'No', error_code: 'policy_denied' })
  // The text under `FOR_MODEL` is left out of what is shown.
  expect(page.projector.messages[0]?.tool_results?.['call']?.result).toEqual({ error: 'No' })
})

test('a result that nobody knows is looked for as long as the run waits for it', async () => {
  const uncertain = { reconciliation_ref: 'ref' }
  const waiting = { wait_reason: 'RUN_WAIT_REASON_EXTERNAL_OPERATION', wait_invocation_id: { value: 'call' } }
  await tool('requested')
  await event('run_waiting', waiting)
  // The run already waits for this very invocation, so the call is being verified and not yet
  // given up.
  await tool('indeterminate', uncertain)
  await tool('started')
  expect(call()).toMatchObject({ runtime_status: 'reconciling', error: '正在核验工具结果，请勿重复执行' })
  // Once the run no longer waits, the same call turns from `reconciling` to cancelled; waiting
  // again brings it back and takes its end time away.
  await event('run_resumed')
  expect(call()).toMatchObject({ status: 'cancelled', error: '工具结果状态未知，已停止自动重试' })
  await event('run_waiting', waiting)
  expect(call()).toMatchObject({ status: 'executing', end_time: undefined })
  finalizeReconcilingTools(page.projector, RUN_ID, timeAt(50))
  expect(call()).toMatchObject({ status: 'cancelled', runtime_status: 'result_unknown', end_time: timeAt(50) })

  await tool('indeterminate', uncertain)
  // The first identity, `ref`, stays the valid one; a different or absent one throws before the
  // call changes.
  await expect(tool('indeterminate', { reconciliation_ref: 'other' })).rejects.toThrow('identity changed')
  await expect(tool('indeterminate')).rejects.toThrow('requires reconciliation identity')
  // Cancelling doesn't settle what the tool has done, so the uncertainty outlasts it.
  await tool('cancelled')
  expect(call().runtime_status).toBe('result_unknown')
})

test('a stored call looks as if it had been watched', async () => {
  const request = contents.refer({ path: 'a' })
  const result = contents.refer('tea')
  await tool('requested', { tool_ref: { key: 'web.search@1' }, tool_call_id: 'one', request_ref: wireRef(request) })
  await tool('started')
  await tool('succeeded', { result_ref: wireRef(result) })
  const watched = structuredClone(page.projector.messages)

  page = aProjector(contents)
  // Stands in for `run_admitted` at time 1; request, start and end then follow at 2, 3 and 4, as
  // in the watched run.
  page.projector.ensureAssistantMessage(undefined, RUN_ID, timeAt(1))
  const item: ProjectedToolInvocation = {
    invocation_id: 'call',
    run_id: RUN_ID,
    tool_call_id: 'one',
    tool_ref: 'web.search@1',
    status: 'completed',
    request_ref: request,
    result_ref: result,
    requested_conversation_seq: '2',
    requested_at: timeAt(2),
    started_at: timeAt(3),
    finished_at: timeAt(4),
    output_artifact_ids: [],
  }
  await installProjectedTool(page.projector, item, SIGNAL)
  expect(page.projector.messages).toEqual(watched)
  const result_ref = contents.refer({ error: 'Full' })
  await installProjectedTool(page.projector, { ...item, status: 'failed', result_ref }, SIGNAL)
  expect(call()).toMatchObject({ status: 'failed', error: 'Full' })
  // No run here waits for the call, so an unknown result is final at once.
  await installProjectedTool(page.projector, { ...item, status: 'result_unknown' }, SIGNAL)
  expect(call()).toMatchObject({ status: 'cancelled', runtime_status: 'result_unknown' })
})
