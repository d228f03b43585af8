export type { Scene } from '../../kit-gallery/page/show-scenes.ts'
