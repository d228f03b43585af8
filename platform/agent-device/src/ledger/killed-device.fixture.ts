/**
 * A process to be killed: a user who talks without a pause, and an agent that works without one. Everything that counts
 * as done is told on the standard output first thing.
 */
import { randomUUID } from 'node:crypto'
import { writeSync } from 'node:fs'
import { setImmediate } from 'node:timers/promises'
import { OutputChannel } from '@quillstead/agent-protocol/records'
import { StandingGoalStatus } from '@quillstead/agent-protocol/standing_goal'
import { AutomationSupervisor } from '../../../../shell/agent-runtime-device/automation-supervisor.ts'
import { automationsOf } from '../automations/automations.fixture.ts'
import { editFile } from '../commands/file-edits.fixture.ts'
import { openTestDevice, requestTool, userOf } from '../conversations.fixture.ts'
import { decide, goalsOf } from '../goals/goals.fixture.ts'

/**
 * One JSON object per line, told apart by its key. `takingBack` is told before the act and
 * `takenBack` after it, so a kill in between leaves only the first, and the reader accepts either
 * result. The others are told once their act has returned.
 */
export type Done =
  | { message: string; run: string }
  | { ran: string }
  | { made: string }
  | { saved: string; artifact: string }
  | { takingBack: string }
  | { takenBack: string }

const [folder = '', conversationId = ''] = process.argv.slice(2)

function tell(done: Done): void {
  // The synchronous write hands the line to the output before the next statement runs, so a kill
  // after this can't swallow the report of something that was done.
  writeSync(1, `${JSON.stringify(done)}\n`)
}

// Runs that wait already are handed out before the device is open.
const worker = { work: (runId: string) => queueMicrotask(() => void work(runId)), cancel() {} }
const device = openTestDevice({ folder, worker })
/**
 * The microtasks queued while the device opens run only when this module first awaits, further
 * down. By then these names are set, which `work` relies on.
 */
const { journal, port, contents, ownFiles } = device

/** Each answer begins with the work of two others. */
function delegate(runId: string): void {
  const objective = journal.store('Help', 'text/plain')
  // The calls, the children and the waiting go into one unit, so that a kill doesn't leave a
  // parent waiting with only one of its two children.
  journal.together(() => {
    for (const name of ['Ada', 'Ben']) {
      const invocationId = requestTool(journal, runId)
      journal.append(runId, { case: 'toolInvocationStarted', value: { invocationId: { value: invocationId } } })
      journal.admit({ kind: 'delegation', conversationId, objective, parent: { runId, invocationId, name } })
    }
    journal.waitForChildren(runId)
  })
}

async function work(runId: string): Promise<void> {
  journal.begin(runId)
  const { kind, toolCalls, isUnattended } = journal.read(runId)
  if (isUnattended) return journal.end(runId, { outcome: 'completed' })
  if (kind === 'evaluation') return decide(journal, runId, 'continue')
  // An answer without calls hands out work and returns without ending. Worked on again, it has its
  // two calls and goes on to the rounds below.
  if (kind === 'answer' && toolCalls.length === 0) return delegate(runId)
  for (let round = 1; round <= 3; round++) {
    const messageId = randomUUID()
    const outputId = randomUUID()
    const output = journal.openOutput(runId, { channel: OutputChannel.ASSISTANT_TEXT, messageId, outputId })
    for (let word = 1; word <= 5; word++) {
      output.write(`${word} `)
      // Giving way after each word lets the user and other runs in between, and gives the kill
      // more places to strike.
      await setImmediate()
    }
    output.end()
    journal.commitMessage(runId, messageId)
    const invocationId = { value: requestTool(journal, runId) }
    await setImmediate()
    journal.append(runId, { case: 'toolInvocationStarted', value: { invocationId } })
    // Told after the start is recorded, so each call reported as run can be looked for in the
    // timeline.
    tell({ ran: invocationId.value })
    await setImmediate()
    // Each call leaves a file behind.
    journal.together(() => {
      // Content, file and success belong to one unit: a kill between them would otherwise leave a
      // file whose call never succeeded, or the reverse. `made` is told only after it.
      const content = contents.store(`Round ${round}`, 'text/markdown')
      ownFiles.create(
        { conversationId, runId, invocationId: invocationId.value },
        { id: randomUUID(), name: 'a.md', content },
      )
      journal.append(runId, { case: 'toolInvocationSucceeded', value: { invocationId } })
    })
    tell({ made: invocationId.value })
  }
  journal.end(runId, { outcome: 'completed' })
}

/** The user changes the oldest file, which no message takes along any more. */
async function saveFile(): Promise<void> {
  const oldest = (await port.listResourceChildren(conversationId)).nodes.at(-1)
  if (!oldest) return
  const edit = await editFile(port, conversationId, oldest.node_id)
  // One id serves the writing, the finishing and the report. The test looks for exactly one
  // version that bears it.
  const saved = randomUUID()
  await edit.write(saved)
  await edit.finish(saved)
  tell({ saved, artifact: oldest.file_artifact_id! })
}

const user = userOf(port, conversationId)
const goals = goalsOf(device, conversationId)
const { client } = automationsOf(device)
const supervisor = new AutomationSupervisor({ runtimeClient: client, productPort: port })
supervisor.start()
const { goalId } = (await client.automationList({})).goals[0]!
// A turn gives four reports by the user, or five when there is a file to save: two messages,
// perhaps the save, then the taking back before and after. The first message is kept and branched
// at, the second is taken back.
for (;;) {
  // Refused while the last one works.
  await client.automationEnqueueNow({ goalId }).catch(() => {})
  supervisor.wake()
  const [kept, message] = [randomUUID(), randomUUID()]
  const keptRun = await user.say('Go on', kept)
  tell({ message: kept, run: keptRun })
  tell({ message, run: await user.say('Go on', message) })
  const { active_run_ids: runs } = await port.getConversation(conversationId)
  // The status is read anew for each run, because one may complete while the cancelling of another
  // is awaited.
  for (const run of runs) if (journal.read(run).status !== 'completed') await user.cancel(run)
  await saveFile()
  tell({ takingBack: message })
  await user.takeBack(message)
  tell({ takenBack: message })
  await user.branchAt(kept)
  // It rests since its step was called off.
  const goal = await goals.current()
  // A process started after a kill may find the goal of an earlier one, and sets it active instead
  // of starting another.
  if (goal) await goals.change(StandingGoalStatus.ACTIVE)
  else await goals.start(keptRun)
}
