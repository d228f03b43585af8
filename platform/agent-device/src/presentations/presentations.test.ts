/*
 * Runs published and opened .pptx files through a whole test agent or a workspace folder, and
 * compares what comes back by digest. In the first two tests the scripted model turns call the
 * publishing tool, and the results are read through the device's port as artifacts. The last test
 * leaves the model out and opens files directly. Both ways are tried with a sound deck of two
 * slides and with a file that is no deck at all.
 */
import { createHash } from 'node:crypto'
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { PPTX_MEDIA_TYPE } from '@quillstead/artifact-contract/media-types'
import { decodeRuntimeOfficePresentationManifest } from '@quillstead/artifact-contract/native-presentation-manifest'
import { deck, textBox } from '@quillstead/office-engine/deck/deck.fixture'
import { call } from '@quillstead/test-model-provider/turns'
import { expect, onTestFinished, test } from 'vitest'
import { openTestFiles } from '../files/files.fixture.ts'
import { openTestAgent } from '../loop/agent-loop.fixture.ts'

const slide = (text: string) => ({ shapes: textBox({ id: 5, x: 0, y: 0, width: 600, height: 100 }, text) })
const DECK = deck([slide('One'), slide('Two')])
const sha256 = (bytes: Uint8Array): string => createHash('sha256').update(bytes).digest('hex')

test('a published deck holds pictures of its slides, and each version says which one it is', async () => {
  const publish = call('publish_workspace_file', { path: 'talk.pptx', title: 'Talk' })
  // An ask uses up two turns here, the call and the sentence after its result, so four turns serve
  // two asks. The second publishes the same path again.
  const agent = await openTestAgent({ turns: [[publish], ['There it is.'], [publish], ['Again.']] })
  onTestFinished(() => agent.close())
  const { device, workspace, chat } = agent
  await writeFile(path.join(workspace, 'talk.pptx'), DECK)
  await agent.ask('Show me the talk')
  await agent.ask('Again')
  const [artifact] = (await device.port.listArtifacts(chat.id)).artifacts
  // Publishing the same path twice adds version 2 to the artifact that is there.
  expect(artifact).toMatchObject({ title: 'Talk', kind: 'presentation', current_version: '2' })
  const { versions } = await device.port.getArtifact(artifact!.artifact_id)
  for (const version of versions) {
    const bytes = new Uint8Array(await device.port.readContent(version.content_ref))
    const { pages, presentation, title } = await decodeRuntimeOfficePresentationManifest(bytes, version)
    // The file didn't change between the asks, so the manifests of both versions name the digest
    // of the same deck.
    expect([title, presentation.sha256]).toEqual(['Talk', sha256(DECK)])
    const pictures = await Promise.all(pages.map(({ image }) => device.port.readContent(image)))
    expect(pictures.map(sha256)).toEqual(pages.map(({ image }) => image.sha256))
  }
})

test('a deck that can’t be drawn is published as it is, and the model hears why', async () => {
  const publish = call('publish_workspace_file', { path: 'talk.pptx' })
  const agent = await openTestAgent({ turns: [[publish], ['Sorry.']] })
  onTestFinished(() => agent.close())
  // Plain text under a .pptx name makes the drawing fail, while the file can still be published.
  await writeFile(path.join(agent.workspace, 'talk.pptx'), 'Hello')
  await agent.ask('Show me the talk')
  const [artifact] = (await agent.device.port.listArtifacts(agent.chat.id)).artifacts
  // Without pictures the version points straight at the .pptx, not at a manifest, and depends on
  // nothing else.
  expect(artifact!.current_version_view).toMatchObject({
    content_ref: { media_type: PPTX_MEDIA_TYPE },
    dependency_refs: [],
  })
  // The last request follows the tool's result, so its last message is what the model was told.
  expect(agent.provider.requests.at(-1)!.body.messages.at(-1)!.content).toContain('damaged')
})

test('the slides of a deck in a folder show when a preview is wanted', async () => {
  const files = await openTestFiles()
  onTestFinished(() => files.close())
  await files.write({ 'talk.pptx': DECK, 'broken.pptx': 'Hello' })
  const { port, workspace } = files
  const open = async (name: string, includePreview = true) => {
    const { file_ref } = await files.entry(workspace, { scope: 'project' }, name)
    // The reference goes along with the answer, since reading a picture of the preview needs it
    // too.
    return { file_ref, ...(await port.openFile(workspace, file_ref, { includePreview })) }
  }
  const { file_ref, presentation_preview: preview } = await open('talk.pptx')
  expect(preview).toMatchObject({ source_sha256: sha256(DECK), pages: [{ id: '256' }, { id: '257' }] })
  for (const { image } of preview!.pages) {
    expect(sha256(await port.readFileContent(workspace, file_ref, image))).toBe(image.sha256)
  }
  expect((await open('talk.pptx', false)).presentation_preview).toBeNull()
  // A broken deck still opens; just its preview is null, as when none was asked for.
  expect((await open('broken.pptx')).presentation_preview).toBeNull()
})
