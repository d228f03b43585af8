import { computed, ref } from 'vue'
import type { FilePreview } from '../../../renderer/workspace-files/file-preview.ts'
import SamplePreview from './SamplePreview.vue'

/** Shows of each file only the name. */
export const samplePreview: FilePreview = {
  view: SamplePreview,
  follow: ({ node }) => ({
    artifact: computed(() => node.value && { name: node.value.name }),
    repository: ref({}),
    loading: ref(false),
    error: ref(''),
    retry: () => {},
  }),
  async openArtifact(entry) {
    const unavailable = () => Promise.reject(new Error('Nobody keeps files here'))
    const repository = { materialize: unavailable, openInFileManager: unavailable, download: unavailable }
    return { entry, repository, dispose: () => {} }
  },
  canShow: () => true,
}
