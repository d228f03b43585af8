/*
 * Tests the helpers of the panels without mounting a component. Functions that only make texts,
 * names or paths are called directly; the two composables run in effect scopes that are stopped
 * when the test ends. Their reads are promises settled by hand, so a test decides which answer
 * comes first and can look at the state in between.
 */
import { effectScope, nextTick, ref } from 'vue'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { ActivityEvent } from '../../conversation/projections/activity-detail.ts'
import { setInterfaceLocale } from '../../shell/text/i18n.ts'
import type { ResolvedArtifact } from '../../workspace-files/file-preview.ts'
import type { ConversationPreviewImage, SurfaceInput } from '../surfaces/surface-types.ts'
import { activityEventText } from './activity-texts.ts'
import { imageFileName, listPreviewImages, localImagePath } from './preview-images.ts'
import { subagentColors, subagentInitials } from './subagent-badge.ts'
import { useLocalImages } from './use-local-images.ts'
import { useResolvedArtifact } from './use-resolved-artifact.ts'

// The bridge stubbed by one test must not be there for the next.
beforeEach(() => {
  vi.unstubAllGlobals()
})

test('a badge shows the beginning of a name', () => {
  // Among these are an emoji made of several code points, which must stay whole, and an empty
  // name, which falls back to 'AI'.
  const names = ['Subagent 3fa2', 'Research Assistant', 'Nova', '', '👩‍🚀 Ada', '林晚']
  expect(names.map((participantName) => subagentInitials({ participantName }))).toEqual([
    '3F',
    'RA',
    'No',
    'AI',
    '👩‍🚀A',
    '林晚',
  ])
  // Known values of the hash: "a" is 0xe40c292c.
  expect(subagentColors({ participantId: 'a', id: '' }).backgroundColor).toBe('hsl(276 42% 88%)')
})

test('what a helper has done is told as in the conversation, and not by the keys of tools', async () => {
  await setInterfaceLocale('en-US')
  const key = 'device.terminal.exec@2'
  // The event's text is the key of the tool, so the key would show if the text were preferred to
  // the tool.
  const step = { kind: 'tool', text: key, tool: { toolCallId: 'a', name: key, arguments: { command: 'ls' } } }
  const events = [step, { kind: 'message', text: 'Two files' }, { kind: 'message', text: '', status: 'streaming' }]
  // The status given here comes before the spread, so the third event keeps its own: it has no
  // text, is streaming, and reads 'Running'.
  const texts = events.map((event) => activityEventText({ status: 'completed', ...event } as ActivityEvent))
  expect(texts).toEqual(['Run command · ls', 'Two files', 'Running'])
})

test('images are completed, and named by what they are', () => {
  const input = (images: unknown) => ({ input: { payload: { images } } as SurfaceInput, conversationId: 'c' })
  // The first image has no address and is dropped, but its place still counts: the second has
  // order 1, and the third is called surface-image-2.
  const images = listPreviewImages(
    input([{}, { id: 'a', src: ' https://x.example/a.png ' }, { localPath: 'C:\\b\\c.jpg' }]),
  )
  expect(images).toMatchObject([
    { id: 'a', src: 'https://x.example/a.png', title: 'a.png', alt: 'a.png', messageId: 'c', order: 1 },
    { id: 'surface-image-2', src: 'C:\\b\\c.jpg', title: 'c.jpg' },
  ])
  // Without any images the artifact takes their place. Its bare name is no address that the page
  // can show, so it is given as a local path too.
  const artifact = { id: 'p', name: 'plan.png', mediaType: 'image/png' } as Parameters<typeof listPreviewImages>[1]
  expect(listPreviewImages(input(undefined), artifact)).toMatchObject([{ id: 'p', localPath: 'plan.png' }])

  // The first two can be shown by the page and give an empty path. File addresses are decoded, and
  // only one with a drive letter loses its leading slash.
  const paths = [
    'HTTPS://x/a',
    'quillstead-attachment://a',
    '/home/a b.png',
    'file:///home/a%20b.png',
    'file:///C:/a.png',
  ]
  expect(paths.map((src) => localImagePath({ src }))).toEqual(['', '', '/home/a b.png', '/home/a b.png', 'C:/a.png'])

  // An ending in the title wins. Otherwise the address decides: the query is ignored, so
  // 'a.JPEG?b=c.gif' gives jpg, and a blob address without an ending gives png.
  const nameOf = (title: string, address: string) => imageFileName({ title, alt: '' }, address)
  expect([
    nameOf('a/b:c', 'data:image/png;base64,'),
    nameOf('photo.jpeg', ''),
    nameOf('', 'data:image/svg+xml;base64,'),
    nameOf('x', 'https://x.example/a.JPEG?b=c.gif'),
    nameOf('x', 'blob:https://x.example/1'),
  ]).toEqual(['a-b-c.png', 'photo.jpeg', 'quillstead-image.svg', 'x.jpg', 'x.png'])
})

test('files are read a few at a time, the one to be seen first, and unchanged ones only once', async () => {
  // Keeps the resolver of each read by path, in the order in which the reads began.
  const reads = new Map<string, (answer: object) => void>()
  const invokeResult = vi.fn((_command: string, { filePath }: { filePath: string }) => {
    return new Promise((resolve) => reads.set(filePath, resolve))
  })
  vi.stubGlobal('__QUILLSTEAD_DESKTOP__', { invokeResult })
  const image = (id: string): ConversationPreviewImage => ({
    id,
    src: `/${id}.png`,
    title: id,
    alt: id,
    source: 'artifact',
    messageId: 'c',
    messageRole: 'assistant',
    order: 0,
  })
  const images = ref(['a', 'b', 'c', 'd', 'e', 'f'].map(image))
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const local = scope.run(() =>
    useLocalImages(
      () => images.value,
      () => '',
    ),
  )!

  // All six are asked for at once, but only four reads begin. The last one is marked as the one to
  // be seen, so it goes ahead of 'e' when '/a.png' is done.
  const loads = images.value.map((one) => local.load(one, one.id === 'f'))
  await vi.waitFor(() => expect([...reads.keys()]).toEqual(['/a.png', '/b.png', '/c.png', '/d.png']))
  // Spaces around the content are removed, and an empty type becomes image/png.
  reads.get('/a.png')!({ mimeType: '', base64Content: ' QQ== ' })
  expect(await loads[0]).toBe('data:image/png;base64,QQ==')
  await vi.waitFor(() => expect([...reads.keys()].at(-1)).toBe('/f.png'))
  reads.get('/b.png')!({ mimeType: 'image/gif', base64Content: '' })
  expect(await loads[1]).toBe('')
  expect(local.errorOf(image('b'))).not.toBe('')

  // 'a' is a new object with the same values, so its content is kept and nothing is read again.
  // 'b' has a new address, so its former error no longer holds.
  images.value = [image('a'), { ...image('b'), src: '/new.png' }]
  await nextTick()
  const count = invokeResult.mock.calls.length
  expect(await local.load(images.value[0]!)).toBe('data:image/png;base64,QQ==')
  expect(invokeResult).toHaveBeenCalledTimes(count)
  expect(local.errorOf(images.value[1]!)).toBe('')
})

test('of two artifacts only the one asked for last shows, and a newer version takes the place of its former one', async () => {
  const artifactId = ref<string | undefined>('a')
  const revision = ref(0)
  const answers = new Map<string, PromiseWithResolvers<ResolvedArtifact>>()
  const answer = (id: string, title: string) =>
    answers.get(id)!.resolve({ artifact: { id, title } } as ResolvedArtifact)
  const scope = effectScope()
  onTestFinished(() => scope.stop())
  const { shown, isLoading, failure } = scope.run(() =>
    useResolvedArtifact({
      conversationId: () => 'c',
      artifactId: () => artifactId.value,
      revision: () => revision.value,
      // Each call puts a new promise under its id, so the answer to a newer revision is separate
      // from the former one.
      resolve: (id) => answers.set(id, Promise.withResolvers()).get(id)!.promise,
    }),
  )!

  // The spaces are gone by the time `resolve` is called, or no answer would be found under 'b'.
  artifactId.value = ' b '
  await nextTick()
  answer('b', 'Second')
  // The former artifact answers last and must not replace the one that is wanted now.
  answer('a', 'First')
  await vi.waitFor(() => expect(shown.value?.artifact.title).toBe('Second'))

  revision.value++
  await nextTick()
  // While the new version loads, the old one stays in view.
  expect([shown.value?.artifact.title, isLoading.value]).toEqual(['Second', true])
  answer('b', 'Second, again')
  await vi.waitFor(() => expect(shown.value?.artifact.title).toBe('Second, again'))

  artifactId.value = undefined
  await nextTick()
  expect(shown.value).toBeUndefined()
  expect(failure.value).not.toBe('')
})
