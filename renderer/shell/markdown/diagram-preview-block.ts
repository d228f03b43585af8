import { nextTick } from 'vue'
import { translate } from '../text/translate.ts'
import { isDiagramLanguage, renderMermaidDiagram } from './diagram-renderer.ts'

/**
 * What the editor shows below a code block that describes a diagram: a placeholder at once, and the diagram through
 * `apply`. Below other code there is nothing.
 */
export function createDiagramPreviewBlock(
  language: string,
  source: string,
  apply: (markup: string) => void,
): HTMLElement | undefined {
  if (!isDiagramLanguage(language)) return undefined
  const placeholder = document.createElement('div')
  placeholder.id = `document-preview-${crypto.randomUUID()}`
  placeholder.contentEditable = 'false'
  placeholder.ariaLabel = translate('desktop.shared.markdown.diagram.preview')
  placeholder.textContent = translate('desktop.shared.markdown.diagram.rendering')
  setTimeout(() => void showDiagram(placeholder.id, source, apply), DELAY_MS)
  return placeholder
}

const DELAY_MS = 180

/** The editor may show a copy of the placeholder, so only its id tells whether it is still there. */
async function showDiagram(id: string, source: string, apply: (markup: string) => void): Promise<void> {
  if (!document.getElementById(id)) return
  const markup = await renderMermaidDiagram(source).catch(() => translate('desktop.shared.markdown.diagram.failed'))
  await nextTick()
  if (document.getElementById(id)) apply(markup)
}
