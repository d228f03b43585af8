import type { Rect } from '../../../../shell/host/known-to-pages.ts'
import { VIEW_CHANGE, type IsolatedGlobal, type ViewChange, type ViewInput } from '../wire.ts'
import { drawDialog } from './view-dialog.ts'
import { passOnKeys } from './view-keys.ts'
import { passOnPointer } from './view-pointer.ts'
import { readPieces } from './view-stream.ts'

/**
 * Draws a website over its place in the page, from pictures that come without end from `url`, and passes on what the
 * user does there. It stands in the isolated world: the page can't look inside. With the stream it goes away.
 */
export function openViewSurface(id: number, url: string, place: Rect): void {
  const { tellHost } = globalThis as unknown as IsolatedGlobal
  const tell = (input: ViewInput) => tellHost(['view', id, input])
  const element = document.createElement('div')
  const root = element.attachShadow({ mode: 'closed' })
  const canvas = document.createElement('canvas')
  const keys = passOnKeys(tell)
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(STYLE)
  root.adoptedStyleSheets = [sheet]
  root.append(canvas, keys.field)
  document.body.append(element)
  passOnPointer(canvas, tell, keys.focus)
  const draw = createPainter(canvas)
  let dialog: HTMLElement | null = null

  function change({ place, cursor, title, dialog: question }: ViewChange): void {
    if (place) moveTo(place)
    if (cursor) canvas.style.cursor = cursor
    if (title !== undefined) keys.field.ariaLabel = title
    if (question === undefined) return
    dialog?.remove()
    dialog = question && drawDialog(question, tell)
    if (dialog) {
      root.append(dialog)
      dialog.querySelector<HTMLElement>('input, .primary')?.focus()
      // Whoever has another answer writes it over the proposed one.
      dialog.querySelector('input')?.select()
    } else if (root.activeElement || document.activeElement === document.body) {
      keys.focus()
    }
  }

  /** An anchor of the page's own leads exactly, while messages about its place come a frame later. */
  function moveTo({ x, y, width, height }: Rect): void {
    const { style } = element
    const follow = (side: string, length: number) => `round(anchor(${ANCHOR} ${side}, ${length}px), 1px)`
    style.inset = `${y}px auto auto ${x}px`
    style.inset = `${follow('top', y)} auto auto ${follow('left', x)}`
    style.width = `${width}px`
    style.width = `round(anchor-size(${ANCHOR} width, ${width}px), 1px)`
    style.height = `${height}px`
    style.height = `round(anchor-size(${ANCHOR} height, ${height}px), 1px)`
  }

  async function follow(): Promise<void> {
    const response = await fetch(url)
    for await (const { kind, bytes } of readPieces(response.body!)) {
      if (kind === VIEW_CHANGE) change(JSON.parse(new TextDecoder().decode(bytes)) as ViewChange)
      else draw(bytes)
    }
  }

  moveTo(place)
  follow()
    // Its end may come as a broken connection too, when the shell has gone.
    .catch(() => {})
    .finally(() => element.remove())
}

/** Draws the newest picture. Those that come while one is being decoded are dropped but for the last. */
function createPainter(canvas: HTMLCanvasElement): (picture: Uint8Array<ArrayBuffer>) => void {
  const context = canvas.getContext('2d')!
  let next: Uint8Array<ArrayBuffer> | null = null
  let isDrawing = false

  async function drawAll(): Promise<void> {
    isDrawing = true
    for (let picture = next; picture; picture = next) {
      next = null
      const image = await createImageBitmap(new Blob([picture], { type: 'image/jpeg' }))
      if (canvas.width !== image.width) canvas.width = image.width
      if (canvas.height !== image.height) canvas.height = image.height
      context.drawImage(image, 0, 0)
      image.close()
    }
  }

  return (picture) => {
    next = picture
    if (!isDrawing)
      drawAll()
        .catch(reportError)
        .finally(() => void (isDrawing = false))
  }
}

const ANCHOR = '--website'

/** Above what lies beside the conversation, below dialogs and menus. */
const STYLE = `
:host {
  all: initial; position: fixed; overflow: hidden; contain: strict; z-index: calc(var(--ds-z-drawer, 20) + 1);
}
canvas { display: block; inline-size: 100%; block-size: 100%; touch-action: none; }
textarea {
  position: absolute; inset: 0 auto auto 0; inline-size: 1px; block-size: 1em; padding: 0; border: 0; outline: none;
  opacity: 0; resize: none; pointer-events: none;
}
.veil { position: absolute; inset: 0; display: grid; place-items: start center; padding: 16px; background: rgb(0 0 0 / 0.2); }
form {
  box-sizing: border-box; inline-size: min(420px, 100%); padding: 16px; display: grid; gap: 12px; border-radius: 10px;
  font: 13px/1.5 system-ui, 'Noto Sans CJK SC', sans-serif; color: light-dark(#172424, #e8e8e2);
  background: light-dark(#ffffff, #222c2e); box-shadow: 0 12px 40px rgb(0 0 0 / 0.22);
}
p { margin: 0; max-block-size: 40vh; overflow: auto; white-space: pre-wrap; overflow-wrap: anywhere; }
label { display: grid; gap: 4px; }
footer { display: flex; justify-content: flex-end; gap: 8px; }
input, button {
  font: inherit; color: inherit; padding: 5px 14px; border: 1px solid light-dark(#d6dad6, #454f51); border-radius: 7px;
  background: transparent;
}
.primary { border-color: transparent; background: light-dark(#13594d, #82d0b7); color: light-dark(#ffffff, #0b1918); }
:focus-visible { outline: 2px solid light-dark(#13594d, #82d0b7); outline-offset: 1px; }
`
