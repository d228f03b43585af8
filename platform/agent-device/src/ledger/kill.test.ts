/*
 * Kills a busy device process several times over one folder, then opens that folder again and
 * compares what the process had reported with what storage holds. `live` runs one such process and
 * returns its reports, and the test gathers them over all kills because the checks need the whole
 * history. The device that sets up the conversation and its automation leaves before the first
 * process opens the same folder. Checks that loop over a list come with a check that it isn't
 * empty, where an empty one would prove nothing.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout } from 'node:timers/promises'
import { ConversationKind } from '@quillstead/agent-protocol/conversation_records'
import { StandingGoalPursuitStatus } from '@quillstead/agent-protocol/standing_goal'
import { programOf } from '@quillstead/desktop-host-storage/killed-process.fixture'
import { expect, test } from 'vitest'
import { AutomationSupervisor } from '../../../../shell/agent-runtime-device/automation-supervisor.ts'
import { automationsOf } from '../automations/automations.fixture.ts'
import { allRecords, openTestDevice, projectionOf, startConversation, userOf } from '../conversations.fixture.ts'
import { goalsOf } from '../goals/goals.fixture.ts'
import type { Done } from './killed-device.fixture.ts'

const KILLS = 5
/**
 * Upper bound of a random wait before the kill, so that it strikes at a different point of the
 * work each time.
 */
const MAX_DELAY_MS = 60
const DEVICE = new URL('killed-device.fixture.ts', import.meta.url)

/** Until the user has done so many things, and a little longer. */
async function live(folder: string, conversationId: string, things: number): Promise<Done[]> {
  // The error output passes through, so a crash in the child shows up with the test's own output.
  // A child that hangs is ended by the timeout with SIGTERM, which then fails the check for
  // SIGKILL below.
  const device = spawn(process.execPath, [await programOf(DEVICE), folder, conversationId], {
    stdio: ['ignore', 'pipe', 'inherit'],
    timeout: 120_000,
  })
  const ended = once(device, 'exit')
  const done: Done[] = []
  const lines = createInterface(device.stdout)
  lines.on('line', (line) => done.push(JSON.parse(line) as Done))
  // The agent works by itself, so its reports don't count: otherwise it could use up `things`
  // before the user had done much.
  const isByAgent = (one: Done): boolean => 'ran' in one || 'made' in one
  while (done.filter((one) => !isByAgent(one)).length < things && device.exitCode === null) {
    await Promise.race([once(lines, 'line'), ended])
  }
  await setTimeout(Math.random() * MAX_DELAY_MS)
  device.kill('SIGKILL')
  // A process ended by a signal has no exit code. One that had quit by itself before the kill
  // would give a number here and fail.
  expect(await ended).toEqual([null, 'SIGKILL'])
  return done
}

test('killed at any moment, a device loses nothing that it has acknowledged, and does nothing twice', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'ledger-'))
  const first = openTestDevice({ folder })
  const { id } = await startConversation(first.port)
  await automationsOf(first).add()
  first.leave()

  const done: Done[] = []
  // The children wait for 1, 3, 5, 7 and 9 reports by the user, so the first dies soon after its
  // first message and later ones get further. Each goes on with what the one before it left in the
  // folder.
  for (let kill = 0; kill < KILLS; kill++) done.push(...(await live(folder, id, 1 + 2 * kill)))

  const device = openTestDevice({ folder })
  const found = (await allRecords(device.port, id)).map(({ conversation_seq }) => Number(conversation_seq))
  // Sequences must run from 1 without a gap or a repeat: 1, 2, 4 would be held against 1, 2, 3 and
  // fail.
  expect(found).toEqual(found.map((_, index) => index + 1))

  const projection = await projectionOf(device.port, id)
  const messages = new Map(projection.messages.map(({ message_id, source_run_id }) => [message_id, source_run_id]))
  const sent = done.flatMap((one) => ('message' in one ? [one] : []))
  expect(sent.length).toBeGreaterThan(KILLS)
  const takenBack = done.flatMap((one) => ('takenBack' in one ? [one.takenBack] : []))
  expect(takenBack.length).toBeGreaterThan(0)
  for (const message of takenBack) expect(messages.has(message)).toBe(false)
  // Nobody knows whether one that was to go when the device was killed has gone.
  const mayBeGone = new Set(done.flatMap((one) => ('takingBack' in one ? [one.takingBack] : [])))
  for (const { message, run } of sent) if (!mayBeGone.has(message)) expect(messages.get(message)).toBe(run)
  // Sent again, each is the command that it was.
  const { message, run } = sent.at(-1)!
  expect(await userOf(device.port, id).say('Go on', message)).toBe(run)

  const ran = done.flatMap((one) => ('ran' in one ? [one.ran] : []))
  // An invocation that ran again after a restart would be told twice and make the set smaller than
  // the list.
  expect(new Set(ran).size).toBe(ran.length)
  const calls = new Map(projection.tool_timeline.map(({ invocation_id, status }) => [invocation_id, status]))
  // The kill may have come between the start of a call and its result, so an unknown result is
  // accepted. A call left open is not.
  for (const invocation of ran) expect(['completed', 'result_unknown']).toContain(calls.get(invocation))

  // A call and what it leaves behind are there together, or neither of them.
  const files = new Map(device.artifacts.ofConversation(id).map((file) => [file.id, file.versions]))
  const completed = projection.tool_timeline.filter(({ status }) => status === 'completed')
  // Comparing sets works both ways: a completed call without its file fails, and so does a file
  // without a completed call.
  expect(new Set(files.keys())).toEqual(new Set(completed.flatMap((call) => call.output_artifact_ids)))
  for (const one of done) if ('made' in one && calls.has(one.made)) expect(files.has(one.made)).toBe(true)
  // So is what the user has written.
  const saved = done.flatMap((one) => ('saved' in one && files.has(one.artifact) ? [one] : []))
  expect(saved.length).toBeGreaterThan(0)
  for (const { saved: version, artifact } of saved) {
    // A lost save would give 0 versions with this id, and one applied twice would give 2.
    expect(files.get(artifact)!.filter((one) => one.id === version)).toHaveLength(1)
  }

  expect(projection.runs.some(({ parent_run_id }) => parent_run_id)).toBe(true)
  // Nobody waits for a sub-agent that is gone.
  const helped = new Set([...projection.active_runs.map(({ parent_run_id }) => parent_run_id), ...device.given])
  // A waiting run passes if an active run names it as parent, or if it is in `device.given`.
  const waiting = projection.active_runs.filter(({ status }) => status === 'waiting')
  for (const { run_id } of waiting) expect(helped).toContain(run_id)

  // One step at a time, and never none while the agent works towards the goal.
  const { pursuit } = await goalsOf(device, id).current()
  const steps = projection.active_runs.filter(({ run_id }) => device.journal.read(run_id).kind !== 'delegation')
  if (pursuit!.status === StandingGoalPursuitStatus.RUNNING) expect(steps.length).toBeGreaterThan(0)
  expect(steps.filter(({ run_id }) => device.journal.read(run_id).kind !== 'answer').length).toBeLessThan(2)

  // Each time that the automation was to run, it has done so once, in a conversation of its own.
  const supervisor = new AutomationSupervisor({
    runtimeClient: automationsOf(device).client,
    productPort: device.port,
  })
  supervisor.start()
  await supervisor.stopAndDrain()
  const due = device.store.all<{ run: string | null }>('SELECT run FROM occurrence')
  // The left join keeps a conversation that has no run, with null in its place. It is matched
  // below with an occurrence whose run is 'none'.
  const begun = device.store.all<{ run: string | null }>(
    'SELECT run.id AS run FROM conversation LEFT JOIN run ON run.conversation = conversation.id WHERE conversation.kind = ?',
    ConversationKind.AUTOMATION,
  )
  expect(due.length).toBeGreaterThan(KILLS)
  expect(begun).toHaveLength(due.length)
  // Nulls fall together in the set, so at most one conversation may be without a run.
  expect(new Set(begun.map(({ run }) => run)).size).toBe(due.length)
  for (const { run } of begun) expect(due).toContainEqual({ run: run ?? 'none' })
  device.close()
})
