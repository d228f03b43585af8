import { computed, ref } from 'vue'
import { previewArtifactFromWorkspaceFile } from '../../../renderer/artifacts/model/preview-artifact.ts'
import { openFileOfEntry, type OpenFile } from '../../../renderer/workspace-files/open-files.ts'
import type { FilePreview } from '../../../renderer/workspace-files/file-preview.ts'
import SamplePreview from './SamplePreview.vue'

/** Shows of each file only the name. */
export const samplePreview: FilePreview = {
  view: SamplePreview,
  follow: ({ node }) => ({
    artifact: computed(() => node.value && describe(node.value)),
    repository: ref({}),
    loading: ref(false),
    error: ref(''),
    retry: () => {},
  }),
  async openArtifact(entry) {
    const unavailable = () => Promise.reject(new Error('Nobody keeps files here'))
    const repository = { materialize: unavailable, openInFileManager: unavailable, download: unavailable }
    return { entry: describe(openFileOfEntry(entry)), repository, dispose: () => {} }
  },
  moveText: async () => {},
  canShow: () => true,
}

function describe(file: OpenFile) {
  return previewArtifactFromWorkspaceFile({ ...file, queryFile: undefined }, { id: 'sample' })
}
