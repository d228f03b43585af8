/*
 * Feeds ledger records one by one into a projector and checks the messages, runs and output
 * positions that result. The two helpers below create the next record of the ledger and apply it,
 * so the order of calls fixes sequence numbers and times: the ninth record has sequence 9 and the
 * time of minute 9. What applying returns is checked as well, since it names the message that
 * changed, and an empty object means that there is nothing to update. Contents are kept apart and
 * referred to, which lets a test see whether any had to be fetched.
 */
import { beforeEach, expect, test } from 'vitest'
import { aProjector } from './projector.fixture.ts'
import { ACTIVITY_ID, Contents, Ledger, RUN_ID, timeAt, wireRef } from './records.fixture.ts'

let contents: Contents
let ledger: Ledger
let page: ReturnType<typeof aProjector>

beforeEach(() => {
  contents = new Contents()
  ledger = new Ledger()
  page = aProjector(contents)
})

const event = (type: string, data?: Record<string, unknown>) => page.apply(ledger.event(type, data))
const frame = (fields: Parameters<Ledger['frame']>[0]) => page.apply(ledger.frame(fields))

test('an answer grows piece by piece, and its messages are shown as one', async () => {
  expect(await event('run_admitted')).toEqual({ messageIndex: 0, runActive: true })
  const thought = { output_id: 'thought', channel: 'reasoning_summary' } as const
  await frame({ ...thought, inline_utf8: 'Hot?' })
  // "Hot?" takes four bytes, so the closing frame begins at offset 4. It adds no text and marks
  // the reasoning as finished.
  await frame({ ...thought, frame_index: '1', byte_offset_start: '4', final_for_output: true })
  // A blank changes the message but doesn't count as response text yet. The word in the next frame
  // does.
  expect(await frame({ inline_utf8: ' ', message_id: 'first' })).toEqual({ messageIndex: 0 })
  const more = { frame_index: '1', byte_offset_start: '1', inline_utf8: 'grün', final_for_output: true }
  expect(await frame(more)).toEqual({ messageIndex: 0, responseText: true })
  await event('message_committed', { message_id: 'first', content_ref: wireRef(contents.refer(' grün')) })

  // This output belongs to a second message of the same run, yet its text joins the message that
  // already shows.
  await frame({ output_id: 'next', message_id: 'second', inline_utf8: ' tea' })
  await event('message_partially_committed', {
    message_id: { value: 'second' },
    content_ref: wireRef(contents.refer(' tea')),
    reason: 'PARTIAL_MESSAGE_REASON_CANCELLED',
  })
  // All of it had been shown already.
  expect(contents.reads).toEqual([])
  // Each item is ordered by the record that began it: 2 for the thought, 4 for the first text and
  // 7 for the second. The update time also stays at the seventh record, although the partial
  // commit is the eighth.
  expect(page.projector.messages).toMatchObject([
    {
      content: ' grün tea',
      reasoning: 'Hot?',
      status: 'completed',
      updatedAt: Date.parse(timeAt(7)),
      extra_data: { partial_reason: 'cancelled' },
      streamItems: [
        { type: 'reasoning', segmentId: 'thought', reasoning: 'Hot?', finished: true, order: 2 },
        { type: 'text', segmentId: 'output', content: ' grün', order: 4 },
        { type: 'text', segmentId: 'next', content: ' tea', order: 7 },
      ],
    },
  ])
})

test('a piece that is missing, comes twice or has another length is refused, and changes nothing', async () => {
  await frame({ inline_utf8: 'tea' })
  // In turn: the first frame again, a skipped index, an offset inside "tea", and a range of one
  // byte for "ü", which takes two in UTF-8.
  const refused = [
    { inline_utf8: 'tea' },
    { frame_index: '2', byte_offset_start: '3' },
    { frame_index: '1', byte_offset_start: '2' },
    { frame_index: '1', byte_offset_start: '3', byte_offset_end: '4', inline_utf8: 'ü' },
  ]
  for (const fields of refused) await expect(frame(fields)).rejects.toThrow('Agent Runtime Output Frame')
  // Index 1 at offset 3 still fits, which proves that none of the refused frames has moved the
  // expected position.
  await frame({ frame_index: '1', byte_offset_start: '3', inline_utf8: '!', final_for_output: true })
  // The index and offset would be right after the four bytes of "tea!", but the final frame has
  // closed the output.
  await expect(frame({ frame_index: '2', byte_offset_start: '4' })).rejects.toThrow('not contiguous')
  expect(page.projector.messages).toMatchObject([{ content: 'tea!' }])

  // An output that ends without text creates no message, but it is remembered as closed, so even a
  // frame at its start is refused.
  expect(await frame({ output_id: 'empty', final_for_output: true })).toEqual({})
  await expect(frame({ output_id: 'empty', inline_utf8: 'a' })).rejects.toThrow('not contiguous')
})

test('of a private run nothing shows, but its outputs are followed', async () => {
  const own = { run_id: 'evaluation', activity_id: 'private' }
  const activity = { kind: 'ACTIVITY_KIND_EVALUATION', root_activity_id: 'private', policy_snapshot_ref: 'any' }
  // This has to come first: the kind of the activity is what makes the run private, and the run's
  // own records don't repeat it.
  await page.apply(ledger.event('activity_started', activity, own))
  expect(await page.apply(ledger.event('run_admitted', {}, own))).toEqual({})
  for (const record of [
    ledger.event('run_started', {}, own),
    ledger.event('tool_invocation_requested', { invocation_id: 'a' }, own),
    { ...ledger.frame({ inline_utf8: 'secret' }), run_id: 'evaluation' },
  ]) {
    expect(await page.apply(record)).toEqual({})
  }
  expect(page.projector.messages).toEqual([])
  expect(page.projector.activeRunIds.size).toBe(0)
  // The six bytes of "secret" are counted although they don't show, so later frames of the output
  // can still be checked for gaps.
  expect(page.projector.outputStates.get('output')?.nextByteOffset).toBe(6n)
})

test('a run waits, goes on and ends', async () => {
  // The round trip through JSON gives a copy, so a later record can't alter what is being
  // compared.
  const run = () => JSON.parse(JSON.stringify(page.projector.runs.get(RUN_ID))) as object
  const begun = { run_id: RUN_ID, activity_id: ACTIVITY_ID, admitted_at: timeAt(1) }
  const started = { ...begun, attempt_number: 1, started_at: timeAt(2) }
  await event('run_admitted')
  await event('run_started', { attempt_number: 1 })
  await event('run_waiting', { wait_reason: 'RUN_WAIT_REASON_APPROVAL', wait_interaction_id: { value: 'ask' } })
  // The wait reason loses its enum prefix and is put in lower case, and the interaction id is
  // taken out of its wrapper.
  expect(run()).toEqual({ ...started, status: 'waiting', wait_reason: 'approval', wait_interaction_id: 'ask' })
  await event('run_retry_scheduled', { next_attempt_number: 2, not_before: timeAt(30) })
  await event('run_waiting', { wait_reason: 'RUN_WAIT_REASON_RETRY_BACKOFF' })
  // The second wait names no interaction, so "ask" from the first must be gone, while the planned
  // attempt and its time stay.
  expect(run()).toEqual({
    ...started,
    status: 'waiting',
    wait_reason: 'retry_backoff',
    next_attempt_number: 2,
    retry_not_before: timeAt(30),
  })
  await event('run_resumed', { attempt_number: 2 })
  // Going on clears everything about waiting and retrying. The starting time remains that of the
  // first attempt.
  expect(run()).toEqual({ ...started, status: 'running', attempt_number: 2 })
  await event('run_cancel_requested')
  // A start that arrives after the request to cancel is ignored: the run stays "cancelling" at
  // attempt 2 instead of moving to 3.
  expect(await event('run_started', { attempt_number: 3 })).toEqual({})
  expect(run()).toMatchObject({ status: 'cancelling', attempt_number: 2 })
  const error = { code: 'ERROR_CODE_CANCELLED', category: 'ERROR_CATEGORY_GENERAL', safe_message: 'Stopped' }
  await event('run_failed', { error })
  // The failure keeps the sequence of its record, and an error that doesn't mention retrying
  // counts as not retryable.
  expect(run()).toMatchObject({
    status: 'failed',
    finished_at: timeAt(9),
    terminal_failure: { error: { code: 'cancelled', retryable: false }, conversation_sequence: '9' },
  })
  // A run that was never admitted is refused, not created on the way.
  await expect(page.apply(ledger.event('run_completed', {}, { run_id: 'other' }))).rejects.toThrow('no admitted Run')
})

test('a message of the user comes with everything that belongs to it', async () => {
  const attachment = contents.refer('picture', 'image/png')
  const template = { template_id: RUN_ID, version: 1, sha256: 'ab'.repeat(32) }
  await event('message_accepted', {
    message_id: { value: 'question' },
    content_ref: wireRef(contents.refer({ text: 'Tea?' }, 'application/vnd.quillstead.channel.talk-ingress+json')),
    attachment_refs: [{ content_ref: wireRef(attachment), display_name: 'a.png' }],
    presentation_template: template,
  })
  await event('message_committed', {
    message_id: 'question',
    role: 'MESSAGE_ROLE_USER',
    content_ref: wireRef(contents.refer('Tea')),
    attachment_refs: [{ content_ref: wireRef(attachment), display_name: 'a.png' }],
  })
  // The committed text "Tea" replaces the accepted "Tea?", but the channel and the template, which
  // only the accepted event brought, are kept. The attachment came with both events and is listed
  // once.
  expect(page.projector.messages).toMatchObject([
    {
      type: 'user',
      content: 'Tea',
      files: [{ id: attachment.content_id, name: 'a.png' }],
      extra_data: { channel_provider: 'channel.talk', requested_skill_refs: [], presentation_template: template },
    },
  ])
  // Accepting the message again without a template removes the old one, where a commit left it
  // alone.
  await event('message_accepted', { message_id: 'question', content_ref: wireRef(contents.refer('Milk')) })
  expect(page.projector.messages[0]?.extra_data?.presentation_template).toBeUndefined()
  // A blank stands for a message of attachments without words, so it shows as empty text.
  await event('message_accepted', { message_id: 'question', content_ref: wireRef(contents.refer(' ')) })
  expect(page.projector.messages[0]?.content).toBe('')
})

test('a message of the time before the ledger keeps what it showed, under its new name', async () => {
  // Two members are wrong on purpose: the tool calls are no list and are left out, and the old run
  // id must not win over the ledger's. Other extra data, such as the mood, is taken over.
  const projection = {
    schema: 'tavel.migration.message-projection.v1',
    reasoning: 'Hot?',
    tool_calls: 'none',
    extra_data: { run_id: 'old', mood: 'calm' },
  }
  await event('message_imported', {
    message_id: 'old',
    content_ref: wireRef(contents.refer('Tea')),
    projection_ref: wireRef(contents.refer(projection)),
    legacy_message_id: '7',
    source_sequence: '0',
  })
  const [message] = page.projector.messages
  // The earlier message id isn't lost: it moves into the provenance beside the new names.
  expect(message).toMatchObject({
    content: 'Tea',
    status: 'completed',
    reasoning: 'Hot?',
    extra_data: {
      run_id: RUN_ID,
      mood: 'calm',
      migration_provenance: { producer: 'importer', legacy_message_id: '7', source_sequence: '0' },
    },
  })
  expect(message).not.toHaveProperty('tool_calls')
})

test('what models have used is added up', async () => {
  await event('run_admitted')
  const invocation_id = { value: 'call' }
  await event('model_invocation_started', { invocation_id, model_route_ref: { route_key: 'fast' } })
  // This is one more than 2^53, which a JavaScript number can't hold exactly. Counts therefore
  // remain decimal strings, and the sum with 2 must end in 995.
  await event('usage_recorded', { invocation_id, response_model_key: 'm-1', input_tokens: '9007199254740993' })
  await event('usage_recorded', { invocation_id, requested_model_key: 'm', output_tokens: '2', cancelled: true })
  // Both usage records name the same invocation, so they fill one entry together. For the model
  // shown, the requested key "m" wins over "m-1", which had arrived earlier.
  expect(page.projector.messages[0]?.extra_data).toMatchObject({
    model: 'm',
    model_route_ref: 'fast',
    model_invocations: [
      { invocation_id: 'call', model_route_ref: 'fast', requested_model_key: 'm', response_model_key: 'm-1' },
    ],
    token_usage: { input_tokens: '9007199254740993', total_tokens: '9007199254740995', cancelled: true },
  })
})
