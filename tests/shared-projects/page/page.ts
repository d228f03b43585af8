import { type Scene, showScenes } from '../../kit-gallery/page/show-scenes.ts'
import ProjectWindow from './ProjectWindow.vue'

await showScenes(import.meta.glob<Scene>('./scenes/*.ts', { eager: true, import: 'default' }), ProjectWindow)
