/*
 * Hands the default export of each module in ./scenes to the gallery, framed by the sample window.
 */
import SampleWindow from '../../kit-gallery/page/SampleWindow.vue'
import { type Scene, showScenes } from '../../kit-gallery/page/show-scenes.ts'

await showScenes(import.meta.glob<Scene>('./scenes/*.ts', { eager: true, import: 'default' }), SampleWindow)
