import type { Window } from './chat-window.ts'

/** Of the picture itself, once it is there. */
export function widthOf({ page }: Window, selector: string): Promise<number> {
  return page.evaluate(`document.querySelector(${JSON.stringify(selector)})?.naturalWidth ?? 0`)
}

/** How many a canvas shows: an empty slide has one, and what isn't drawn yet has none. */
export function coloursOf({ page }: Window, selector: string): Promise<number> {
  return page.evaluate(`(() => {
    const canvas = document.querySelector(${JSON.stringify(selector)})
    const { data } = canvas.getContext('2d').getImageData(0, 0, canvas.width, canvas.height)
    return data[3] && new Set(new Uint32Array(data.buffer)).size
  })()`)
}
