/** Presentations as the player gets them. */
export interface DeckScenes {
  version: typeof SCENES_VERSION
  pages: ScenePage[]
}

export const SCENES_VERSION = 'quillstead-deck-scenes/1'

export interface ScenePage {
  id: string
  width: number
  height: number
  /** Whole drawings of the page's size without texts, from the bottom to the top. */
  layers: string[]
  /** What is not there at first. */
  hidden: number[]
  steps: SceneStep[]
}

export interface SceneStep {
  /** Happens when the page comes, and not with a click. */
  isAutomatic: boolean
  effects: SceneEffect[]
}

export interface SceneEffect {
  layer: number
  isShown: boolean
  /** In milliseconds from the beginning of the step. Without a duration it happens at once. */
  start: number
  duration: number
}

/** Stands where a layer names a picture of the presentation. */
export function pictureAddress(path: string): string {
  return PICTURE_ADDRESS + path.split('/').map(encodeURIComponent).join('/')
}

/** The path again; nothing for any other address. */
export function picturePath(address: string): string | undefined {
  return address.startsWith(PICTURE_ADDRESS) ? decodeURIComponent(address.slice(PICTURE_ADDRESS.length)) : undefined
}

const PICTURE_ADDRESS = 'https://deck.invalid/'
