import type { Panel, PanelAnswer } from '../in-page/wire.ts'
import type { PageDocument } from './page-link.ts'

export interface OpenPanel {
  /** Draws it anew, unless it has been closed. */
  show(panel: Panel): void
  close(): void
}

/** What is drawn over a page. It outlives the page's documents: each new one shows it again. */
export interface Panels {
  open(panel: Panel, answered: (answer: PanelAnswer) => void): OpenPanel
  drawAll(): void
  answered(id: number, answer: PanelAnswer): void
}

export function createPanels(currentDocument: () => PageDocument | null): Panels {
  const open = new Map<number, { panel: Panel; answered: (answer: PanelAnswer) => void }>()
  let lastId = 0

  return {
    open(panel, answered) {
      const id = ++lastId
      const draw = (next: Panel) => {
        open.set(id, { panel: next, answered })
        currentDocument()?.post(['panel', id, next])
      }
      draw(panel)
      return {
        show(next) {
          if (open.has(id)) draw(next)
        },
        close() {
          if (open.delete(id)) currentDocument()?.post(['panel', id, null])
        },
      }
    },
    drawAll() {
      for (const [id, { panel }] of open) currentDocument()?.post(['panel', id, panel])
    },
    answered: (id, answer) => open.get(id)?.answered(answer),
  }
}
