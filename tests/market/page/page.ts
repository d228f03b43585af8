import { type Scene, showScenes } from '../../kit-gallery/page/show-scenes.ts'
import MarketWindow from './MarketWindow.vue'

await showScenes(import.meta.glob<Scene>('./scenes/*.ts', { eager: true, import: 'default' }), MarketWindow)
