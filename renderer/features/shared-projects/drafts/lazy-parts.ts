import { defineAsyncComponent } from 'vue'
import { createLazyPreviewComponent } from '../../../artifacts/editors/lazy-preview-component.ts'

/** One for all screens: once loaded, the next screen has it at once, for whoever is just writing in it. */
export const LazyFileDraftPanel = defineAsyncComponent(() => import('./SharedProjectFileDraftPanel.vue'))

export const LazySourceEditor = createLazyPreviewComponent(
  'DraftSourceEditor',
  () => import('../../../artifacts/editors/QuillsteadSourceEditor.vue'),
)
