import type { NoticePanel, PanelAnswer } from '../wire.ts'
import { create, type Layer } from './panel-layer.ts'
import { panelTexts } from './panel-texts.ts'

/** A card at the top, in the middle, where it covers neither a form nor what is being written. */
export function drawNotice(layer: Layer, panel: NoticePanel, tell: (answer: PanelAnswer) => void): void {
  const { title, text, isCode, state } = panel
  const texts = panelTexts()
  const button = (label: string, answer: PanelAnswer) =>
    create('button', { textContent: label, onclick: () => tell(answer) })

  if (state === 'folded') {
    const mark = button(`${title} · ${texts.showAgain}`, { unfold: true })
    mark.className = 'surface card'
    return layer.show(STYLE, mark)
  }
  const copy = { open: texts.copy, copied: texts.copied, 'not-copied': texts.notCopied }[state]
  const notice = create(
    'section',
    { className: `surface card ${isCode ? 'code' : ''}`, role: 'status' },
    create('h1', { textContent: title }),
    create('p', { textContent: text }),
    create('footer', {}, button(copy, { copy: true }), button(texts.close, { dismissed: true })),
  )
  notice.onkeydown = ({ key }) => {
    if (key === 'Escape') tell({ dismissed: true })
  }
  layer.show(STYLE, notice)
}

// The page could read a selection, so there is none: the text is copied by the shell. A code never scrolls, though the
// system's Chinese letters are taller than its line.
const STYLE = `
:host { pointer-events: none !important; }
.card {
  position: absolute; top: 16px; inset-inline: 0; width: fit-content; max-width: min(400px, 100vw - 32px);
  margin-inline: auto; pointer-events: auto; user-select: none;
}
section { width: 400px; padding: 14px 16px; display: grid; gap: 6px 12px; }
h1 { margin: 0; font-size: 13px; font-weight: 600; overflow-wrap: anywhere; }
p { margin: 0; white-space: pre-wrap; overflow-wrap: anywhere; max-height: 50vh; overflow: auto; }
footer { display: flex; justify-content: flex-end; gap: 8px; }
footer button { min-width: 70px; }
.code { width: auto; min-width: 300px; grid-template-columns: 1fr auto; align-items: center; }
.code h1 { grid-column: 1 / -1; }
.code p { overflow: visible; font-size: 26px; font-weight: 600; line-height: 1.2; letter-spacing: 0.12em; font-variant-numeric: tabular-nums; }
`
