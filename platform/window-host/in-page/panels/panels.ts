import type { Panel, PanelAnswer } from '../wire.ts'
import { drawMenu } from './menu-panel.ts'
import { drawNotice } from './notice-panel.ts'
import { openLayer, type Layer } from './panel-layer.ts'
import { drawPathQuestion } from './path-panel.ts'

/** Draws a panel over the page, or takes it away. */
export type DrawPanel = (id: number, panel: Panel | null) => void

export function createPanels(answer: (id: number, answer: PanelAnswer) => void): DrawPanel {
  const open = new Map<number, Layer>()

  function close(id: number): void {
    open.get(id)?.close()
    open.delete(id)
  }

  function draw(id: number, panel: Panel | null): void {
    if (!panel) return close(id)
    const layer = open.get(id) ?? openLayer({ isModal: panel.kind !== 'notice' })
    open.set(id, layer)
    const tell = (text: PanelAnswer) => answer(id, text)
    if (panel.kind === 'menu') {
      drawMenu(layer, panel, (text) => {
        // The chosen item may be meant for what has the keyboard otherwise.
        close(id)
        tell(text)
      })
    }
    if (panel.kind === 'notice') drawNotice(layer, panel, tell)
    if (panel.kind === 'path') drawPathQuestion(layer, panel, tell)
  }

  return (id, panel) => whenThereIsBody(() => draw(id, panel))
}

/** The shell sends panels as soon as a document begins, when nothing of it may stand yet. Their order stays. */
function whenThereIsBody(run: () => void): void {
  if (document.body) return run()
  const watch = new MutationObserver(() => {
    if (!document.body) return
    watch.disconnect()
    run()
  })
  watch.observe(document, { childList: true, subtree: true })
}
