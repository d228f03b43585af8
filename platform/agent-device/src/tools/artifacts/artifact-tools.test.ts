import { randomUUID } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { call, type Turn } from '@quillstead/test-model-provider/turns'
import { unzipSync } from 'fflate'
import { afterEach, expect, test } from 'vitest'
import { turnedPhoto } from '../../attachments/documents.fixture.ts'
import { editFile } from '../../commands/file-edits.fixture.ts'
import { startConversation } from '../../conversations.fixture.ts'
import { openTestAgent, routeTo, type TestAgent } from '../../loop/agent-loop.fixture.ts'

let agent: TestAgent
afterEach(() => agent.close())

function lastResult({ provider }: TestAgent): unknown {
  return provider.requests.at(-1)!.body.messages.at(-1)!.content
}

test('a file that is published again is a new version of the same artifact', async () => {
  const publish = call('publish_workspace_file', { path: 'report.csv', title: 'Report' })
  agent = await openTestAgent({ turns: [[publish], ['There it is.'], [publish]] })
  const { device, workspace, chat } = agent
  await writeFile(path.join(workspace, 'report.csv'), 'a,b')
  await agent.ask('Show me the report')
  await writeFile(path.join(workspace, 'report.csv'), 'a,b,c'.repeat(100_000))
  const run = await agent.ask('Again')
  const { artifacts } = await device.port.listArtifacts(chat.id)
  expect(artifacts).toMatchObject([{ title: 'Report', kind: 'file', current_version: '2' }])
  const { content_ref } = artifacts[0]!.current_version_view
  expect(content_ref).toMatchObject({ media_type: 'text/csv', byte_length: '500000' })
  expect(await device.port.readContent(content_ref)).toHaveLength(500_000)
  const { artifact_id } = artifacts[0]!
  expect((await agent.outcome(run)).calls).toMatchObject([
    { result: { artifact_id, title: 'Report', path: 'report.csv' } },
  ])
})

test.each([
  ['../other.txt', 'outside'],
  ['../state/ledger.db', 'the agent itself'],
  ['missing.txt', 'no such file'],
  ['.', 'is no file'],
])('%s can’t be published', async (name, reason) => {
  agent = await openTestAgent({ turns: [[call('publish_workspace_file', { path: name })]] })
  await agent.ask('Show it')
  expect(lastResult(agent)).toContain(reason)
})

test('a web page is published only when it is whole by itself', async () => {
  const publish = (name: string) => [call('publish_workspace_file', { path: name })]
  agent = await openTestAgent({ turns: [publish('party.html'), ['Well.'], publish('alone.html')] })
  const write = (name: string, text: string) => writeFile(path.join(agent.workspace, name), text)
  await write('party.css', '')
  await write('party.html', '<link href="https://fonts.example/a.css"><link rel=stylesheet href=party.css?2>')
  await write('alone.html', '<a href="#top"><script src="https://cdn.example/a.js"></script><img src="missing.png">')
  await agent.ask('Show it')
  expect(lastResult(agent)).toContain('needs party.css')
  await agent.ask('And the other')
  expect(lastResult(agent)).toContain('The user sees alone.html')
})

test('what the user has changed in a file is read before the agent writes it anew', async () => {
  const write = (content: string) => [call('resource_file_create', { name: 'letter.md', content })]
  const turns: Turn[] = [
    write('Dear Ada'),
    ['Done'],
    write('Dear Ben'),
    [call('resource_file_read', { name: 'letter.md' })],
  ]
  agent = await openTestAgent({ turns: [...turns, write('Dearest Ben')] })
  const { device, provider } = agent
  const chat = await startConversation(device.port)
  const ask = async (text: string) => {
    const run = await chat.say(text, randomUUID(), { model_selection: routeTo(provider, 'openai') })
    await agent.reaches(run, 'completed')
  }
  await ask('Write a letter')
  const { nodes } = await device.port.listResourceChildren(chat.id)
  expect(nodes).toMatchObject([{ name: 'letter.md', kind: 'file' }])
  const edit = await editFile(device.port, chat.id, nodes[0]!.node_id)
  await edit.write('Dearest Ada')
  await edit.finish()

  await ask('To Ben')
  const results = provider.requests.at(-1)!.body.messages.filter(({ role }) => role === 'tool')
  expect(results.slice(-3).map(({ content }) => content)).toEqual([
    expect.stringContaining('The user has changed letter.md'),
    expect.stringContaining('Dearest Ada'),
    expect.stringContaining('letter.md is written'),
  ])
  const { versions } = await device.port.getArtifact(nodes[0]!.file_artifact_id)
  expect(versions.map(({ source_invocation_id }) => source_invocation_id !== undefined)).toEqual([true, false, true])
})

test('without a folder, tools for files tell of those that stay in the conversation', async () => {
  agent = await openTestAgent({ turns: [[call('write_file', { path: 'a.md', content: 'A' })]] })
  const { device, provider } = agent
  const chat = await startConversation(device.port)
  const run = await chat.say('Write', randomUUID(), { model_selection: routeTo(provider, 'openai') })
  await agent.reaches(run, 'completed')
  expect(lastResult(agent)).toContain('resource_file_create')
})

test('a letter that stays in its conversation shows pictures from there, and is read as it was written', async () => {
  const write = (name: string, content: string) => call('resource_file_create', { name, content })
  const drawing = '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="20"/>'
  const read = call('resource_file_read', { name: 'letter.docx' })
  const turns = [
    [write('plan.svg', drawing)],
    [write('letter.docx', '# Dear Ada\n\n![Plan](plan.svg) ![Hill](hill.jpg)')],
    [read],
  ]
  agent = await openTestAgent({ turns })
  const { device, provider } = agent
  const chat = await startConversation(device.port)
  const base64 = Buffer.from(turnedPhoto(40, 20)).toString('base64')
  const photo = { schema_version: 'quillstead.product.agent.v1', media_type: 'image/jpeg', base64 }
  const { content_ref } = await device.port.putContent(photo, randomUUID())
  const run = await chat.say('Write', randomUUID(), {
    model_selection: routeTo(provider, 'openai'),
    attachment_refs: [{ content_ref, display_name: 'hill.jpg' }],
  })
  await agent.reaches(run, 'completed')
  expect(lastResult(agent)).toContain('3\t![Plan](plan.svg) ![Hill](hill.jpg)')
  const { artifacts } = await device.port.listArtifacts(chat.id)
  const { content_ref: letter } = artifacts.find(({ title }) => title === 'letter.docx')!.current_version_view
  expect(letter.media_type).toContain('wordprocessingml')
  const parts = Object.keys(unzipSync(await device.port.readContent(letter)))
  expect(parts.filter((name) => /\.(svg|jpg)$/.test(name))).toHaveLength(2)
})
