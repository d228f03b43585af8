import { mount } from '@vue/test-utils'
import { expect, onTestFinished, test, vi } from 'vitest'
import { shallowRef } from 'vue'
import type { ArtifactRepository } from '../model/artifact-repository.ts'
import type { ArtifactShareState, PreviewArtifact } from '../model/preview-artifact.ts'
import { useArtifactShare } from './use-artifact-share.ts'

test('a link that comes when another file shows isn’t taken for the link of that one', async () => {
  const artifact = shallowRef({ id: 'first' } as PreviewArtifact)
  const made = Promise.withResolvers<ArtifactShareState>()
  const shareOf = (id: string) => ({ shareId: id, url: `https://a.example/${id}` }) as ArtifactShareState
  const repository = {
    share: () => made.promise,
    getShareState: async ({ artifact: { id } }) => (id === 'second' ? shareOf(id) : null),
  } as ArtifactRepository
  let sharing!: ReturnType<typeof useArtifactShare>
  const view = mount({
    setup() {
      const file = () => ({ artifact: artifact.value, workspace: {} as never, repository })
      sharing = useArtifactShare({ file, canShare: () => true, save: async () => {}, onUpdated: () => {} })
      return () => null
    },
  })
  onTestFinished(() => view.unmount())

  const shared = sharing.share()
  artifact.value = { id: 'second' } as PreviewArtifact
  made.resolve(shareOf('first'))
  await shared
  await vi.waitFor(() => expect(sharing.state.value?.shareId).toBe('second'))
})
