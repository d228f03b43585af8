/*
 * Checks how the images of a conversation are gathered and how preview addresses are fetched for
 * them. The first test runs entries of several kinds through the collector and compares order,
 * origin, title and local path. The second drives the prefetcher with a fake resolver that counts
 * its calls, then changes the artifact revision while an answer is still on its way.
 */
import { expect, test, vi } from 'vitest'
import { effectScope, ref, shallowRef } from 'vue'
import { ArtifactId } from '../../domain/identifiers.ts'
import type { ConversationEntryArtifact } from '../../domain/entry.ts'
import { anEntry, aQuestion } from '../../projections/entry.fixture.ts'
import type { WorkbenchImageItem } from '../definitions/workbench-images.ts'
import { createArtifactImagePrefetcher } from './artifact-image-prefetcher.ts'
import { conversationImages } from './conversation-images.ts'

/**
 * The capital in the name tells a title taken from it, "Chart.png", from one taken from the path,
 * "chart.png".
 */
const picture = (id: string, fields: Partial<ConversationEntryArtifact> = {}): ConversationEntryArtifact => ({
  id: ArtifactId(id),
  name: 'Chart.png',
  mediaType: 'image/png',
  availability: 'available',
  ...fields,
})

test('finds each image of a conversation once', () => {
  // The roof in b repeats the attachment once "#top" is cut off, and artifact 4 repeats the path
  // of 1. Artifacts 2 and 3 have no source and both stay, though they share a name. The table and
  // the tool's text add nothing.
  const images = conversationImages([
    aQuestion('q', { attachments: [{ name: 'Roof', kind: 'image', path: 'https://a.example/roof.png#top' }] }),
    anEntry('a', { artifacts: [picture('1', { source: 'out/chart.png' }), picture('2'), picture('3')] }),
    anEntry('b', {
      text: 'See ![](https://a.example/roof.png) and\n\n- ![Wall](data:image/gif;base64,R0 "A wall")\n\nMEDIA:blob:x.png',
      artifacts: [picture('4', { source: 'out/chart.png' }), picture('5', { mediaType: 'text/csv', name: 'a.csv' })],
    }),
    anEntry('c', { kind: 'tool', text: '![](https://a.example/other.png)' }),
  ])
  expect(images.map(({ order, source, title, localPath }) => [order, source, title, localPath])).toEqual([
    [0, 'attachment', 'Roof', undefined],
    [1, 'artifact', 'chart.png', 'out/chart.png'],
    [2, 'artifact', 'Chart.png', undefined],
    [3, 'artifact', 'Chart.png', undefined],
    [4, 'message', 'A wall', undefined],
    [5, 'message', expect.any(String), undefined],
  ])
})

test('asks for the addresses of the pictures beside the one that is looked at', async () => {
  const image = (order: number): WorkbenchImageItem => ({
    id: String(order),
    src: order === 1 ? 'https://a.example/1.png' : `${order}.png`,
    title: '',
    alt: '',
    source: 'artifact',
    messageId: 'm',
    messageRole: 'assistant',
    order,
  })
  const images = shallowRef(Array.from({ length: 10 }, (_, order) => image(order)))
  const artifactRevision = ref('1')
  let answer = (id: string) => Promise.resolve(`quillstead-preview://${id}`)
  // Goes through the variable, so a later step can swap the answer without building a new
  // prefetcher.
  const resolveArtifactPreview = vi.fn((id: string) => answer(id))
  const prefetcher = effectScope().run(() =>
    createArtifactImagePrefetcher({ images, artifactRevision, resolveArtifactPreview }),
  )!
  prefetcher.prefetchAround('0')
  await prefetcher.resolve('0')
  // Picture 1 already has a web address and is skipped, 9 comes from wrapping round the end, and 0
  // is asked for once although two calls wanted it.
  expect(resolveArtifactPreview.mock.calls.flat()).toEqual(['0', '9', '2', '8'])
  expect(prefetcher.images.value[0]).toMatchObject({ src: 'quillstead-preview://0' })

  // An answer about an artifact as it was before doesn't count.
  const late = Promise.withResolvers<string>()
  answer = () => late.promise
  const resolving = prefetcher.resolve('5')
  artifactRevision.value = '2'
  late.resolve('quillstead-preview://old')
  await resolving
  expect(prefetcher.images.value.map(({ src }) => src)).toEqual(images.value.map(({ src }) => src))
  answer = async () => ' '
  // A blank answer counts as no preview.
  await expect(prefetcher.resolve('5')).rejects.toThrow('imageNotPreviewable')
})
