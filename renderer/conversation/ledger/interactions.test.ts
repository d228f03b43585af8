/*
 * Runs question events through a whole projector and checks what the agent's message then shows;
 * one stored question is installed directly. Each test starts with new contents, ledger and page,
 * so nothing carries over. Prompts and structured answers are put into `contents` first, and the
 * events carry references to them.
 */
import { beforeEach, expect, test } from 'vitest'
import { aProjector } from './projector.fixture.ts'
import { Contents, Ledger, RUN_ID, SIGNAL, timeAt, wireRef } from './records.fixture.ts'
import { InteractionProjector } from './interactions.ts'

let contents: Contents
let ledger: Ledger
let page: ReturnType<typeof aProjector>

beforeEach(() => {
  contents = new Contents()
  ledger = new Ledger()
  page = aProjector(contents)
})

const event = (type: string, data?: Record<string, unknown>) => page.apply(ledger.event(type, data))
/**
 * Builds the event in its wire form: the id is wrapped in an object and the kind gets its protocol
 * prefix, so 'APPROVAL' goes out as INTERACTION_KIND_APPROVAL.
 */
const ask = (interaction_id: string, kind: string, prompt: object) =>
  event('interaction_requested', {
    interaction_id: { value: interaction_id },
    kind: `INTERACTION_KIND_${kind}`,
    prompt_ref: wireRef(contents.refer(prompt)),
    response_schema: { schema_key: 'answer' },
  })
const answer = (interaction_id: string, response: object) =>
  event('interaction_responded', { interaction_id, response })
const questions = () => page.projector.messages[0]?.streamItems?.map(({ interaction }) => interaction)

test('the agent asks, and the answer is kept with the question', async () => {
  await ask('leave', 'APPROVAL', { title: 'Run', arguments: { command: 'ls' }, session_reusable: true })
  const options = ['tea', 'coffee'].map((value) => ({ value, label: value }))
  await ask('choice', 'SELECTION', { kind: 'multi_select', title: 'Drinks', options })
  await ask('text', 'CLARIFICATION', { kind: 'text_input', title: 'Why?', required: false })
  await ask('key', 'CREDENTIAL', { kind: 'text_input', title: 'Key' })
  await ask('late', 'CONFIRMATION', { kind: 'confirm', title: 'Sure?' })
  expect(questions()).toMatchObject([
    {
      interaction_type: 'approval',
      approval_operation: { detail: 'ls', detail_mode: 'code' },
      approval_session_reusable: true,
      allow_cancel: false,
      options: [{ id: 'yes' }, { id: 'no' }],
    },
    { interaction_type: 'multi_select', min_selections: 1, max_selections: 3, allow_other: true },
    { interaction_type: 'text_input', text_input_config: { min_length: 0, max_length: 20_000 } },
    { interaction_type: 'authorize' },
    { interaction_type: 'confirm', options: [{ id: 'yes' }, { id: 'no' }] },
  ])

  await answer('leave', { approval: 'APPROVAL_DECISION_APPROVE_SESSION' })
  const tea = contents.refer({ values: ['tea'] })
  await answer('choice', { content: wireRef(tea) })
  // This answer has a reference too, yet `selectedOptions` is expected to stay empty, because what
  // belongs to a sign-in is not read into the question.
  await answer('key', { content: wireRef(contents.refer('secret')) })
  await event('interaction_expired', { interaction_id: 'late' })
  expect(questions()).toMatchObject([
    { status: 'submitted', selectedOptions: ['yes'] },
    { status: 'submitted', selectedOptions: ['tea'] },
    { status: 'pending' },
    { status: 'submitted', selectedOptions: [] },
    { status: 'timeout' },
  ])
  // 'text' is still pending and takes its answer as content, so a decision lacks the reference
  // that it needs. 'leave' is the reverse: it wants a decision and gets content, and being
  // submitted already doesn't spare it the check.
  await expect(answer('text', { approval: 'APPROVAL_DECISION_DENY' })).rejects.toThrow('missing its Content reference')
  await expect(answer('leave', { content: wireRef(tea) })).rejects.toThrow('violates the closed product contract')
  // An answer to a question that was never asked changes nothing and is no error.
  expect(await answer('unknown', {})).toEqual({})
  await expect(event('interaction_requested', { interaction_id: 'a' })).rejects.toThrow('immutable prompt reference')
})

test('a stored question stands behind everything that is older', async () => {
  const { projector } = page
  const message = projector.messages[projector.ensureAssistantMessage(undefined, RUN_ID, timeAt(1))]!
  // With parts at 5, 9 and 12, a question from time 10 has to come after 9 and before 12. The
  // request below has no `order`, so its time must decide.
  message.streamItems = [5, 9, 12].map((order) => ({ type: 'text', timestamp: timeAt(order), order }))
  const interactions = new InteractionProjector(projector)
  const promptRef = contents.refer({ kind: 'confirm', title: 'Sure?' })
  const question = { interactionId: 'ask', runId: RUN_ID, kind: 'confirmation', promptRef, requestedAt: timeAt(10) }
  await interactions.install(question, SIGNAL)
  const inOrder = message.streamItems.toSorted((one, other) => one.order - other.order)
  expect(inOrder.map(({ type }) => type)).toEqual(['text', 'text', 'interaction', 'text'])

  // Its message is taken away.
  projector.reset()
  // `interactions` stands beside the projector's own one, so the reset leaves its map filled. It
  // still knows 'ask', but the run has no message any more, and that makes `close` give undefined.
  expect(await interactions.close({ interaction_id: 'ask' }, 'timeout', SIGNAL)).toBeUndefined()
})
