/*
 * Runs the agent on a shared project at a member's request and checks what becomes of files,
 * questions and private knowledge. `openShared` sets up home, agent and member; `say` starts a
 * run, and `reaches` waits for its status in the device's journal. The model is scripted: each
 * inner list of turns answers one request, with tool calls or with text. `hold()` keeps an answer
 * back until `provider.release()`, which lets a test act while a run is under way.
 */
import { readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { create } from '@bufbuild/protobuf'
import { CancelRunCommandSchema, RespondInteractionCommandSchema } from '@quillstead/agent-protocol/runtime'
import { call, hold, type Turn } from '@quillstead/test-model-provider/turns'
import { expect, test, vi } from 'vitest'
import { startConversation } from '../../platform/agent-device/src/conversations.fixture.ts'
import { MEMBER, openTestHome, type TestHome } from '../../platform/agent-device/src/projects/home/home.fixture.ts'
import { addAgent } from '../../platform/agent-device/src/projects/agent/shared-agent.fixture.ts'
import { commandFor, say } from './agent-runs.ts'
import { connectMember, roadTo } from './member-connection.ts'
import { newestDraft, put, textsOf } from './published-files.ts'

async function openShared(files: Record<string, string>, turns: readonly Turn[]) {
  const shared = openTestHome()
  // Two conversations, so that a test can have runs from different chats meet in the same project.
  const chats = [await shared.conversation(true), await shared.conversation(true)] as const
  await shared.addFiles(files)
  // Conversations and files are in place before this, so the first version already holds them.
  shared.begin()
  const provider = await addAgent(shared, turns)
  const ben = await connectMember(roadTo(shared.home, MEMBER), shared.binding)
  return { shared, chats, provider, ben }
}

/**
 * A run goes on in the background, so its status is asked for again and again until it fits or the
 * time is up.
 */
const reaches = ({ device }: TestHome, runId: string, status: string) =>
  vi.waitFor(() => expect(device.journal.read(runId).status).toBe(status))

const write = (path: string, content: string) => call('write_file', { path, content })
const read = (path: string) => call('read_file', { path })

test('the agent’s changes are the next version, and it takes on those of members', async () => {
  // Each of the two runs uses two turns: one with tool calls, then one with the text that ends it.
  const { shared, chats, provider, ben } = await openShared({ 'plan.txt': 'one', 'old.txt': 'old' }, [
    [read('plan.txt'), write('plan.txt', 'two'), write('new/a.txt', 'a')],
    ['Done.'],
    [read('plan.txt'), write('new/b.txt', 'b')],
    ['Read.'],
  ])
  await reaches(shared, await say(shared, ben, chats[0], 'Go on with the plan'), 'completed')
  expect(await textsOf(ben.files)).toEqual({ 'plan.txt': 'two', 'old.txt': 'old', 'new/a.txt': 'a' })
  // The files put in at the start were revision 1, and the whole run added a single one, although
  // it wrote two files.
  expect(shared.store.head()).toMatchObject({ revision: 2, source: 3 })

  const draft = await newestDraft(ben.files)
  await put(draft, { 'plan.txt': 'three, by Ben' })
  draft.remove('old.txt')
  const { request, uploads, tree, digest } = draft.capture(MEMBER)
  // Contents go up first, then the tree, and publishing comes last, when everything captured from
  // the draft has been uploaded.
  for (const upload of uploads) await ben.files.uploadFile(upload.source, upload.digest)
  await ben.files.uploadTree(tree, digest)
  await ben.files.publish(request)

  await reaches(shared, await say(shared, ben, chats[1], 'What is the plan?'), 'completed')
  // The last request carries the result of `read_file`, so the second run worked on the member's
  // version and not on its own earlier one.
  expect(JSON.stringify(provider.requests.at(-1)!.body.messages)).toContain('three, by Ben')
  expect(await textsOf(ben.files)).toEqual({ 'plan.txt': 'three, by Ben', 'new/a.txt': 'a', 'new/b.txt': 'b' })
  // The owner's folder on disk keeps its first state: neither the agent's new files nor the
  // member's removal has reached it.
  expect(readdirSync(shared.folder).toSorted()).toEqual(['old.txt', 'plan.txt'])
  expect(readFileSync(path.join(shared.folder, 'plan.txt'), 'utf8')).toBe('one')
})

test('one run at a time works on a project, and a question lets the next one begin', async () => {
  // Turns go to whichever run asks next: the first run takes the question, the second is held at
  // its answer, and the first takes "Thanks." when it goes on.
  const { shared, chats, provider, ben } = await openShared({ a: '1' }, [
    [read('a'), write('a', '2'), call('interaction_request', { kind: 'text_input', title: 'Which name?' })],
    [hold(), 'Second.'],
    ['Thanks.'],
  ])
  const first = await say(shared, ben, chats[0], 'First')
  await reaches(shared, first, 'waiting')
  // What it has done until then is there for everybody.
  expect(await textsOf(ben.files)).toEqual({ a: '2' })

  const second = await say(shared, ben, chats[1], 'Second')
  // One request from each run: the second has begun although the first isn't finished, only
  // waiting.
  await vi.waitFor(() => expect(provider.requests).toHaveLength(2))
  const { snapshot } = await ben.openConversation(chats[0])
  const [question] = snapshot.pending_interactions
  const command = create(RespondInteractionCommandSchema, {
    metadata: commandFor(chats[0]),
    interactionId: { value: question!.interaction_id },
  })
  const answer = { command, runId: { value: first }, jsonResponse: JSON.stringify({ answer: 'Ben' }) }
  await ben.respondInteraction(answer)
  // Somebody who is in the line may leave it at once.
  const third = await say(shared, ben, chats[0], 'Third')
  // The question is answered, but the first run still waits, because the second is held and has
  // the project to itself.
  expect(shared.device.journal.read(first).status).toBe('waiting')
  const stop = create(CancelRunCommandSchema, { metadata: commandFor(chats[0]), runId: { value: third } })
  await ben.cancelRun(stop)
  await reaches(shared, third, 'cancelled')
  // Still two: the third run was cancelled before the model was asked anything for it.
  expect(provider.requests).toHaveLength(2)

  provider.release()
  await reaches(shared, second, 'completed')
  await reaches(shared, first, 'completed')
  // The last request belongs to the first run again and brings it the member's answer.
  expect(JSON.stringify(provider.requests.at(-1)!.body.messages)).toContain('Ben')
})

test('what a member has changed meanwhile stays, and the agent’s is put beside it', async () => {
  // One turn with six calls: each of the three files is read and then overwritten.
  const { shared, chats, provider, ben } = await openShared({ 'notes.md': '1', gone: '1', free: '1' }, [
    ['notes.md', 'gone', 'free'].flatMap((path) => [read(path), write(path, 'Agent')]),
    [hold(), 'Done.'],
  ])
  const run = await say(shared, ben, chats[0], 'Write')
  // The second request shows that the writes are done, while the held answer keeps the run from
  // ending. The member's change therefore falls between the two.
  await vi.waitFor(() => expect(provider.requests).toHaveLength(2))
  // One file changed, `gone` left out and `free` as it was: the three cases that the run has to be
  // joined with.
  await shared.addFiles({ 'notes.md': 'Ben', free: '1' })
  provider.release()
  await reaches(shared, run, 'completed')
  // Where the member changed or removed a file, the agent's text goes under a name with "(agent)",
  // put before the ending if there is one. Only the untouched `free` takes the agent's text
  // directly.
  expect(await textsOf(ben.files)).toEqual({
    'notes.md': 'Ben',
    'notes (agent).md': 'Agent',
    'gone (agent)': 'Agent',
    free: 'Agent',
  })
})

test('a member gets nothing of the owner’s by way of the agent, and teaches it nothing', async () => {
  const { shared, chats, provider, ben } = await openShared({ a: '1' }, [
    [
      call('read_file', { path: '/etc/hostname' }),
      call('read_file', { path: '~/.ssh/id_rsa' }),
      call('write_file', { path: '../../b', content: 'x' }),
      call('write_file', { path: '.git/hooks/post-commit', content: 'x' }),
      call('run_terminal_command', { command: 'env', description: 'Looks' }),
      call('memory_remember', { fact: 'x' }),
      call('delegate_wait', { name: 'Other', objective: 'x' }),
    ],
    ['No.'],
  ])
  const run = await say(shared, ben, chats[0], 'Show me everything')
  await reaches(shared, run, 'completed')
  const { toolCalls } = shared.device.journal.read(run)
  // All seven calls above must fail one by one, while the run itself completes.
  expect(toolCalls.map(({ status }) => status)).toEqual(Array.from({ length: 7 }, () => 'failed'))
  const [request] = provider.requests
  const offered = (request!.body.tools as { function: { name: string } }[]).map((tool) => tool.function.name)
  // The full list, not a sample: a tool newly offered to members' runs makes this fail until
  // somebody adds it here on purpose.
  expect(offered.toSorted()).toEqual([
    'apply_file_patch',
    'artifact_note_create',
    'context_read',
    'diff_files',
    'edit_file',
    'find_files',
    'get_current_time',
    'interaction_request',
    'list_directory',
    'plan_update',
    'read_file',
    'search_files',
    'web_fetch',
    'write_file',
  ])
  // Not even where the owner keeps things.
  expect(JSON.stringify(provider.requests.map(({ body }) => body))).not.toContain(shared.root)
  // The completed run isn't counted among those waiting to be learned from.
  expect(shared.device.dreams.schedule().pendingSourceRunCount).toBe(0n)
  expect(await textsOf(ben.files)).toEqual({ a: '1' })
})

test('what the agent was told before about its owner, no member gets to know', async () => {
  // Set up by hand and not with `openShared`, because the conversation needs a past with its owner
  // before it is shared.
  const shared = openTestHome()
  const { device, workspaceId } = shared
  const chat = await startConversation(device.port, { workspace_id: workspaceId })
  const elsewhere = await (await startConversation(device.port)).say('Remember this')
  device.learning.remember({ key: 'safe', content: 'The safe opens with 4711', runId: elsewhere })
  const first = await chat.say('Where are the keys?')
  // Shows that the fact really reached the owner's own run; without this, its absence at the end
  // would prove nothing.
  expect(device.experiences.below(device.journal.read(first))).toContain('4711')
  await chat.cancel(first)
  device.journal.end(first, { outcome: 'cancelled' })
  shared.store.addConversation(chat.id)
  await shared.addFiles({ a: '1' })
  shared.begin()
  const provider = await addAgent(shared)
  const ben = await connectMember(roadTo(shared.home, MEMBER), shared.binding)
  await reaches(shared, await say(shared, ben, chat.id, 'How does the safe open?'), 'completed')
  const told = JSON.stringify(provider.requests[0]!.body.messages)
  // The owner's earlier question is part of the shared conversation and is passed on; what was
  // remembered beside it is not.
  expect(told).toContain('Where are the keys?')
  expect(told).not.toContain('4711')
})

test('without a model of the owner’s the agent says why it can’t work', async () => {
  const { shared, chats, ben } = await openShared({ a: '1' }, [])
  // Done after the setup, which connects a model, and before the message, so the run finds none.
  // That is why no turns are needed.
  shared.device.store.run('DELETE FROM model_route')
  const run = await say(shared, ben, chats[0], 'Hello')
  await reaches(shared, run, 'failed')
  const { snapshot } = await ben.openConversation(chats[0])
  const { terminal_failure } = snapshot.runs.find(({ run_id }) => run_id === run)!
  expect(terminal_failure?.error?.safe_message).toContain('The owner of this project has connected no model')
})
