/*
 * Sends conversation commands the whole way: a factory builds them, a session executes them
 * through a client, and a test device keeps the runs. `openChat` sets up this chain anew for each
 * test that calls it. What went out is read from spied client calls, `sent` and `device.given`;
 * what became of a run is read from the device's journal. Hooks in `before`, keyed by the name of
 * a request, let a test fail that request or slip something in ahead of it. The session's
 * projection follows the journal in its own time, so tests wait with `vi.waitFor` before they rely
 * on what the user sees.
 */
import { createHash, randomUUID } from 'node:crypto'
import { projectionOf, requestTool, startConversation } from '@quillstead/agent-device/src/conversations.fixture'
import { InteractionKind } from '@quillstead/agent-protocol/tool_records'
import type { ProductCommandAck } from '@quillstead/types/conversations'
import type { ContentRef } from '@quillstead/types/product-record'
import type { DeviceModelRoute } from '@quillstead/types/product-requests'
import { expect, onTestFinished, test, vi } from 'vitest'
import {
  ConversationCommandFactory,
  type TurnCommandInput,
} from '../../renderer/agent-runtime/commands/command-factory.ts'
import type {
  ConversationCommand,
  InteractionResponse,
} from '../../renderer/agent-runtime/commands/conversation-command.ts'
import { RuntimeConversationSession } from '../../renderer/agent-runtime/session/conversation-session.ts'
import type { RuntimeConversationSessionOptions } from '../../renderer/agent-runtime/session/session-context.ts'
import { orderedTimelineItems } from '../../renderer/conversation/domain/snapshot.ts'
import type { ModelSelection } from '../../renderer/model-connections/model-records.ts'
import { NEVER_CANCELLED } from '../../renderer/shell/support/cancellation-token.ts'
import { connectPage } from './page-client.fixture.ts'

/** A user before an open conversation. */
async function openChat(options: Partial<RuntimeConversationSessionOptions> = {}) {
  // The conversation has to exist on the device before the client can ask who owns its execution.
  // That participant goes into each turn, and `questions` uses it to tell the agent's messages
  // from the user's.
  const page = await connectPage()
  const { client, goals, device } = page
  const { id: conversationId } = await startConversation(device.port)
  const { execution_owner_participant_id: participantId } = await client.getConversation(conversationId)
  // Stores the name of an attachment as its content, so `a.txt` comes to five bytes, the size that
  // the recalled draft shows later. The key joins the command's key with the name, which keeps two
  // files of one message apart as long as their names differ.
  const importAttachments = vi.fn<RuntimeConversationSessionOptions['attachmentImporter']['import']>(
    async (_conversationId, attachments, key) => {
      const contents = attachments.map(({ name }) =>
        client.putContent(
          { schema_version: 'quillstead.product.agent.v1', media_type: 'text/plain', utf8: name },
          `${key}:${name}`,
        ),
      )
      // `Promise.all` keeps the order of its input however the uploads finish, so the index pairs
      // each reference with the right name.
      return (await Promise.all(contents)).map(({ content_ref }, index) => ({
        content_ref,
        display_name: attachments[index]!.name,
      }))
    },
  )
  // `options` is spread last, so a test can replace any default here, such as the authority to
  // answer or the resolver of model routes.
  const session = new RuntimeConversationSession(conversationId, client, {
    idempotencyPrefix: 'test',
    crypto: {
      randomUuid: randomUUID,
      sha256: async (text) => createHash('sha256').update(text).digest('hex'),
    },
    attachmentImporter: { import: importAttachments },
    interactionResponseAuthority: 'device_user_presence',
    standingGoals: { ensureDraft: goals.standingGoalEnsureDraft, activateWithRun: goals.standingGoalBindRun },
    ...options,
  })
  onTestFinished(() => session.close())
  // With no deadline and a token that is never cancelled, a command that fails here does so for a
  // reason of its own and not for lack of time.
  const context = { deadlineAt: Infinity, cancellation: NEVER_CANCELLED }
  const execute = (command: ConversationCommand) => session.execute(command, context)
  const commands = new ConversationCommandFactory({ createId: randomUUID, now: Date.now })
  // `fields` comes last and may override even the conversation, which is how a turn for a foreign
  // conversation is made further down.
  const turn = (text: string, fields: Partial<TurnCommandInput> = {}): TurnCommandInput => ({
    conversationId,
    participantId,
    executionScopeKey: 'scope',
    approvalPolicy: 'approve_for_me',
    text,
    ...fields,
  })
  return {
    ...page,
    session,
    importAttachments,
    conversationId,
    commands,
    turn,
    execute,
    /** Answers the run that works on it. */
    say: async (text: string, fields?: Partial<TurnCommandInput>) =>
      (await execute(commands.sendMessage(turn(text, fields)))).ownerCommandId,
    // Writes beginning and end straight into the journal, without any text. Use it for a run that
    // has not begun; a test that needs a busy agent calls `journal.begin` alone.
    answer(run: string) {
      device.journal.begin(run)
      device.journal.end(run, { outcome: 'completed' })
    },
    /** What the user has said, as it shows. */
    questions: () =>
      orderedTimelineItems(session.projection())
        .filter(({ participantId: author, kind }) => kind === 'message' && author !== participantId)
        .map(({ text }) => text),
  }
}

test('a message reaches the agent once, with what it brings', async () => {
  const { commands, turn, execute, device, say, questions, importAttachments, client } = await openChat()
  const submit = vi.spyOn(client, 'submitMessage')
  const attachments = [
    { id: 'a', name: 'a.txt' },
    { id: 'b', name: 'b.txt' },
  ]
  // Without text the first attachment stands in as the message: `content` then points to the same
  // reference as `attachment_refs[0]`.
  const command = commands.sendMessage(turn('', { attachments }))
  const ack = await execute(command)
  expect(ack).toMatchObject({ status: 'accepted', commandId: command.commandId })
  expect(device.given).toEqual([ack.ownerCommandId])
  // The same command object carries the same command id, so the second sending gets the first
  // one's owner id back and the device is given no second run.
  expect(await execute(command)).toMatchObject({ ownerCommandId: ack.ownerCommandId })
  expect(device.given).toHaveLength(1)

  const { content, attachment_refs, requested_model_class, ...request } = submit.mock.calls[0]![1]
  expect(attachment_refs.map(({ display_name }) => display_name)).toEqual(['a.txt', 'b.txt'])
  expect(content).toEqual({ kind: 'content_ref', content_ref: attachment_refs[0]!.content_ref })
  expect(requested_model_class).toBe('chat.balanced')
  expect(request).not.toHaveProperty('requested_skill_refs')

  // What the conversation has already keeps its content under another name.
  await vi.waitFor(() => expect(questions()).toHaveLength(1))
  await say('Look', { attachments: [{ id: 'c', name: 'again.txt', contentRef: attachment_refs[0]!.content_ref }] })
  expect(submit.mock.lastCall![1].attachment_refs).toEqual([{ ...attachment_refs[0], display_name: 'again.txt' }])
  // Three sendings have led to two imports, so one of them got by without importing.
  expect(importAttachments).toHaveBeenCalledTimes(2)
})

/**
 * What the user picks. The resolver in the retry test answers with `route` whatever it is asked,
 * and both name connection `mine` and model `pen`.
 */
const selection: ModelSelection = {
  schemaVersion: 1,
  expectedRouteKind: 'device_direct',
  connectionId: 'mine',
  providerId: 'custom',
  modelId: 'pen',
}
const route: DeviceModelRoute = {
  route_kind: 'device_direct',
  connection_id: 'mine',
  model_id: 'pen',
  provider: { base_url: 'https://mine.test', api_format: 'openai' },
  credential_ref: '',
  vision: false,
}

test('an answer that failed can be asked of another model', async () => {
  const { say, commands, execute, conversationId, client, answer } = await openChat({
    modelSelectionRoute: { resolve: async () => route },
  })
  const runId = await say('Hello')
  answer(runId)
  const retry = vi.spyOn(client, 'retryRun')
  const command = commands.retryRun({
    conversationId,
    runId,
    expectedAttempt: 1,
    model: 'pen',
    modelSelection: selection,
    approvalPolicy: 'full_access',
  })
  // Tries the same command until it is accepted: the run's end was written to the journal
  // directly, and the session may not have read it yet. Some tries may reach the client, hence
  // `lastCall` below.
  await vi.waitFor(() => execute(command))
  // The resolved route is what goes out, not the user's selection, and the approval policy travels
  // as `permission_mode`.
  const request = { requested_model_class: 'pen', model_selection: route, permission_mode: 'full_access' }
  expect(retry.mock.lastCall![2]).toMatchObject(request)
})

test('whoever writes to a model that can’t be reached learns why, and nothing is sent', async () => {
  // The code on the error matters here. It is turned into the public message expected below, while
  // the error's own words stay out of it.
  const resolve = async () => {
    throw Object.assign(new Error('is not connected'), { code: 'MODEL_SELECTION_ROUTE_INVALID' })
  }
  const { say, device } = await openChat({ modelSelectionRoute: { resolve } })
  const reason = '当前连接无法使用该模型。请在设置中检查连接，或选择其他模型。'
  await expect(say('Hello', { modelSelection: selection })).rejects.toMatchObject({ publicMessage: reason })
  // An empty list shows that the route is resolved before the message is submitted, so a failure
  // leaves no run behind.
  expect(device.given).toEqual([])
})

test('a stop gets through while the conversation moves on, but not for ever', async () => {
  const { say, commands, execute, conversationId, before, device, client } = await openChat()
  const cancel = vi.spyOn(client, 'cancelRun')
  let conflicts = 2
  before.set('cancel_run', () => {
    // The count is compared first and lowered afterwards: with 2 the tries see 2, 1 and 0, so two
    // of them fail and the third gets through.
    if (conflicts-- > 0) throw Object.assign(new Error('moved'), { code: 'CONVERSATION_SEQ_CONFLICT' })
  })
  const runId = await say('Hello')
  await execute(commands.stopRun({ conversationId, runId }))
  expect(device.journal.read(runId).status).toBe('cancelling')
  // Every try must carry the same idempotency key, or one stop could count as several commands.
  expect(new Set(cancel.mock.calls.map(([, , key]) => key)).size).toBe(1)

  // Infinity less one is still Infinity, so from here on each try meets a conflict.
  conflicts = Infinity
  cancel.mockClear()
  await expect(execute(commands.stopRun({ conversationId, runId }))).rejects.toThrow()
  // The calls were cleared before, so this counts the second stop alone: it gives up after four
  // tries. The first stop needed three and stayed within that.
  expect(cancel).toHaveBeenCalledTimes(4)
})

test('only a word that allows something allows it, and other answers are kept as content', async () => {
  const { say, commands, execute, conversationId, device, client } = await openChat()
  const respond = vi.spyOn(client, 'respondInteraction')
  const runId = await say('Hello')
  // Lets the run ask something and returns the id of the question. It takes the first pending
  // interaction, so an earlier question must have been answered before the next is asked. The id
  // is read through the device's port and not from the session's projection, which could still be
  // behind.
  async function question(kind: InteractionKind): Promise<string> {
    const { journal } = device
    journal.begin(runId)
    const prompt = journal.store('{"title":"May I?"}', 'application/json')
    journal.ask(runId, { kind, invocationId: requestTool(journal, runId), prompt, responseSchema: 'any' })
    return (await projectionOf(device.port, conversationId)).pending_interactions[0]!.interaction_id
  }
  const approvalId = await question(InteractionKind.APPROVAL)
  const resolve = (decision: string) => execute(commands.resolveApproval({ conversationId, approvalId, decision }))
  await expect(resolve('maybe')).rejects.toMatchObject({ code: 'invalid_input' })
  // An unknown word is turned down before anything goes to the client; it is not sent on as a
  // refusal.
  expect(respond).not.toHaveBeenCalled()
  await resolve('session')
  expect(respond.mock.lastCall![1].response).toEqual({ kind: 'approval', decision: 'approve_session' })

  const reply = async (kind: InteractionKind, response: InteractionResponse) => {
    const requestId = await question(kind)
    await execute(commands.respondInteraction({ conversationId, requestId, response }))
    return respond.mock.lastCall![1].response
  }
  // On the device a confirmation is answered like an approval: `confirmed: false` goes out as the
  // decision `deny`.
  const confirmed = await reply(InteractionKind.CONFIRMATION, { kind: 'confirm', confirmed: false })
  expect(confirmed).toEqual({ kind: 'approval', decision: 'deny' })
  const text = await reply(InteractionKind.CLARIFICATION, { kind: 'text_input', text: 'Blue' })
  // The response holds only a reference to the text. Reading it back shows what was stored: the
  // answer wrapped in JSON, not the bare word.
  const content = await client.readContent((text as { content_ref: ContentRef }).content_ref, undefined, conversationId)
  expect(new TextDecoder().decode(content)).toBe('{"text":"Blue"}')
})

test('over the web the user answers questions, but allows nothing on the device', async () => {
  const { commands, execute, conversationId, client } = await openChat({
    interactionResponseAuthority: 'web_user_input',
  })
  // Neither id belongs to a question that was asked, so the refusals below do not depend on one
  // being open.
  const [requestId, approvalId] = [randomUUID(), randomUUID()]
  const approval = commands.resolveApproval({ conversationId, approvalId, decision: 'once' })
  await expect(execute(approval)).rejects.toMatchObject({ code: 'owner_rejected' })
  const confirm = commands.respondInteraction({
    conversationId,
    requestId,
    response: { kind: 'confirm', confirmed: true },
  })
  // Refused as long as the client has no `respondWebInteraction`. The same command passes once
  // that is added below, so the session must look for the method when it executes and not when it
  // is created.
  await expect(execute(confirm)).rejects.toMatchObject({ code: 'owner_rejected' })
  const receipt = { command_id: 'a', committed_at: '2026-01-01T00:00:00.000Z', resources: [] }
  const respondWebInteraction = vi.fn(async () => receipt as unknown as ProductCommandAck)
  Object.assign(client, { respondWebInteraction })
  expect(await execute(confirm)).toMatchObject({ ownerCommandId: 'a' })
  // Over this path the answer stays a `confirmation` with its boolean, unlike on the device, where
  // it becomes an approval decision.
  const response = { kind: 'confirmation', confirmed: true }
  expect(respondWebInteraction).toHaveBeenCalledWith(
    requestId,
    expect.objectContaining({ response }),
    expect.any(String),
  )
})

test('a message comes back as a draft, while the agent is still busy with it', async () => {
  const { say, session, questions, answer, device, before } = await openChat()
  // The first run is completed so that only the second message still has a run at work when it is
  // taken back.
  answer(await say('First'))
  const run = await say('Secnod', { attachments: [{ id: 'a', name: 'a.txt' }] })
  device.journal.begin(run)
  // The agent comes to its end just then.
  before.set('cancel_run', () => device.journal.end(run, { outcome: 'completed' }))
  await vi.waitFor(() => expect(questions()).toEqual(['First', 'Secnod']))
  const row = orderedTimelineItems(session.projection()).find(({ text }) => text === 'Secnod')
  // The words are safe before they are taken back.
  const keep = vi.fn(() => expect(questions()).toEqual(['First', 'Secnod']))
  // `keep` checks the questions while it runs, so it fails if the message has gone before the
  // draft was handed over. The single entry expected in its calls also means that it is called
  // just once.
  const replacement = await session.recall({ turnId: row!.turnId }, keep)
  expect(keep.mock.calls).toMatchObject([
    [{ text: 'Secnod', attachments: [{ name: 'a.txt', status: 'ready', size: 5 }] }],
  ])
  expect([...replacement.timeline.values()].some(({ text }) => text === 'Secnod')).toBe(false)
  // Read without waiting: once `recall` has resolved, the session's own projection must already
  // lack the message, as the returned one does.
  expect(questions()).toEqual(['First'])
})

test('the conversation goes on from an answer, once the agent rests', async () => {
  const { say, session, questions, answer, device } = await openChat()
  const first = await say('First')
  answer(first)
  const second = await say('Second')
  await vi.waitFor(() => expect(questions()).toEqual(['First', 'Second']))
  // The second run is not finished yet, so branching is refused, even from an answer that is
  // complete. The answer is named by its message here and by its run below; both are accepted
  // forms.
  await expect(session.branch({ messageId: `run_${first}` })).rejects.toMatchObject({ code: 'owner_rejected' })
  answer(second)
  // Repeated until it succeeds, because the session has to see the end of the second run first.
  await vi.waitFor(() => session.branch({ runId: first }))
  await vi.waitFor(() => expect(questions()).toEqual(['First']))
  // What was left behind by branching is not lost: it is listed under its first question and can
  // be taken up again.
  const [left] = await session.otherWays()
  expect(left).toMatchObject({ text: 'Second', messageCount: 2 })
  await session.takeOtherWay(left!)
  await vi.waitFor(() => expect(questions()).toEqual(['First', 'Second']))
  // The conversation has been read anew, and no longer knows its records.
  await session.branch({ runId: first })
  await vi.waitFor(() => expect(questions()).toEqual(['First']))
  // Still the two runs of the two messages: branching and going back give the agent nothing to do.
  expect(device.given).toHaveLength(2)
})

test('a goal begins with its first message, also when that is sent again', async () => {
  const { commands, turn, execute, goals, conversationId, before, device } = await openChat()
  const command = commands.startGoal(turn('Write a book'))
  // Fails the start of the goal once. The hook clears itself before it throws, otherwise the
  // second sending would fail as well.
  before.set('standing_goal_change_status', () => {
    before.clear()
    throw new Error('lost')
  })
  await expect(execute(command)).rejects.toMatchObject({ retryable: true })
  // Sending the command again picks up what the first try left: there is one run, and one goal
  // whose id is the command's id. An id made anew for each try would break this.
  const { ownerCommandId: run } = await execute(command)
  expect(device.given).toEqual([run])
  expect(await goals.standingGoalList(conversationId)).toMatchObject([
    { id: command.commandId, status: 'active', objective: 'Write a book', pursuit: { id: run } },
  ])
})

test('a task or a sub-agent is stopped by its one run', async () => {
  const { say, session, commands, execute, conversationId, device } = await openChat()
  const { journal } = device
  const runId = await say('Hello')
  journal.begin(runId)
  const objective = journal.store('Look around', 'text/plain')
  // The order counts: the tool call is requested and started, then the child run is admitted with
  // that call as its parent, and only then does the parent wait for its children.
  journal.together(() => {
    const invocationId = requestTool(journal, runId)
    journal.append(runId, { case: 'toolInvocationStarted', value: { invocationId: { value: invocationId } } })
    journal.admit({ kind: 'delegation', conversationId, objective, parent: { runId, invocationId, name: 'Ada' } })
    journal.waitForChildren(runId)
  })
  const runs = () => [...session.projection().runs.values()]
  await vi.waitFor(() => expect(runs()).toHaveLength(2))
  const child = runs().find(({ id }) => id !== runId)!

  const stranger = commands.interruptSubagent({ conversationId, subagentId: 'another' })
  await expect(execute(stranger)).rejects.toMatchObject({ code: 'owner_rejected' })
  // A sub-agent is addressed by the activity id of its run, not by the run's id. An id that
  // matches no run is refused, as for `another` above.
  await execute(commands.interruptSubagent({ conversationId, subagentId: child.context.activityId! }))
  // A stop only asks: the run stays `cancelling` until the journal ends it, which the next step
  // does for the child before the parent is stopped.
  expect(journal.read(child.id).status).toBe('cancelling')
  journal.end(child.id, { outcome: 'cancelled' })

  const { activityId } = runs().find(({ id }) => id === runId)!.context
  await execute(commands.cancelActivity({ conversationId, activityId: activityId! }))
  expect(journal.read(runId).status).toBe('cancelling')
})

test('what is for another conversation, or for later versions, is refused', async () => {
  const { commands, turn, execute, conversationId, sent } = await openChat()
  const elsewhere = commands.sendMessage(turn('Hello', { conversationId: randomUUID() }))
  await expect(execute(elsewhere)).rejects.toMatchObject({ code: 'invalid_input' })
  // The one request is the lookup that `openChat` made itself, so the message was refused before
  // anything was sent.
  expect(sent).toEqual(['get_conversation'])
  await expect(execute(commands.cancelMission({ conversationId, missionId: 'a' }))).rejects.toMatchObject({
    code: 'owner_rejected',
    message: '当前桌面端暂不支持此操作：mission.cancel',
  })
})
