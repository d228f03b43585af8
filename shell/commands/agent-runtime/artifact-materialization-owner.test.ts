/*
 * Runs the materialization owner with fakes on both sides: a content shelf behind a product port,
 * and a materializer that just records its requests. What would be written is therefore read from
 * `given`, as bytes, artifact and workspace. The tests cover how decks, pictures, notes and plain
 * files resolve, which requests are refused before any content is read, and what happens when the
 * account or the device changes during a read.
 */
import { ARTIFACT_ID, ContentShelf, nativePresentation } from '@quillstead/artifact-contract/presentations.fixture'
import type { ProductArtifact } from '@quillstead/types/artifacts'
import type { ContentRef } from '@quillstead/types/product-record'
import { expect, test, vi } from 'vitest'
import { artifactFileName } from '../../agent-runtime-device/artifact-file-name.ts'
import type { MaterializeRequest } from '../../agent-runtime-device/artifact-materializer.ts'
import { CONVERSATION_ID, testArtifact, WORKSPACE_ID } from '../../agent-runtime-device/artifacts.fixture.ts'
import { PRODUCT_CONTEXT } from '../../agent-runtime-device/product-port/port.fixture.ts'
import { noteInBlocks } from '../../agent-runtime-device/publications.fixture.ts'
import type { RuntimeProductPort } from '../../agent-runtime-device/product-port/runtime-product-port.ts'
import { createArtifactMaterializationOwner } from './artifact-materialization-owner.ts'

/** Answers what the materializer is given. */
function createTestOwner(
  shelf: ContentShelf,
  artifact: ProductArtifact,
  workspace_id: string | undefined = WORKSPACE_ID,
) {
  const given: MaterializeRequest[] = []
  // The owner gets `generation` and `context` through functions that read them anew on each call,
  // so a test can change them midway; `onRead` is the place to do so.
  const device = { generation: 1, context: PRODUCT_CONTEXT, onRead: (_: ContentRef) => {} }
  // The port answers the same artifact and conversation whatever is asked for, so a mismatch has
  // to be noticed by the owner itself.
  const port = {
    getArtifact: async () => ({ artifact }),
    getConversation: async () => ({ workspace_id }),
    readContent: vi.fn(async (reference: ContentRef) => {
      // Runs before the content is returned, so a change made here falls between the start of the
      // request and the writing.
      device.onRead(reference)
      return shelf.read(reference)
    }),
  }
  const materialize = createArtifactMaterializationOwner({
    runtime: { productContext: () => device.context },
    productPort: () => port as unknown as RuntimeProductPort,
    artifactMaterializer: {
      async materialize(request) {
        given.push(request)
        return {} as never
      },
    },
    deliverArtifactsToWorkspace: true,
    currentGeneration: () => device.generation,
  })
  const ask = (change: object = {}) =>
    materialize({ conversationId: CONVERSATION_ID, artifactId: artifact.artifact_id, ...change })
  return { ask, device, port, given }
}

async function artifactWith(shelf: ContentShelf, content: string | object, mediaType: string, change: object) {
  const { artifact } = testArtifact('')
  const content_ref = await shelf.put(content, mediaType)
  // Reference and hash are replaced together, so the version agrees with the new bytes; `change`
  // is spread last and can override any member.
  const current_version_view = { ...artifact.current_version_view, content_ref, content_hash: content_ref.sha256 }
  return { ...artifact, current_version_view, ...change } as ProductArtifact
}

const textOf = (request?: MaterializeRequest) => new TextDecoder().decode(request?.bytes)

test('a published deck is its .pptx, and goes where its conversation works', async () => {
  const shelf = new ContentShelf()
  const { version } = await nativePresentation(shelf)
  const artifact = {
    ...testArtifact('', { artifact_id: ARTIFACT_ID, kind: 'presentation', current_version: version.version }).artifact,
    current_version_view: version,
  } as ProductArtifact
  const { ask, given } = createTestOwner(shelf, artifact)
  await ask()
  expect(textOf(given[0])).toBe('the deck')
  // The reference handed on describes the deck itself: 'the deck' is 8 bytes long.
  expect(given[0]).toMatchObject({
    artifact: { title: 'Plans', current_version_view: { content_ref: { byte_length: '8' } } },
    workspace: { workspaceId: WORKSPACE_ID, conversationId: CONVERSATION_ID },
  })
})

test('a picture that the agent has drawn is the first of its record', async () => {
  const shelf = new ContentShelf()
  const picture = await shelf.put('pixels', 'image/png')
  // The second asset has no usable reference, so picking it would make the record fail.
  const record = (content_ref: object, title = '') => ({
    source_kind: 'image_generation_record',
    title,
    assets: [{ content_ref }, { content_ref: 'never read' }],
  })
  // The length is a number here, although references carry it as text; both forms are accepted.
  const drawn = await artifactWith(shelf, record({ ...picture, byte_length: 6 }), 'application/json', { kind: 'image' })
  const { ask, given } = createTestOwner(shelf, drawn)
  await ask()
  expect(textOf(given[0])).toBe('pixels')
  // The record's title is empty, so the artifact's own title is used.
  expect(given[0]).toMatchObject({ artifact: { title: 'Plan' }, workspace: undefined })

  // In order: a length of zero, a type that is no image, JSON that is no object, and text that is
  // no JSON.
  for (const content of [
    record({ ...picture, byte_length: '0' }),
    record({ ...picture, media_type: 'text/html' }),
    [],
    '{',
  ]) {
    const broken = await artifactWith(shelf, content, 'application/json', { kind: 'image' })
    await expect(createTestOwner(shelf, broken).ask()).rejects.toMatchObject({
      code: 'ARTIFACT_IMAGE_MANIFEST_INVALID',
    })
  }
})

test('a note is the Markdown that was written, also when it is kept in blocks', async () => {
  const shelf = new ContentShelf()
  const inline = { schema_version: 'quillstead.note-document.v3', title: 'Tea', content: '# Tea' }
  const kept = await artifactWith(shelf, inline, 'application/json', { kind: 'note' })
  for (const [note, text] of [
    [kept, '# Tea'],
    [await noteInBlocks(shelf), '# Tee 🍵\n\nGrün'],
  ] as const) {
    const { ask, given } = createTestOwner(shelf, note)
    await ask()
    expect(textOf(given[0])).toBe(text)
    // The title handed on must be the note's, as the file name is made from it: 'Tea' gives
    // Tea.md.
    expect(artifactFileName(given[0]!.artifact.title, 'text/markdown', 'note')).toMatch(/^Te[ae].md$/)
    expect(given[0]?.artifact.current_version_view.content_ref.media_type).toBe('text/markdown')
  }
})

test('a file is itself, and a broken deck is told in words', async () => {
  const shelf = new ContentShelf()
  // JSON by its media type, but of a kind that has no manifest, so the bytes pass unchanged.
  const file = await artifactWith(shelf, '{"a":1}', 'application/json', { kind: 'file' })
  const { ask, given } = createTestOwner(shelf, file)
  await ask()
  expect(textOf(given[0])).toBe('{"a":1}')
  const deck = await artifactWith(shelf, '{"a":1}', 'application/json', { kind: 'presentation' })
  await expect(createTestOwner(shelf, deck).ask()).rejects.toMatchObject({
    code: 'ARTIFACT_PRESENTATION_MANIFEST_INVALID',
    message: expect.stringContaining('PPT'),
  })
})

test('nothing is read for somebody else, and nothing written once the account or the device has changed', async () => {
  const shelf = new ContentShelf()
  const file = await artifactWith(shelf, 'text', 'text/plain', {})
  const { ask, port } = createTestOwner(shelf, file)
  // In order: a blank identity, a conversation other than the artifact's, and an id that differs
  // from that of the artifact the port answers.
  const refusals = [
    [{ conversationId: ' ' }, 'ARTIFACT_MATERIALIZATION_IDENTITY_REQUIRED'],
    [{ conversationId: WORKSPACE_ID }, 'ARTIFACT_CONVERSATION_AUTHORITY_MISMATCH'],
    [{ artifactId: file.artifact_id.replace('1', 'A') }, 'ARTIFACT_CONVERSATION_AUTHORITY_MISMATCH'],
  ] as const
  for (const [change, code] of refusals) await expect(ask(change)).rejects.toMatchObject({ code })
  // Holds for all three refusals together: identity and ownership are settled before content is
  // touched.
  expect(port.readContent).not.toHaveBeenCalled()

  const changes: ((device: ReturnType<typeof createTestOwner>['device']) => void)[] = [
    (device) => (device.generation += 1),
    (device) => {
      const actor = { ...PRODUCT_CONTEXT.actor, principalId: WORKSPACE_ID }
      device.context = { ...PRODUCT_CONTEXT, actor }
    },
  ]
  for (const change of changes) {
    // A new owner for each change, since `device` keeps what was done to it.
    const { ask: askNow, device, given } = createTestOwner(shelf, file)
    // The change comes while the content is being read, so a check made just at the start wouldn't
    // notice it.
    device.onRead = () => change(device)
    await expect(askNow()).rejects.toMatchObject({
      code: 'ARTIFACT_WORKSPACE_ACCOUNT_CHANGED',
      message: '登录状态已改变，请重新打开 PPT',
    })
    expect(given).toEqual([])
  }
})
