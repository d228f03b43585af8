import { randomUUID } from 'node:crypto'
import { OutputChannel } from '@quillstead/agent-protocol/records'
import { InteractionKind } from '@quillstead/agent-protocol/tool_records'
import { afterEach, beforeEach, expect, test } from 'vitest'
import {
  openTestDevice,
  projectionOf,
  recordsAfter,
  requestTool,
  startConversation,
  type TestDevice,
  type userOf,
} from '../conversations.fixture.ts'

let device: TestDevice
let chat: ReturnType<typeof userOf>
let parent: string
beforeEach(async () => {
  device = openTestDevice()
  chat = await startConversation(device.port)
  parent = await chat.say('Look everywhere')
  device.journal.begin(parent)
})
afterEach(() => device.close())

/** The run waits for a sub-agent of each name. Answers their runs. */
function delegate(...names: string[]): string[] {
  const { journal, given } = device
  const objective = journal.store('Look here', 'text/plain')
  given.splice(given.indexOf(parent), 1)
  return journal.together(() => {
    const children = names.map((name) => {
      const invocationId = requestTool(journal, parent)
      journal.append(parent, { case: 'toolInvocationStarted', value: { invocationId: { value: invocationId } } })
      const by = { runId: parent, invocationId, name }
      return journal.admit({ kind: 'delegation', conversationId: chat.id, objective, parent: by })
    })
    journal.waitForChildren(parent)
    return children
  })
}

function letGo(run: string): void {
  device.given.splice(device.given.indexOf(run), 1)
}

function finish(run: string, answer: string): void {
  const { journal } = device
  const output = { channel: OutputChannel.ASSISTANT_TEXT, messageId: randomUUID(), outputId: randomUUID() }
  journal.openOutput(run, output).write(answer)
  letGo(run)
  journal.end(run, { outcome: 'completed' })
}

function askLeave(run: string): void {
  const { journal } = device
  const invocationId = requestTool(journal, run)
  const prompt = journal.store('{}', 'application/json')
  letGo(run)
  journal.ask(run, { kind: InteractionKind.APPROVAL, invocationId, prompt, responseSchema: 'any' })
}

function results({ journal }: TestDevice): unknown[] {
  return journal
    .read(parent)
    .toolCalls.map(({ result }) => result && JSON.parse(Buffer.from(journal.load(result)).toString()))
}

test('sub-agents work side by side, four at a time, and the last one gives the run back', async () => {
  const { journal, given } = device
  const later = await chat.say('And then rest')
  const children = delegate('Ada', 'Ben', 'Cleo', 'Dan', 'Eve')
  expect(given).toEqual(children.slice(0, 4))
  for (const child of children.slice(0, 4)) journal.begin(child)
  expect(journal.read(children[0]!)).toMatchObject({ kind: 'delegation', status: 'running' })
  expect([...journal.earlier(children[0]!)]).toEqual([])

  // One that waits for the user makes room.
  askLeave(children[0]!)
  expect(given).toEqual(children.slice(1))
  journal.begin(children[4]!)
  for (const child of children.slice(1)) finish(child, 'Nothing here')
  expect(given).toEqual([])
  const [question] = (await projectionOf(device.port, chat.id)).pending_interactions
  await chat.decide(question!.interaction_id, 'deny')
  journal.begin(children[0]!)
  finish(children[0]!, 'Found it')
  expect(given).toEqual([parent])
  journal.begin(parent)
  expect(results(device)).toEqual([
    { activity_id: expect.any(String), status: 'completed', result: 'Found it' },
    ...Array.from({ length: 4 }, () => expect.objectContaining({ status: 'completed', result: 'Nothing here' })),
  ])
  const { participants } = await device.port.getConversation(chat.id)
  expect(participants.slice(2)).toMatchObject(
    ['Ada', 'Ben', 'Cleo', 'Dan', 'Eve'].map((display_name) => ({ display_name, left_at: expect.any(String) })),
  )

  letGo(parent)
  journal.end(parent, { outcome: 'completed' })
  expect(given).toEqual([later])
  expect([...journal.earlier(later)].map(({ runId }) => runId)).toEqual([parent])
})

test('pages get to know a sub-agent step by step, and any part of a conversation holds whom it works for', async () => {
  const [child] = delegate('Ada')
  const { records } = await recordsAfter(device.port, chat.id, 0)
  const events = records.map(({ payload }) => (payload.kind === 'domain_event' ? payload.event_type : ''))
  expect(events.slice(-5)).toEqual([
    'participant_joined',
    'activity_started',
    'delegation_context_projected',
    'run_admitted',
    'run_waiting',
  ])
  const ofChild = records.slice(-5, -1).map(({ participant_id }) => participant_id)
  expect(new Set(ofChild).size).toBe(1)

  device.journal.begin(child!)
  finish(child!, 'Nothing')
  device.journal.begin(parent)
  letGo(parent)
  device.journal.end(parent, { outcome: 'completed' })
  const { projection } = await device.port.getConversationReadBootstrap(chat.id, { limit: 1 })
  expect(projection.runs).toMatchObject([{ run_id: parent }, { run_id: child, parent_run_id: parent }])
})

test('whoever is stopped ends alone, and a run that is stopped ends after all that work for it', async () => {
  const { journal } = device
  const [working, queued, asking] = delegate('Ada', 'Ben', 'Cleo') as [string, string, string]
  journal.begin(working)
  journal.begin(asking)
  askLeave(asking)
  letGo(queued)
  await chat.cancel(queued)
  journal.end(queued, { outcome: 'cancelled' })
  expect(journal.read(parent).status).toBe('waiting')

  await chat.cancel(parent)
  const states = () => [parent, working, queued, asking].map((run) => journal.read(run).status)
  expect(states()).toEqual(['cancelling', 'cancelling', 'cancelled', 'cancelled'])
  letGo(working)
  journal.end(working, { outcome: 'cancelled' })
  expect(states()).toEqual(Array.from({ length: 4 }, () => 'cancelled'))
})

test('after a crash a run waits on for those who wait, and hears of those who were cut off', async () => {
  const { journal } = device
  const [working, asking] = delegate('Ada', 'Ben') as [string, string]
  journal.begin(working)
  journal.begin(asking)
  askLeave(asking)
  const restarted = device.afterKill()
  expect(restarted.given).toEqual([])
  expect(results(restarted)).toEqual([expect.objectContaining({ status: 'interrupted' }), undefined])

  const again = restarted.afterKill()
  await again.port.cancelRun(asking, { ...(await chat.head()), reason: 'user_requested' }, 'cancel')
  expect(again.given).toEqual([parent])
  restarted.close()
  again.close()
})

test('a message goes before the next step of a goal, which knows the model that was used last', async () => {
  const { journal, given } = device
  letGo(parent)
  const objective = journal.store('Go on', 'text/plain')
  const step = journal.admit({ kind: 'pursuit', conversationId: chat.id, objective })
  const evaluation = journal.admit({ kind: 'evaluation', conversationId: chat.id, objective })
  const message = await chat.say('Wait a moment')
  journal.end(parent, { outcome: 'completed' })
  for (const run of [message, step, evaluation]) {
    expect(given).toEqual([run])
    journal.begin(run)
    letGo(run)
    journal.end(run, { outcome: 'completed' })
  }
  expect(journal.read(step)).toMatchObject({
    modelClass: 'chat.balanced',
    message: { content: { contentId: objective.contentId } },
  })
  const next = await chat.say('Go on')
  expect([...journal.earlier(next)].map(({ kind }) => kind)).toEqual(['answer', 'pursuit', 'answer'])
  expect(await device.port.listConversationCatalogV2({ lifecycle: 'active' })).toMatchObject({
    conversations: [{ unread: { count: 3 } }],
  })
})
