/*
 * Reads presentations through the workspace command, with a mock in place of the drawing of
 * slides. The files beside a presentation describe its pages, and the tests check when that
 * description is used and when plain numbered slides take its place. What decides is whether the
 * digest in the description equals the one that the preview reports. The service and the mock are
 * shared by the tests, while each test run gets a workspace of its own.
 */
import { symlink } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { createQuillsteadPresentationWorkspaceService } from './quillstead-presentation-workspace-service.ts'
import { createWorkspaceRoom } from './workspace-files.fixture.ts'

/**
 * Draws three pages where the description below has two, so the last slide has to do without one.
 * `now` is the digest that a description must carry to count.
 */
const previewPresentation = vi.fn(async (_request: object): Promise<object> => ({
  preview: { page_images: ['/1.png', '/2.png', '/3.png'], source_sha256: 'now' },
}))
const service = createQuillsteadPresentationWorkspaceService({
  createLocalPreviewUrl: (filePath) => `preview:${filePath}`,
  previewPresentation,
})
/**
 * The first page has two titles and the second a number as its id, to show which title wins and
 * that ids become texts.
 */
const slidespec = {
  output_sha256: 'now',
  pages: [
    { id: 'cover', title: 'Outer', content: { title: 'Inner' } },
    { id: 7, title: 'Plan' },
  ],
}
/**
 * The ending is in capitals, yet the files beside it are found by the bare name `Deck`.
 */
const files = {
  'Deck.PPTX': '',
  'Deck.slidespec.json': JSON.stringify(slidespec),
  '.Deck.presentation.json': '{"score":1}',
}

test.each([
  ['as the agent left it', {}, true],
  ['edited since', { 'Deck.slidespec.json': JSON.stringify({ ...slidespec, output_sha256: 'then' }) }, false],
  ['without a digest', { 'Deck.slidespec.json': '{"pages":[{"id":"x"}]}' }, false],
  ['with a broken description', { 'Deck.slidespec.json': '{' }, false],
])('a presentation %s', async (_, changed, isDescribed) => {
  const { at, write, call } = await createWorkspaceRoom({ quillsteadPresentationWorkspaceService: service })
  // A changed file replaces the one of the same name; the others stay as they are.
  await write({ ...files, ...changed })
  const bundle = await call('workspace_read_presentation', { path: 'Deck.PPTX' })
  expect(bundle).toMatchObject({
    path: at('Deck.PPTX'),
    conversation_editable: isDescribed,
    slidespec_path: isDescribed ? at('Deck.slidespec.json') : '',
    slidespec: isDescribed ? slidespec : null,
    quality: isDescribed ? { score: 1 } : null,
    preview: { source_sha256: 'now' },
  })
  // Described, the slides take `Inner` over `Outer` and `'7'` for 7, and the third falls back to
  // `p3`. Otherwise the fallback applies to all three, even where the description has a page with
  // an id.
  expect(bundle.slides.map(({ page_id, title }) => [page_id, title])).toEqual(
    isDescribed
      ? [
          ['cover', 'Inner'],
          ['7', 'Plan'],
          ['p3', 'Slide 3'],
        ]
      : [
          ['p1', 'Slide 1'],
          ['p2', 'Slide 2'],
          ['p3', 'Slide 3'],
        ],
  )
  expect(bundle.slides[1]).toMatchObject({ index: 1, image_path: '/2.png', image_url: 'preview:/2.png' })
  expect(previewPresentation).toHaveBeenLastCalledWith({ source_pptx: at('Deck.PPTX'), workspace_root: at() })
})

test('what the agent left is read from files, not through links', async () => {
  const { at, write, call } = await createWorkspaceRoom({ quillsteadPresentationWorkspaceService: service })
  await write({ 'Deck.pptx': '', 'secret.json': files['Deck.slidespec.json'] })
  // The link leads to a valid description with the right digest in the same folder, so only its
  // being a link can explain the null.
  await symlink('secret.json', at('Deck.slidespec.json'))
  expect((await call('workspace_read_presentation', { path: 'Deck.pptx' })).slidespec).toBeNull()
})

test('one presentation is drawn once at a time, and must have slides', async () => {
  const { write, call } = await createWorkspaceRoom({ quillsteadPresentationWorkspaceService: service })
  await write({ 'a.pptx': '', 'a.ppt': '' })
  // `drawing` counts the calls under way and `most` the highest number of them at one time.
  let [drawing, most] = [0, 0]
  // This replaces the shared mock's answer and is not undone here, so a test added below would get
  // no pages either.
  previewPresentation.mockImplementation(async () => {
    most = Math.max(most, ++drawing)
    // Holds each drawing open for a while, so that a second one started meanwhile would raise
    // `most` to 2.
    await new Promise((resolve) => setTimeout(resolve, 10))
    drawing -= 1
    return { page_images: [] }
  })
  // Turns a rejection into its message, so that `Promise.all` waits for both answers and does not
  // stop at the first failure.
  const read = () => call('workspace_read_presentation', { path: 'a.pptx' }).catch((error) => error.message)
  const refused = 'Native presentation converter returned no page previews'
  expect(await Promise.all([read(), read()])).toEqual([refused, refused])
  expect(most).toBe(1)
  expect(await call('workspace_read_presentation', { path: 'a.ppt' })).toBe('presentation path must end with .pptx')
})
