/*
 * Checks that pictures open in the image panel, that the panel follows the conversation, and that
 * leases on attachments are given back in time. `open` fakes the panel with a ref that the mocked
 * opening sets, so the watchers under test react as they would to a panel. Leases write their
 * content id into a list when released, which shows both whether and in what order that happens.
 */
import { expect, test, vi } from 'vitest'
import { effectScope, nextTick, ref, shallowRef } from 'vue'
import { clientFeedback } from '../../../shell/feedback/client-feedback.ts'
import { ArtifactId } from '../../domain/identifiers.ts'
import { anEntry, aQuestion } from '../../projections/entry.fixture.ts'
import { type TimelineImageInputs, useTimelineImageOpening } from './timeline-image-opening.ts'

const contentRef = (content_id: string) => ({ content_id, media_type: 'image/png' }) as never

function open() {
  const active = shallowRef<{ kind: string; input: { resourceId?: string }; viewState: object }>()
  // Called without an id it closes the panel.
  const show = (resourceId?: string) =>
    (active.value = resourceId ? { kind: 'image', input: { resourceId }, viewState: {} } : undefined)
  const released: string[] = []
  // One picture is attached to a question, the other stands in the text of an answer.
  const entries = shallowRef([
    aQuestion('q', { attachments: [{ name: 'Roof.png', kind: 'image', contentRef: contentRef('1') }] }),
    anEntry('a', { text: '![](https://a.example/wall.png)' }),
  ])
  const content = {
    openImageSurface: vi.fn(async (_images: readonly unknown[], id?: string) => void show(id)),
    syncImageSurfaceImages: vi.fn(),
  }
  const acquire = vi.fn(async ({ contentRef: { content_id: id } }: { contentRef: { content_id: string } }) => ({
    url: `blob:${id}`,
    release: () => void released.push(id),
  }))
  // The composable sets up watchers and a cleanup, which need a scope to belong to.
  const { openTimelineImage } = effectScope().run(() =>
    useTimelineImageOpening({
      conversationId: ref('c'),
      entries,
      artifactRevision: ref(''),
      previewUrl: async (id: string) => id,
      attachmentPreviews: { acquire },
      surfaces: { active },
      content,
    } as unknown as TimelineImageInputs),
  )!
  const attachment = (id: string) =>
    openTimelineImage({
      kind: 'attachment',
      conversationId: 'c',
      contentRef: contentRef(id),
      alt: '',
      title: 'Roof',
      messageId: 'q',
    })
  return { active, show, released, entries, content, acquire, attachment, openTimelineImage }
}

test('an attachment keeps its picture for as long as it is looked at', async () => {
  const { show, released, content, attachment, acquire } = open()
  await attachment('1')
  // The item's id joins message and content: `q` and `1` give q:attachment:1.
  expect(content.openImageSurface.mock.lastCall).toMatchObject([[{ src: 'blob:1', title: 'Roof' }], 'q:attachment:1'])
  await attachment('2')
  // The first lease ends once the second picture has taken its place, and the second is still
  // held.
  expect(released).toEqual(['1'])
  show()
  await nextTick()
  expect(released).toEqual(['1', '2'])

  // The panel comes back by itself, as after a reload.
  show('q:attachment:1')
  // The third lease follows those for `1` and `2`. No press asked for it, only the id in the
  // panel.
  await vi.waitFor(() => expect(acquire).toHaveBeenCalledTimes(3))
  // The name now comes from the attachment in the entry, as there is no request to bring the title
  // Roof.
  expect(content.openImageSurface.mock.lastCall?.[0]).toMatchObject([{ src: 'blob:1', title: 'Roof.png' }])
})

test('the panel follows the images of the conversation, and says what can’t be shown', async () => {
  const { entries, content, openTimelineImage } = open()
  const warning = vi.spyOn(clientFeedback, 'warning').mockReturnValue(undefined)
  await openTimelineImage({ kind: 'source', src: 'https://a.example/none.png' })
  expect(warning).toHaveBeenCalledOnce()
  // The part after # doesn't keep the address from matching the listed one.
  await openTimelineImage({ kind: 'source', src: 'https://a.example/wall.png#left' })
  await nextTick()
  expect(content.syncImageSurfaceImages.mock.lastCall?.[0]).toHaveLength(1)
  const calls = content.syncImageSurfaceImages.mock.calls.length
  entries.value = [...entries.value, anEntry('b', { text: 'No image' })]
  await nextTick()
  // An entry without images leaves the list the same object, so the panel hears nothing.
  expect(content.syncImageSurfaceImages).toHaveBeenCalledTimes(calls)
  entries.value = [...entries.value, anEntry('c', { text: '![](https://a.example/door.png)' })]
  await nextTick()
  expect(content.syncImageSurfaceImages.mock.lastCall?.[0]).toHaveLength(2)
})

test('a picture that was drawn anew opens from both of its places', async () => {
  const { entries, content, openTimelineImage } = open()
  const chart = (id: string) => ({
    id: ArtifactId(id),
    name: 'Chart.png',
    mediaType: 'image/png',
    availability: 'available' as const,
    source: 'out/chart.png',
  })
  // Two ids share one source, so the list holds one picture, under the id `1`.
  entries.value = [anEntry('a', { artifacts: [chart('1')] }), anEntry('b', { artifacts: [chart('2')] })]
  for (const artifactId of ['1', '2']) {
    // Otherwise the call from the first round could pass for that of the second.
    content.openImageSurface.mockClear()
    await openTimelineImage({ kind: 'artifact', artifactId })
    expect(content.openImageSurface.mock.lastCall?.[1]).toBe('1')
  }
})
