import type { NoticePanel, PanelAnswer } from '../wire.ts'
import { create, type Layer } from './panel-layer.ts'

export function drawNotice(layer: Layer, { title, text }: NoticePanel, tell: (answer: PanelAnswer) => void): void {
  const close = create('button', { className: 'primary', textContent: 'OK', onclick: () => tell({ dismissed: true }) })
  const copy = create('button', { textContent: 'Copy', onclick: () => tell({ copy: true }) })
  const notice = create(
    'section',
    { className: 'surface', role: 'alertdialog', ariaLabel: title },
    create('h1', { textContent: title }),
    create('p', { textContent: text, className: text.length <= MAX_CODE ? 'code' : '' }),
    create('footer', {}, copy, close),
  )
  notice.onkeydown = ({ key }) => {
    if (key === 'Escape') tell({ dismissed: true })
  }
  layer.show(STYLE, create('div', { className: 'veil' }, notice))
  close.focus()
}

/** So short a text is to be typed somewhere. */
const MAX_CODE = 12

// The page could read a selection, so there is none: the text is copied by the shell.
const STYLE = `
section { width: min(420px, 90vw); padding: 20px 22px 16px; user-select: none; }
h1 { margin: 0 0 8px; font-size: 15px; font-weight: 600; }
p { margin: 0 0 18px; white-space: pre-wrap; overflow-wrap: anywhere; max-height: 50vh; overflow: auto; }
p.code { font-size: 30px; font-weight: 600; line-height: 1.3; letter-spacing: 0.14em; }
footer { display: flex; justify-content: flex-end; gap: 8px; }
`
