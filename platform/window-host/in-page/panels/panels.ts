import type { Panel, PanelAnswer } from '../wire.ts'
import { drawMenu } from './menu-panel.ts'
import { drawNotice } from './notice-panel.ts'
import { openLayer, type Layer } from './panel-layer.ts'
import { drawPathQuestion } from './path-panel.ts'

/** Answers how to draw a panel over the page, or to take it away. */
export function createPanels(answer: (id: number, answer: PanelAnswer) => void): (id: number, panel: Panel | null) => void {
  const open = new Map<number, Layer>()

  return (id, panel) => {
    if (!panel) {
      open.get(id)?.close()
      open.delete(id)
      return
    }
    const layer = open.get(id) ?? openLayer()
    open.set(id, layer)
    const tell = (text: PanelAnswer) => answer(id, text)
    if (panel.kind === 'menu') drawMenu(layer, panel, tell)
    if (panel.kind === 'notice') drawNotice(layer, panel, tell)
    if (panel.kind === 'path') drawPathQuestion(layer, panel, tell)
  }
}
