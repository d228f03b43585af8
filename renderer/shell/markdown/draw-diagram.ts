import { diagramFile } from './diagram-file.ts'
import { renderMermaidDiagram } from './diagram-renderer.ts'
import './code.css'

/** The diagram as a picture for other programs, without any page that shows it. */
export async function drawDiagram(source: string): Promise<string> {
  const block = document.createElement('figure')
  block.inert = true
  block.style.cssText = 'position: fixed; top: -10000px; width: 800px'
  // The markup comes out of a sanitizer.
  block.innerHTML = `<div class="quillstead-diagram__picture">${await renderMermaidDiagram(source)}</div>`
  document.body.append(block)
  try {
    return diagramFile(block.querySelector('svg')!)
  } finally {
    block.remove()
  }
}
