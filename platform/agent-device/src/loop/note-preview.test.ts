import { breakOff, hold, pause, send, type Step } from '@quillstead/test-model-provider/turns'
import { afterEach, expect, test, vi } from 'vitest'
import { projectionOf } from '../conversations.fixture.ts'
import { openTestAgent, type TestAgent } from './agent-loop.fixture.ts'

let agent: TestAgent
afterEach(() => agent.close())

const NOTE = JSON.stringify({ title: 'Tea', content: 'Boil 👋\nwater', tags: ['kitchen'] })
const [START, REST] = [NOTE.slice(0, 36), NOTE.slice(36)]

/** One call whose arguments come in two pieces, with a pause between them. */
const CALLS: Record<'openai' | 'anthropic', (name: string) => Step[]> = {
  openai(name) {
    const piece = (part: object) =>
      send({ choices: [{ index: 0, delta: { tool_calls: [{ index: 0, ...part }] }, finish_reason: null }] })
    return [
      piece({ id: 'a', type: 'function', function: { name, arguments: '' } }),
      piece({ function: { arguments: START } }),
      hold(),
      piece({ function: { arguments: REST } }),
    ]
  },
  anthropic(name) {
    const piece = (partial_json: string) =>
      send({ type: 'content_block_delta', index: 0, delta: { type: 'input_json_delta', partial_json } })
    return [
      send({ type: 'content_block_start', index: 0, content_block: { type: 'tool_use', id: 'a', name, input: {} } }),
      piece(START),
      hold(),
      piece(REST),
      send({ type: 'content_block_stop', index: 0 }),
    ]
  },
}

test.each(['openai', 'anthropic'] as const)('a note shows while a model writes it (%s)', async (format) => {
  agent = await openTestAgent({ format, turns: [CALLS[format]('artifact_note_create')] })
  const { device, chat, provider } = agent
  const run = await agent.say('Write it down')
  const preview = await vi.waitFor(async () => {
    const { stream_outputs } = await projectionOf(device.port, chat.id)
    expect(stream_outputs).toHaveLength(1)
    return stream_outputs[0]!
  })
  const { output_id: artifact_id } = preview.checkpoint
  const shown = Buffer.from(await device.port.readContent(preview.content_ref)).toString()
  expect(preview.channel).toBe('artifact_content')
  expect(JSON.parse(shown.split('\n', 1)[0]!)).toMatchObject({
    schema: 'quillstead.note-preview.v3',
    artifact_id,
    tool_invocation_id: artifact_id,
    operation: 'create',
    title: 'Tea',
  })
  expect(shown.split('\n').slice(1).join('\n')).toBe('Boil 👋\nw')

  provider.release()
  await agent.reaches(run, 'completed')
  const { artifacts, stream_outputs, tool_timeline } = await projectionOf(device.port, chat.id)
  expect(artifacts).toMatchObject([{ artifact_id, kind: 'note', title: 'Tea', current_version: '1' }])
  expect(tool_timeline).toMatchObject([{ invocation_id: artifact_id, output_artifact_ids: [artifact_id] }])
  expect(stream_outputs.filter(({ channel }) => channel === 'artifact_content')).toEqual([])
  const note = JSON.parse(Buffer.from(await device.port.readContent(artifacts[0]!.current_content_ref)).toString())
  expect(note).toMatchObject({ title: 'Tea', content: 'Boil 👋\nwater', category: '', tags: ['kitchen'] })
})

test('a note that breaks off is gone with its run, and isn’t begun anew without being asked', async () => {
  const [begin, start] = CALLS.openai('artifact_note_create')
  agent = await openTestAgent({ turns: [[begin!, start!, pause(60), breakOff()]] })
  const run = await agent.ask('Write it down')
  expect(await agent.outcome(run)).toMatchObject({ status: 'failed', calls: [] })
  const { artifacts, stream_outputs } = await projectionOf(agent.device.port, agent.chat.id)
  expect([artifacts, stream_outputs]).toEqual([[], []])
  expect(agent.provider.requests).toHaveLength(1)
})
