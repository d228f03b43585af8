/*
 * Runs the file-edit commands through the port of a test device, with the clock held in a variable
 * so that a test can move time on by itself. Before each test a fresh device gets a conversation,
 * one begun run and a letter created by a tool call of that run, since a file needs a conversation
 * that owns it. The tests then begin edits, write, finish or abort them, and read the letter back
 * through the artifact list to see which text has won.
 */
import { randomUUID } from 'node:crypto'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openTestDevice, requestTool, startConversation, type TestDevice } from '../conversations.fixture.ts'
import { editFile } from './file-edits.fixture.ts'

let device: TestDevice
let chat: Awaited<ReturnType<typeof startConversation>>
let clock: number
let fileId: string

beforeEach(async () => {
  clock = Date.parse('2026-01-01')
  // The device reads the variable at every call, so a later assignment to clock moves its time at
  // once.
  device = openTestDevice({ now: () => clock })
  chat = await startConversation(device.port)
  fileId = randomUUID()
  const runId = await chat.say('Write a letter')
  device.journal.begin(runId)
  const call = { conversationId: chat.id, runId, invocationId: requestTool(device.journal, runId) }
  device.ownFiles.create(call, {
    id: fileId,
    name: 'letter.md',
    content: device.contents.store('Grüße', 'text/markdown'),
  })
})
afterEach(() => device.close())

async function text(): Promise<string> {
  const { content_ref } = (await device.port.listArtifacts(chat.id)).artifacts[0]!.current_version_view
  return Buffer.from(await device.port.readContent(content_ref)).toString()
}

test('the user’s text becomes the next version, and a step that is sent again is done once', async () => {
  const edit = await editFile(device.port, chat.id, fileId, clock)
  expect(edit.begun).toMatchObject({ state: 'open', base_version: '1', conversation_scope_id: chat.id })
  const key = randomUUID()
  const receipt = await edit.write('Dear Ada', key)
  expect(await edit.write('Dear Ada', key)).toEqual({ ...receipt, duplicate: true })
  const version = randomUUID()
  const done = await edit.finish(version)
  expect(done).toMatchObject({ state: 'committed', file_version: '2', artifact_version_id: version, duplicate: false })
  expect(await edit.finish(version)).toEqual({ ...done, duplicate: true })
  expect(await text()).toBe('Dear Ada')
  expect(await edit.resume()).toMatchObject({ state: 'committed' })

  // The second edit begins at version 2, which the first one has left, so its commit gives 3.
  // Empty text is a valid new version.
  const cleared = await editFile(device.port, chat.id, fileId, clock)
  await cleared.write('')
  expect(await cleared.finish()).toMatchObject({ state: 'committed', file_version: '3' })
  expect(await text()).toBe('')
})

test('nobody’s version is written over', async () => {
  const [one, other] = [
    await editFile(device.port, chat.id, fileId, clock),
    await editFile(device.port, chat.id, fileId, clock),
  ]
  await one.write('One')
  await other.write('Other')
  await one.finish()
  expect(await other.finish()).toMatchObject({ state: 'conflicted' })
  expect(await text()).toBe('One')
  // The failed finish has already ended this edit as conflicted, and only an open edit can be
  // aborted.
  await expect(other.abort()).rejects.toMatchObject({ code: 'RESOURCE_REVISION_CONFLICT' })
})

test('an edit that nobody finishes expires', async () => {
  const edit = await editFile(device.port, chat.id, fileId, clock)
  await edit.write('Late')
  clock += 31 * 60 * 1000
  expect(await edit.resume()).toMatchObject({ state: 'expired' })
  // Finishing too late is answered with a state and doesn't throw, while the letter keeps its old
  // text.
  expect(await edit.finish()).toMatchObject({ state: 'expired' })
  expect(await text()).toBe('Grüße')
})

test('a change must find what it expects, and leave a text', async () => {
  const { begun } = await editFile(device.port, chat.id, fileId, clock)
  const apply = (operation: object) =>
    device.port.applyFileEdits(
      chat.id,
      begun.session_id,
      {
        schema_version: 'quillstead.product.agent.v1',
        operation_id: randomUUID(),
        expected_session_revision: begun.session_revision,
        expected_sequence: begun.next_sequence,
        operations: [operation],
      },
      randomUUID(),
    )
  // The two bytes from 0 to 2 exist, so it is the hash that doesn't match.
  const conflict = { operation: 'replace', start_byte: '0', end_byte: '2', expected_sha256: 'ab'.repeat(32), text: 'a' }
  await expect(apply(conflict)).rejects.toMatchObject({ code: 'RESOURCE_REVISION_CONFLICT' })
  const invalid = { code: 'INVALID_COMMAND' }
  // In UTF-8 the ü takes bytes 2 and 3, so a cut from 3 to 4 would leave half a letter.
  await expect(apply({ operation: 'delete', start_byte: '3', end_byte: '4' })).rejects.toMatchObject(invalid)
  await expect(apply({ operation: 'insert', byte_offset: '99', text: 'a' })).rejects.toMatchObject(invalid)
  // Offset 2 lies between r and ü. The revision and sequence from the beginning still hold here,
  // because the refused changes haven't moved them.
  await apply({ operation: 'insert', byte_offset: '2', text: 'oo' })
})

test('an edit belongs to its conversation, and ends with what it is about', async () => {
  const other = await startConversation(device.port)
  const edit = await editFile(device.port, chat.id, fileId, clock)
  const missing = { code: 'RESOURCE_NODE_NOT_FOUND' }
  await expect(device.port.resumeFileEdit(other.id, edit.begun.session_id)).rejects.toMatchObject(missing)
  const [runId] = device.given
  // A message can't be taken back while a run on it has no end.
  device.journal.end(runId!, { outcome: 'completed' })
  const { messages } = await device.port.getConversationProjection(chat.id)
  await chat.takeBack(messages[0]!.message_id)
  await expect(edit.write('Gone')).rejects.toMatchObject(missing)
  expect((await device.port.listResourceChildren(chat.id)).nodes).toEqual([])
})
