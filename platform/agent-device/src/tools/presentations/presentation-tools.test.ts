import { readdir } from 'node:fs/promises'
import path from 'node:path'
import { decodeRuntimeOfficePresentationManifest } from '@quillstead/artifact-contract/native-presentation-manifest'
import { call } from '@quillstead/test-model-provider/turns'
import { imageSize } from 'image-size'
import { afterEach, expect, test } from 'vitest'
import { openTestAgent, type TestAgent } from '../../loop/agent-loop.fixture.ts'
import type { AuthorAnswer } from './author-answers.ts'

let agent: TestAgent
afterEach(() => agent.close())

const author = (operation: string, parameters: object = {}) => call('presentation_author', { operation, parameters })
const SLIDES = [
  { page: { layout: 'cover', title: 'One year on', text: 'For the partners' } },
  { page: { layout: 'narrative', title: 'Mornings carry the day', text: '- Two of three loaves\n- Coffee follows' } },
]

function offered({ provider }: TestAgent): string[] {
  return provider.requests.map(({ body }) => {
    const tools = (body.tools ?? []) as { function: { name: string } }[]
    return JSON.stringify(tools.map((tool) => tool.function).find(({ name }) => name === 'presentation_author'))
  })
}

const toldResults = ({ provider }: TestAgent) =>
  provider.requests
    .at(-1)!
    .body.messages.filter(({ role }) => role === 'tool')
    .map(({ content }) => String(content))

test('a presentation is begun, changed and published, and each step shows what has changed', async () => {
  const change = { action: 'set', page_id: '2', page: { title: 'Mornings matter' } }
  const turns = [
    [author('describe')],
    [author('begin', { title: 'One year on', operations: SLIDES })],
    [author('edit', { operations: [change] })],
    [author('publish')],
    ['There it is.'],
  ]
  agent = await openTestAgent({ turns })
  const run = await agent.ask('Make slides')
  const [first, second] = offered(agent)
  expect(first!.length).toBeLessThanOrEqual(300)
  expect(second).toContain('"doughnut"')
  expect(toldResults(agent)[0]).toBe('How slides are made')

  const { calls } = await agent.outcome(run)
  const [, begun, edited, published] = calls.map(({ result }) => result as AuthorAnswer)
  const [cover, reason] = begun!.draft!.page_ids
  expect(begun!.previews!.map(({ page_id }) => page_id)).toEqual([cover, reason])
  expect(edited).toMatchObject({ value: { pages: [{ title: 'One year on' }, { title: 'Mornings matter' }] } })
  expect(edited!.previews).toMatchObject([{ page_id: reason }])
  const picture = await agent.device.port.readContent(edited!.previews![0]!.image)
  expect(imageSize(new Uint8Array(picture))).toMatchObject({ type: 'png', width: 800 })

  const { artifact_id } = published!.artifact!
  const { versions, artifact } = await agent.device.port.getArtifact(artifact_id)
  expect(artifact).toMatchObject({ title: 'One year on', kind: 'presentation' })
  const manifest = new Uint8Array(await agent.device.port.readContent(versions[0]!.content_ref))
  expect((await decodeRuntimeOfficePresentationManifest(manifest, versions[0]!)).pages).toHaveLength(2)
  expect(await readdir(path.join(agent.workspace, '../state/drafts'))).toEqual([])
})
