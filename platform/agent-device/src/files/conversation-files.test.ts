/*
 * Tests which files a conversation lists and opens, through the port that pages use, while a
 * journal, an artifact store and a real folder are filled by hand. A tool's write has two halves
 * here: `files.write` puts the bytes on the disk, and `writeByTool` records only what the tool has
 * told of it. Tests leave out one half, or delete the file afterwards, to see which of the two the
 * list follows. Each test opens its own fixture into `files`, and the hook after it closes that
 * one.
 */
import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import path from 'node:path'
import { ArtifactKind } from '@quillstead/agent-protocol/resource_records'
import { afterEach, expect, test } from 'vitest'
import { buildAttachmentFileReference } from '../../../../renderer/shell/bridge/file-reference.ts'
import { projectionOf, requestTool } from '../conversations.fixture.ts'
import { openTestFiles, type TestFiles } from './files.fixture.ts'

let files: TestFiles
afterEach(() => files.close())

const OUTPUTS = { scope: 'conversation' } as const

/** Has a tool write a file, as its result tells it. */
function writeByTool(runId: string, key: string, result: object): void {
  // Records a request and its success, since only completed calls bring files. The key has to name
  // one of the writing tools up to the @, and the result must hold either `path` or `files`, or
  // nothing will be listed. The disk isn't touched.
  const { journal } = files.device
  const invocationId = { value: randomUUID() }
  const requestRef = journal.store('{}', 'application/json')
  const resultRef = journal.store(JSON.stringify(result), 'application/json')
  const request = { invocationId, toolRef: { key }, toolCallId: invocationId.value, requestRef }
  journal.append(runId, { case: 'toolInvocationRequested', value: request })
  journal.append(runId, { case: 'toolInvocationSucceeded', value: { invocationId, resultRef } })
}

/**
 * The id of the call that makes the note is also the id of the artifact, so callers use what this
 * returns to renew the note or to ask for it.
 */
function makeNote(runId: string, title: string): string {
  const { journal, artifacts } = files.device
  const invocationId = requestTool(journal, runId)
  const content = journal.store(JSON.stringify({ title, content: 'Tea' }), 'application/json')
  artifacts.create({ conversationId: files.chat.id, runId, invocationId }, { kind: ArtifactKind.NOTE, title, content })
  return invocationId
}

async function attach(name: string, text: string) {
  // The charset is there on purpose: the first test expects the opened file to have the bare type
  // text/plain.
  const request = { schema_version: 'quillstead.product.agent.v1', media_type: 'text/plain;charset=utf-8', utf8: text }
  const { content_ref } = await files.port.putContent(request, randomUUID())
  return { attachment_refs: [{ content_ref, display_name: name }] }
}

test('a conversation shows what was attached, made and written, until the message is taken back', async () => {
  files = await openTestFiles()
  const { chat, port, device } = files
  const target = { conversation_id: chat.id }
  const first = await chat.say('Read this', randomUUID(), await attach('list.txt', 'Milk'))
  device.journal.begin(first)
  makeNote(first, 'Shopping')
  device.journal.end(first, { outcome: 'completed' })

  const message = randomUUID()
  const second = await chat.say('Write', message, await attach('', 'Eggs'))
  device.journal.begin(second)
  // Only these three are on the disk. The calls below also tell of /etc/hosts, which is absolute
  // and thus never listed, and of old.md, for which its new path sub/b.md counts.
  await files.write({ 'a.md': 'A', 'sub/b.md': 'B', 'c.md': 'C' })
  writeByTool(second, 'device.workspace.file.write@2', { path: 'a.md' })
  writeByTool(second, 'device.workspace.file.write@2', { path: '/etc/hosts' })
  writeByTool(second, 'device.workspace.file.patch@2', {
    files: [
      { operation: 'rename', path: 'old.md', to_path: 'sub/b.md' },
      { operation: 'update', path: 'c.md' },
    ],
  })
  // A second call for a.md, which must not list the file twice.
  writeByTool(second, 'device.workspace.file.edit@3', { path: 'a.md' })
  device.journal.end(second, { outcome: 'completed' })
  // The run has told of c.md, but without the file it drops out of the list.
  await rm(path.join(files.folder, 'c.md'))

  // Two attachments, the note, a.md and sub/b.md, the last under its bare name.
  expect((await files.names(target, OUTPUTS)).sort()).toEqual(['Shopping', 'a.md', 'attachment', 'b.md', 'list.txt'])
  expect(await files.names(target, { ...OUTPUTS, name_query: 'SHOP' })).toEqual(['Shopping'])
  const written = await files.entry(target, OUTPUTS, 'a.md')
  // By this the page finds it on the disk, and may change it.
  expect(written.native_workspace_id).toBe(files.workspace.workspace_id)
  const attached = await files.entry(target, OUTPUTS, 'list.txt')
  const { primary } = await port.openFile(target, attached.file_ref)
  const { message_id: messageId } = (await projectionOf(port, chat.id)).messages[0]!
  // A page builds this reference from the message alone. It matches only as long as the revision
  // of an attachment is the hash of its content.
  expect(buildAttachmentFileReference(chat.id, { messageId, contentRef: primary })).toEqual(attached.file_ref)
  expect(primary.media_type).toBe('text/plain')
  expect(Buffer.from(await port.readFileContent(target, attached.file_ref, primary)).toString()).toBe('Milk')

  await chat.takeBack(message)
  expect((await files.names(target, OUTPUTS)).sort()).toEqual(['Shopping', 'list.txt'])
  const { retraction_status } = await port.listFiles(target, OUTPUTS)
  // Applied is the one attachment of the second message, whose run has made no artifact. Retained
  // counts the different paths told, whether or not they are on the disk: a.md, /etc/hosts,
  // sub/b.md and c.md make 4.
  expect(retraction_status).toEqual({ pending: 0, applied: 1, retained: 4, conflict: 0, indeterminate: 0 })
  // The file a.md still lies in the folder, but the run that brought it no longer counts, so the
  // old reference leads nowhere.
  const gone = port.inspectFile(target, written.file_ref)
  await expect(gone).rejects.toMatchObject({ code: 'file_query_not_found' })
})

test('a published file is listed once: the file itself, and once that is gone the copy of it', async () => {
  files = await openTestFiles()
  const { chat, device, port } = files
  const { journal, artifacts } = device
  const target = { conversation_id: chat.id }
  const run = await chat.say('Sum up')
  journal.begin(run)
  await files.write({ 'sum.csv': 'a,1' })
  writeByTool(run, 'device.workspace.file.write@2', { path: 'sum.csv' })
  const call = { conversationId: chat.id, runId: run, invocationId: requestTool(journal, run) }
  const content = journal.store('a,1', 'text/csv')
  artifacts.create(call, { kind: ArtifactKind.FILE, title: 'Sums', path: 'sum.csv', content })
  // Now the write, the publishing and the artifact all name sum.csv. The list must show one entry,
  // and the file goes before the artifact.
  writeByTool(run, 'device.workspace.file.publish@1', { path: 'sum.csv' })
  journal.end(run, { outcome: 'completed' })

  expect(await files.names(target, OUTPUTS)).toEqual(['sum.csv'])
  const listed = await files.entry(target, OUTPUTS, 'sum.csv')
  expect(await port.inspectFile(target, listed.file_ref)).toMatchObject({ name: 'sum.csv' })
  await rm(path.join(files.folder, 'sum.csv'))
  // With the file gone no write is left to hide the artifact, which appears under its own title.
  expect(await files.names(target, OUTPUTS)).toEqual(['Sums'])
})

test('a renamed file is listed once, under the name that it has now, and opens there', async () => {
  files = await openTestFiles()
  const { chat, device, port, renamed } = files
  const target = { conversation_id: chat.id }
  const run = await chat.say('Write')
  device.journal.begin(run)
  await files.write({ 'new.md': 'Slate' })
  writeByTool(run, 'device.workspace.file.write@2', { path: 'old.md' })
  writeByTool(run, 'device.workspace.file.write@2', { path: 'gone.md' })
  // Neither path is on the disk and no new name is known yet, so both writes are passed over. The
  // run is still open, so its files aren't remembered and later calls can still show up.
  expect(await files.names(target, OUTPUTS)).toEqual([])

  // Only new.md exists. The new name of gone.md leads to no file either, so that write stays out.
  renamed.set('old.md', 'new.md').set('gone.md', 'gone too.md')
  const { file_ref } = await files.entry(target, OUTPUTS, 'new.md')
  // By this the page finds it on the disk.
  expect(file_ref.source).toMatchObject({ path: 'new.md' })
  const { primary } = await port.openFile(target, file_ref)
  expect(Buffer.from(await port.readFileContent(target, file_ref, primary)).toString()).toBe('Slate')

  // Now one call tells of old.md and another of new.md, and both lead to the same file, which must
  // be listed once.
  writeByTool(run, 'device.workspace.file.edit@3', { path: 'new.md' })
  device.journal.end(run, { outcome: 'completed' })
  expect(await files.names(target, OUTPUTS)).toEqual(['new.md'])
})

test('each version of an artifact goes with the run that has made it, and comes back with its branch', async () => {
  files = await openTestFiles()
  const { chat, port, device } = files
  const { journal, artifacts } = device
  const message = randomUUID()
  const first = await chat.say('One', message)
  journal.begin(first)
  const note = makeNote(first, 'Plan')
  journal.end(first, { outcome: 'completed' })
  const second = await chat.say('Two')
  journal.begin(second)
  const invocationId = requestTool(journal, second)
  const call = { conversationId: chat.id, runId: second, invocationId }
  // The second run renews the note of the first, so versions 1 and 2 hang on different runs.
  artifacts.renew(call, note, journal.store('{"title":"Plan","content":"Coffee"}', 'application/json'))
  journal.end(second, { outcome: 'completed' })

  // Checks at each step that the current version is among those returned and that the list of
  // artifacts agrees with the single one, then gives the version numbers.
  const versions = async () => {
    const { artifact, versions: all } = await port.getArtifact(note)
    expect(all).toContainEqual(artifact.current_version_view)
    const { artifacts: listed } = await port.listArtifacts(chat.id)
    expect(listed).toEqual([artifact])
    return all.map(({ version }) => version)
  }
  expect(await versions()).toEqual(['1', '2'])
  // The new branch leaves out the second run, and version 2 with it. What is returned leads back
  // to the branch that was left.
  const left = await chat.branchAt(message)
  expect(await versions()).toEqual(['1'])
  await chat.goTo(left)
  expect(await versions()).toEqual(['1', '2'])
  await chat.takeBack(message)
  // With the first message taken back no version remains, so the artifact itself can't be found.
  await expect(port.getArtifact(note)).rejects.toMatchObject({ code: 'ARTIFACT_NOT_FOUND' })
})
