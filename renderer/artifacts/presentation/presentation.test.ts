/*
 * Covers the way of slides to the screen, from the loader that reads pages and the thumbnails that
 * follow the view to the preview made from a record and the component that shows it. In the tests
 * of reading, openSource leaves a read open until the test settles it, and openLoader adds made-up
 * addresses and remembers which are still valid. Order, aborts and revoked addresses can therefore
 * be checked step by step.
 */
import { mount } from '@vue/test-utils'
import { expect, onTestFinished, test, vi } from 'vitest'
import { effectScope, nextTick, shallowRef } from 'vue'
import type { PresentationPageSource, PresentationPreview, PresentationRecord } from '../model/presentation-record.ts'
import { createPresentationPageLoader } from './page-loader.ts'
import { presentationPreviewFromRecord } from './preview-from-record.ts'
import QuillsteadPptPreview from './QuillsteadPptPreview.vue'
import { usePresentationPages } from './use-presentation-pages.ts'

// No picture is drawn without an engine.
vi.mock(import('./slide-thumbnail.ts'), () => ({ drawSlideThumbnail: async () => 'data:small' }))

/** Pages that are read when the test says so. */
function openSource(lifetime?: AbortSignal) {
  // Holds only the latest read of a page, while order keeps the earlier ones too. After a second
  // read of page 0, finish settles the second.
  const reads = new Map<number, PromiseWithResolvers<Uint8Array<ArrayBuffer>> & { signal?: AbortSignal }>()
  const order: number[] = []
  const source: PresentationPageSource = {
    mode: 'editor',
    lifetime,
    claims: [],
    readPage(index, signal) {
      order.push(index)
      const read = { ...Promise.withResolvers<Uint8Array<ArrayBuffer>>(), signal }
      reads.set(index, read)
      return read.promise
    },
  }
  const finish = async (index: number) => {
    // No bytes are needed, since the loader only wraps them in a Blob.
    reads.get(index)!.resolve(new Uint8Array())
    // Waiting here gives the loader a chance to go on with the settled read before the test
    // continues.
    await vi.waitFor(() => undefined)
  }
  return { source, order, reads, finish }
}

function openLoader(lifetime?: AbortSignal) {
  const pages = openSource(lifetime)
  // An address is in here from create until revoke, so the size tells how many pictures are still
  // held.
  const valid = new Set<string>()
  let count = 0
  const addresses = {
    create() {
      const url = `blob:${(count += 1)}`
      valid.add(url)
      return url
    },
    revoke: (url: string) => void valid.delete(url),
    createSmall: async () => 'small',
  }
  return { ...pages, valid, loader: createPresentationPageLoader(pages.source, addresses) }
}

test('three pages are read at a time, and the large one before all that wait', async () => {
  const { loader, order, finish } = openLoader()
  // Six pages are wanted and three may be read, so 3, 4 and 5 are waiting when page 9 comes.
  for (let index = 0; index < 6; index += 1) loader.acquire(index)
  loader.acquire(9, 'stage')
  expect(order).toEqual([0, 1, 2])
  // One read that ends frees one place, and page 9 gets it although three others have waited
  // longer.
  await finish(1)
  await vi.waitFor(() => expect(order).toEqual([0, 1, 2, 9]))
})

test('a page stays until nobody wants it any more', async () => {
  const { loader, valid, finish, reads } = openLoader()
  // Three leases on two pages. The first two share one read of page 0, yet get different addresses
  // because of their use.
  const [small, large, other] = [loader.acquire(0), loader.acquire(0, 'stage'), loader.acquire(1)]
  await finish(0)
  expect([await small.url, await large.url]).toEqual(['small', 'blob:1'])
  small.release()
  // The second release of the same lease must not count. Page 0 has two owners, and taking both
  // away here would revoke the address that the large picture still uses.
  small.release()
  expect(valid.size).toBe(1)
  large.release()
  expect(valid.size).toBe(0)
  other.release()
  // The read of page 1 was never settled. Giving up its only lease aborts it and rejects the
  // address that is still awaited.
  expect(reads.get(1)!.signal!.aborted).toBe(true)
  await expect(other.url).rejects.toMatchObject({ name: 'AbortError' })
})

test('a failed page is read again, and the end of the source is the end of all', async () => {
  const lifetime = new AbortController()
  const { loader, reads, order, finish, valid } = openLoader(lifetime.signal)
  const first = loader.acquire(0)
  reads.get(0)!.reject(new Error('Gone'))
  await expect(first.url).rejects.toThrow('Gone')
  // The failed entry has left the map, so this starts another read instead of passing on the old
  // error.
  const second = loader.acquire(0)
  expect(order).toEqual([0, 0])
  await finish(0)
  await second.url
  lifetime.abort()
  // The second lease was never released, but the end of the source revokes its address all the
  // same.
  expect(valid.size).toBe(0)
  expect(() => loader.acquire(0)).toThrow('closed')
})

test('thumbnails come and go with what is in view, and one that failed comes when it is chosen', async () => {
  const { source, reads, finish } = openSource()
  const scope = effectScope()
  // The composable runs outside a component, so its scope has to be stopped by hand.
  onTestFinished(() => scope.stop())
  const pages = scope.run(() =>
    usePresentationPages(
      () => source,
      shallowRef(0),
      shallowRef(false),
      () => 5,
    ),
  )!
  await finish(0)
  await vi.waitFor(() => expect(pages.pageUrl.value).toMatch(/^blob:/))
  // There are five pages, so 7 doesn't exist and gets no thumbnail.
  pages.visibleIndices.value = [1, 2, 7]
  await nextTick()
  expect([...pages.thumbnails.keys()]).toEqual([1, 2])
  // Page 1 fails while page 2 arrives, which shows that a failure stays with its own thumbnail.
  reads.get(1)!.reject(new Error('Gone'))
  await finish(2)
  await vi.waitFor(() => {
    expect([...pages.thumbnails.values()].map(({ status }) => status)).toEqual(['failed', 'ready'])
  })
  pages.retryThumbnail(1)
  expect(pages.thumbnails.get(1)!.status).toBe('loading')
  // Page 1 is being loaded once more when it leaves the view, and so its read is aborted.
  pages.visibleIndices.value = []
  await nextTick()
  expect(reads.get(1)!.signal!.aborted).toBe(true)
})

const RECORD: Omit<PresentationRecord, 'editable'> = {
  path: 'a.pptx',
  slides: ['One', 'Two'].map((title, index) => {
    return { index, page_id: `p${index}`, title, image_path: '', image_url: `data:${title}` }
  }),
  slidespec: { pages: [{}, {}, {}] },
}

test('only what can be edited is warned about pictures of another version', () => {
  // The same record is used both times, so editable alone makes the difference.
  expect(presentationPreviewFromRecord({ ...RECORD, editable: true }).warning).not.toBe('')
  expect(presentationPreviewFromRecord({ ...RECORD, editable: false }).warning).toBe('')
})

test('the chosen slide stays within the presentation, whatever becomes of that', async () => {
  const texts = (count: number): PresentationPreview => ({
    slides: Array.from({ length: count }, (_, index) => {
      // Only the first slide has no words, so it alone shows the text for an empty slide, and
      // Words tells that another one is shown.
      return { index, title: `Slide ${index + 1}`, paragraphs: index === 0 ? [] : ['Words'] }
    }),
    totalSlides: count,
    renderSource: 'ooxml-fallback',
    warning: '',
  })
  const page = mount(QuillsteadPptPreview, { props: { preview: texts(3) } })
  onTestFinished(() => page.unmount())
  expect(page.get('article').text()).toContain('pptEmptySlide')
  // Searched for anew at each use, as the last button in the footer.
  const next = () => page.findAll('footer button').at(-1)!
  await next().trigger('click')
  await next().trigger('click')
  expect(page.get('footer').text()).toContain('3 / 3')
  // Two clicks lead from the first slide to the third, which is the last, so there is nowhere
  // further to go.
  expect(next().attributes('disabled')).toBeDefined()
  // The third slide is gone now, and the choice falls back to the last one that is left, the
  // second.
  await page.setProps({ preview: texts(2) } as object)
  expect(page.get('footer').text()).toContain('2 / 2')
  expect(page.get('article').text()).toContain('Words')
  await page.setProps({ preview: presentationPreviewFromRecord({ ...RECORD, editable: false }) } as object)
  // The choice also outlives the change from texts to pictures, so the second slide is shown and
  // not the first.
  expect(page.get('.slide-stage__slide').attributes()).toMatchObject({ src: 'data:Two', alt: 'Two' })
})
