/*
 * Drives one conversation on a test device by pairs of numbers. A step gathers what the agent or
 * the user can do at that moment and carries out one of these actions. What the agent can do
 * follows from the state of a run in the device's given list, what the user can do from a fresh
 * projection. Outputs and condensations that are half done are remembered between steps, by run or
 * by call. Killing the device replaces the shared variable, so later actions work on its
 * successor.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout } from 'node:timers/promises'
import { ErrorCategory, ErrorCode } from '@quillstead/agent-protocol/common'
import { OutputChannel } from '@quillstead/agent-protocol/records'
import { ArtifactKind } from '@quillstead/agent-protocol/resource_records'
import { ContextCompactionOutcome } from '@quillstead/agent-protocol/run_records'
import { InteractionKind } from '@quillstead/agent-protocol/tool_records'
import { editFile } from '../commands/file-edits.fixture.ts'
import {
  openTestDevice,
  projectionOf,
  requestTool,
  startConversation,
  type TestDevice,
  userOf,
} from '../conversations.fixture.ts'
import type { OutputWriter } from '../ledger/run-journal.ts'

const BUSY = {
  code: ErrorCode.DEPENDENCY_UNAVAILABLE,
  category: ErrorCategory.GENERAL,
  safeMessage: 'The model is busy.',
  retryable: true,
}
/** After so long the next text has a frame of its own. */
const FRAME_MS = 45
/**
 * The user says no more than this many new messages, but can go on to retry, cancel, answer or
 * branch.
 */
const MAX_MESSAGES = 6

/**
 * The step awaits whatever comes back, so an action may finish at once or return a promise.
 */
type Action = () => unknown

/** A conversation in which user, agent and device do whatever they can do, in any order. */
export async function startRandomLife(workspace?: string) {
  let device = openTestDevice()
  // Killed devices stay listed, so that close reaches them as well.
  const devices = [device]
  const { id: conversationId } = await startConversation(device.port, workspace ? { workspace_id: workspace } : {})
  let messages = 0
  /** Of the runs that speak. */
  const rounds = new Map<string, { messageId: string; outputs: OutputWriter[] }>()
  // The id of a condensation that has begun and not yet ended, by run.
  const condensing = new Map<string, string>()
  /** Of the calls that write one. */
  const notes = new Map<string, OutputWriter>()
  /** A branch that can be returned to. */
  let left: string | undefined

  // The first call for a run opens three outputs under one message id, and later calls write on to
  // the same ones until the round is over. In UTF-8 the umlaut and the sharp s take two bytes each
  // and the emoji takes four, so lengths in bytes and in characters differ.
  function speak(run: string): void {
    let round = rounds.get(run)
    if (!round) {
      const messageId = randomUUID()
      const channels = [OutputChannel.REASONING_SUMMARY, OutputChannel.ASSISTANT_TEXT, OutputChannel.TOOL_PROGRESS]
      const outputs = channels.map((channel) =>
        device.journal.openOutput(run, { channel, messageId, outputId: randomUUID() }),
      )
      rounds.set(run, (round = { messageId, outputs }))
    }
    for (const output of round.outputs) output.write('Grüße 👋 ')
  }

  // Ends the outputs before their message is committed, and does nothing for a run that has not
  // spoken, so callers need not check. The next speak then begins a new message.
  function endRound(run: string): void {
    const round = rounds.get(run)
    if (!round) return
    for (const output of round.outputs) output.end()
    device.journal.commitMessage(run, round.messageId)
    rounds.delete(run)
  }

  /** Begins to condense the conversation, or comes to the end of it. */
  function condense(run: string): void {
    // The id is read before delete takes it out below, so the end of a condensation carries the
    // same id as its start.
    const invocationId = { value: condensing.get(run) ?? randomUUID() }
    const common = { invocationId, loopIteration: 1, inputTokensBefore: 100n }
    // Delete answers true if there was an entry, which makes this the second call for the run and
    // so the end.
    if (condensing.delete(run)) {
      const counts = { inputTokensAfter: 50n, summarizedRecordCount: 2n, retainedRecordCount: 1n }
      const value = { ...common, ...counts, outcome: ContextCompactionOutcome.SUCCEEDED }
      device.journal.append(run, { case: 'contextCompactionResolved', value })
    } else {
      condensing.set(run, invocationId.value)
      const value = { ...common, modelRouteRef: { routeKey: 'a/b' } }
      device.journal.append(run, { case: 'contextCompactionStarted', value })
    }
  }

  /** Shows what the call will leave behind. */
  function writeNote(run: string, invocationId: string): void {
    // The first call opens the output and writes one line of JSON as a header, closed by a line
    // break. Later calls only add text after it, so the header stands once at the front.
    let note = notes.get(invocationId)
    if (!note) {
      const output = { channel: OutputChannel.ARTIFACT_CONTENT, messageId: randomUUID(), outputId: invocationId }
      notes.set(invocationId, (note = device.journal.openOutput(run, { ...output, invocationId })))
      const ids = { artifact_id: invocationId, tool_invocation_id: invocationId, model_invocation_id: invocationId }
      const header = { schema: 'quillstead.note-preview.v3', operation: 'create', title: 'Tea', ...ids }
      note.write(`${JSON.stringify(header)}\n`)
    }
    note.write('Boil water 👋 ')
  }

  /** The call leaves a note behind, or another version of the latest one. */
  function keepNote(run: string, invocationId: string, isNew: boolean): void {
    const { journal, artifacts, contents } = device
    const call = { conversationId, runId: run, invocationId }
    // Undefined as long as the conversation has no artifact.
    const [latest] = artifacts.ofConversation(conversationId)
    const { contentId } = contents.store('{"title":"Tea","content":"Boil water"}', 'application/json')
    const content = contents.byId(contentId!.value)
    journal.together(() => {
      journal.endOutputs(run, invocationId)
      // With nothing to renew a note is created even if another version was asked for.
      if (latest && !isNew) artifacts.renew(call, latest.id, content)
      else artifacts.create(call, { kind: ArtifactKind.NOTE, title: 'Tea', content })
      const value = { invocationId: { value: invocationId }, resultRef: journal.store('{}', 'application/json') }
      journal.append(run, { case: 'toolInvocationSucceeded', value })
    })
  }

  /** The call leaves a file of the conversation behind. */
  function keepFile(run: string, invocationId: string): void {
    const { journal, ownFiles } = device
    const content = journal.store(`By ${invocationId}`, 'text/markdown')
    // The outputs end first, then the file is created, and the success of the call comes last, all
    // within one together.
    journal.together(() => {
      journal.endOutputs(run, invocationId)
      ownFiles.create({ conversationId, runId: run, invocationId }, { id: randomUUID(), name: 'a.md', content })
      const value = { invocationId: { value: invocationId }, resultRef: journal.store('{}', 'application/json') }
      journal.append(run, { case: 'toolInvocationSucceeded', value })
    })
  }

  async function changeFile(fileId: string): Promise<void> {
    const edit = await editFile(device.port, conversationId, fileId)
    await edit.write(`By the user, at ${Date.now()}`)
    await edit.finish()
  }

  // The children share one objective, but each has a call of its own, which is requested and
  // started before the child is admitted with it as parent. The run starts to wait after the last
  // child is admitted, so the wait covers all of them.
  function delegate(run: string, names: string[]): void {
    const { journal } = device
    const objective = journal.store('Look around', 'text/plain')
    journal.together(() => {
      endRound(run)
      for (const name of names) {
        const invocationId = requestTool(journal, run)
        journal.append(run, { case: 'toolInvocationStarted', value: { invocationId: { value: invocationId } } })
        journal.admit({ kind: 'delegation', conversationId, objective, parent: { runId: run, invocationId, name } })
      }
      journal.waitForChildren(run)
    })
  }

  // Goes from the narrowest state to the widest. A queued or waiting run can only begin, and one
  // without an attempt can only end. A run without an open call may speak, condense, request a
  // tool, delegate, pause or end, while one with an open call deals with that call first.
  function agentActions({ journal, given }: TestDevice, run: string): Action[] {
    const letGo = (write: () => void): void => {
      // The run has to be in the list: for a missing one indexOf gives -1, and splice would take
      // out the last run instead.
      given.splice(given.indexOf(run), 1)
      rounds.delete(run)
      write()
    }
    const { status, toolCalls, attempt, kind } = journal.read(run)
    if (status === 'queued' || status === 'waiting') return [() => journal.begin(run)]
    // A run that is being cancelled ends as cancelled, any other as completed.
    const end = () => letGo(() => journal.end(run, { outcome: status === 'cancelling' ? 'cancelled' : 'completed' }))
    if (attempt === 0) return [end]
    // Calls are dealt with one at a time, in their order: the next comes up when this one is
    // neither requested nor running.
    const call = toolCalls.find((one) => one.status === 'requested' || one.status === 'running')
    if (!call) {
      // Speaking is listed twice and so comes up twice as often as each of the others. Delegating
      // is open to answers alone, with one child or with five, so children do not delegate
      // further.
      return [
        () => speak(run),
        () => speak(run),
        () => setTimeout(FRAME_MS),
        () => endRound(run),
        () => condense(run),
        () =>
          journal.together(() => {
            // What was said is committed before the tool is requested, so the message stands ahead
            // of the call.
            endRound(run)
            requestTool(journal, run)
          }),
        ...(kind === 'answer' ? [['Ada'], ['Ada', 'Ben', 'Cleo', 'Dan', 'Eve']] : []).map(
          (names) => () => letGo(() => delegate(run, names)),
        ),
        () => letGo(() => journal.retryLater(run, BUSY, new Date(0))),
        () => letGo(() => journal.waitForRecovery(run, ErrorCode.UNAUTHENTICATED)),
        () => letGo(() => journal.end(run, { outcome: 'failed', error: BUSY })),
        end,
      ]
    }
    const invocationId = { value: call.invocationId }
    if (call.status === 'running') {
      const resultRef = journal.store(`{"bytes":${messages}}`, 'application/json')
      const failure = { invocationId, error: BUSY, diagnosticResultRef: resultRef }
      const endOutputs = () => journal.endOutputs(run, call.invocationId)
      // Once a note shows for the call, it can succeed only by keeping a new note, though it may
      // still fail or the run may end.
      return [
        () => writeNote(run, call.invocationId),
        () => keepNote(run, call.invocationId, true),
        // What shows already is also kept.
        ...(notes.has(call.invocationId)
          ? []
          : [
              () => keepNote(run, call.invocationId, false),
              () => keepFile(run, call.invocationId),
              () => journal.append(run, { case: 'toolInvocationSucceeded', value: { invocationId, resultRef } }),
            ]),
        () =>
          journal.together(() => {
            endOutputs()
            journal.append(run, { case: 'toolInvocationFailed', value: failure })
          }),
        end,
      ]
    }
    // A requested call either starts at once or waits for approval. Asking lets go of the run, so
    // the agent cannot act on it until it is given again.
    const prompt = journal.store('{"title":"May I?"}', 'application/json')
    const question = { kind: InteractionKind.APPROVAL, invocationId: call.invocationId, prompt, responseSchema: 'any' }
    return [
      () => journal.append(run, { case: 'toolInvocationStarted', value: { invocationId } }),
      () => letGo(() => journal.ask(run, question)),
    ]
  }

  // Offers only what fits the projection of this moment: cancelling needs an active run, resuming
  // one that waits for recovery, and deciding an open question. Pursuits, evaluations and changes
  // of branch need a conversation at rest in which the user has said something.
  async function userActions({ port, journal }: TestDevice): Promise<Action[]> {
    const user = userOf(port, conversationId)
    // The count grows when the action is carried out and not when it is listed, so offers that are
    // not taken use up nothing.
    const actions: Action[] = messages < MAX_MESSAGES ? [() => user.say(`Message ${(messages += 1)}`)] : []
    const projection = await projectionOf(port, conversationId)
    for (const { run_id, wait_reason, attempt_number } of projection.active_runs) {
      actions.push(() => user.cancel(run_id))
      if (wait_reason === 'recovery_required') actions.push(() => user.resume(run_id, attempt_number!))
    }
    for (const { interaction_id: question } of projection.pending_interactions) {
      actions.push(
        () => user.decide(question, 'approve'),
        () => user.decide(question, 'deny'),
        () => user.dismiss(question),
      )
    }
    const [file] = (await port.listResourceChildren(conversationId)).nodes
    if (file) actions.push(() => changeFile(file.node_id))
    const said = projection.messages.filter(({ role }) => role === 'user')
    // A repeated run names the message it goes back to. Any other run is matched with the user's
    // message that has this run as its source, and the result is undefined if there is none.
    const messageOf = ({ run_id, retry_source_message_id: repeated }: (typeof projection.runs)[number]) =>
      repeated ?? said.find(({ source_run_id: run }) => run === run_id)?.message_id
    // Takes the latest such run that leads back to a message; earlier failures are not offered.
    const failed = projection.runs.findLast(
      (run) => messageOf(run) && (run.status === 'failed' || run.status === 'interrupted'),
    )
    if (failed) actions.push(() => user.retry(failed.run_id, failed.attempt_number!, messageOf(failed)!))
    if (projection.active_runs.length > 0 || said.length === 0) return actions
    for (const kind of ['pursuit', 'evaluation'] as const) {
      actions.push(() => journal.admit({ kind, conversationId, objective: journal.store('Go on', 'text/plain') }))
    }
    // Halving rounds down: one message gives index 0, four give index 2. From two messages on
    // there is at least one before the chosen one.
    const { message_id: message } = said[said.length >> 1]!
    if (left) actions.push(() => user.goTo(left!))
    // Branching stores its result in left, and only then can a later step offer to go there.
    return [...actions, () => user.takeBack(message), async () => (left = await user.branchAt(message))]
  }

  // The outputs of open rounds were opened on the killed device, so they are forgotten, and the
  // next speak opens new ones on its successor.
  function killDevice(): void {
    device = device.afterKill()
    devices.push(device)
    rounds.clear()
  }

  return {
    conversationId,
    // A function and not the device itself, since a kept device would be the old one after a kill.
    device: () => device,
    /** Does one of the things that can happen now. Numbers from 0 to 99 choose who acts, and then what. */
    async step(who: number, what: number): Promise<void> {
      // 97 to 99 kill the device, 0 to 74 let the agent act, and 75 to 96 the user. The user also
      // steps in when no run is given to the agent.
      if (who >= 97) return killDevice()
      const { given } = device
      const agent = given.length > 0 ? agentActions(device, given[who % given.length]!) : []
      const actions = who < 75 && agent.length > 0 ? agent : await userActions(device)
      // With 5 actions a roll of 17 takes index 2. For an empty list the divisor becomes 1 instead
      // of 0, so index 0 finds nothing and the step passes without effect.
      await actions[what % Math.max(actions.length, 1)]?.()
    },
    close: () => devices.forEach((one) => one.close()),
  }
}
