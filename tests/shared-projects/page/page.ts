/*
 * Draws the scenes from the folder beside it, each inside a sample window with its rail switched
 * on.
 */
import { type FunctionalComponent, h } from 'vue'
import SampleWindow from '../../kit-gallery/page/SampleWindow.vue'
import { type Scene, showScenes } from '../../kit-gallery/page/show-scenes.ts'

const ProjectWindow: FunctionalComponent = (_, { slots }) => h(SampleWindow, { rail: true }, slots)

await showScenes(import.meta.glob<Scene>('./scenes/*.ts', { eager: true, import: 'default' }), ProjectWindow)
