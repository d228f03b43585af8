/*
 * Checks that what is shown keeps up with its file: a new read replaces a broken picture, a new
 * revision loads again, and a failed parse clears the former content. The first two tests mount
 * the picture view through one helper and change its props. The third runs useParsedFile in a bare
 * component, because its watcher and unmount hook belong to one. Addresses of local files come
 * from one counting mock, shared by the tests.
 */
import { mount } from '@vue/test-utils'
import { expect, onTestFinished, test, vi } from 'vitest'
import { defineComponent, nextTick, shallowRef } from 'vue'
import type { ArtifactReadResult } from '../../model/artifact-repository.ts'
import type { PreviewArtifact } from '../../model/preview-artifact.ts'
import type { FileViewProps } from './file-view.ts'
import ImageView from './ImageView.vue'
import { useParsedFile } from './use-parsed-file.ts'

/**
 * Hoisted because vi.mock runs before the other statements of the module, when a plain constant
 * wouldn't be set yet.
 */
const createLocalPreviewUrl = vi.hoisted(() => vi.fn(async () => 'preview:a.png'))
vi.mock(import('../../../shell/bridge/local-files.ts'), async (original) => ({
  ...(await original()),
  createLocalPreviewUrl,
}))

const artifact = { id: 'a', title: 'a.png', path: 'a.png', localPath: '/a.png' } as PreviewArtifact
const readOf = (previewUrl: string) => ({ previewUrl, isBinary: true }) as ArtifactReadResult

/**
 * With null as the read, the picture has to ask the bridge for its address, which the mock counts.
 */
function mountPicture(read: ArtifactReadResult | null) {
  const shown = { mode: 'rendered', text: '', editable: false, saveStatus: null, allowActiveContent: true } as const
  const workspace = { path: '/' } as FileViewProps['workspace']
  const props: FileViewProps = { ...shown, artifact, workspace, read, revision: '1', showStatus: true }
  const picture = mount(ImageView, { props })
  onTestFinished(() => picture.unmount())
  const change = (changed: Partial<FileViewProps>) => picture.setProps(changed as object)
  return { picture, change }
}

test('a picture that was broken shows as soon as it is whole', async () => {
  const { picture, change } = mountPicture(readOf('https://a.example/half.png'))
  await picture.get('img').trigger('error')
  expect(picture.find('img').exists()).toBe(false)
  await change({ read: readOf('https://a.example/whole.png') })
  expect(picture.get('img').attributes('src')).toBe('https://a.example/whole.png')
})

test('a file that is only described anew isn’t loaded again', async () => {
  const { picture, change } = mountPicture(null)
  await vi.waitFor(() => expect(picture.find('img').exists()).toBe(true))
  // A new object with the same fields: a view that compared artifacts by identity would load again
  // and bring the count to 2.
  await change({ artifact: { ...artifact } })
  expect(createLocalPreviewUrl).toHaveBeenCalledTimes(1)
  await change({ revision: '2' })
  expect(createLocalPreviewUrl).toHaveBeenCalledTimes(2)
})

test('a file that can’t be read any more doesn’t show its former content', async () => {
  const read = shallowRef(readOf('whole'))
  let file!: ReturnType<typeof useParsedFile<string>>
  const host = defineComponent({
    setup() {
      file = useParsedFile(
        () => read.value,
        async ({ previewUrl }) => {
          if (previewUrl === 'half') throw new Error('damaged')
          return previewUrl!
        },
      )
      return () => null
    },
  })
  const view = mount(host)
  onTestFinished(() => view.unmount())
  await vi.waitFor(() => expect(file.parsed.value).toBe('whole'))
  read.value = readOf('half')
  await nextTick()
  // Compared as a pair, so that the wait ends only when the content is gone and the message is
  // there at the same time.
  await vi.waitFor(() => expect([file.parsed.value, file.failure.value]).toEqual([undefined, 'damaged']))
  read.value = readOf('whole again')
  await vi.waitFor(() => expect([file.parsed.value, file.failure.value]).toEqual(['whole again', '']))
})
