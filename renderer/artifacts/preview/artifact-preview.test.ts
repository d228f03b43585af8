import { shallowMount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { expect, onTestFinished, test } from 'vitest'
import type { ArtifactReadResult } from '../model/artifact-repository.ts'
import type { PreviewArtifact } from '../model/preview-artifact.ts'
import ArtifactDocument from './ArtifactDocument.vue'
import QuillsteadArtifactPreview from './QuillsteadArtifactPreview.vue'

test('what the host has read already is only taken for the first file', async () => {
  const artifactOf = (id: string) => ({ id, title: id, path: id, workspaceId: 'w', mimeType: '' }) as PreviewArtifact
  const initialRead = { textContent: 'of the first file' } as ArtifactReadResult
  const preview = shallowMount(QuillsteadArtifactPreview, {
    props: { artifact: artifactOf('a.txt'), workspace: { id: 'w', path: '/' } as never, repository: {}, initialRead },
    global: { plugins: [createPinia()] },
  })
  onTestFinished(() => preview.unmount())
  const propsOfCurrent = () => preview.findAllComponents(ArtifactDocument).at(-1)?.props() as object
  expect(propsOfCurrent()).toMatchObject({ artifact: { id: 'a.txt' }, initialRead })
  await preview.setProps({ artifact: artifactOf('b.txt') } as object)
  expect(propsOfCurrent()).toMatchObject({ artifact: { id: 'b.txt' }, initialRead: undefined })
})
