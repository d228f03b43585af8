import { createPinia } from 'pinia'
import { createApp } from 'vue'
import { showByAddress } from '../../kit-gallery/page/show-by-address.ts'
import ArtifactPreviewPage from './ArtifactPreviewPage.vue'

// ?file=letter.md shows that one of samples.ts, ?theme=night another theme, ?lang=zh Chinese.
await showByAddress(() => createApp(ArtifactPreviewPage).use(createPinia()))
