import type { Mermaid } from 'mermaid'
import { measureDiagram } from './diagram-size.ts'

/** Whether the language of a code block says that it describes a diagram. */
export function isDiagramLanguage(language: string): boolean {
  return ['mermaid', 'mmd'].includes(language.trim().toLowerCase())
}

/** The diagram as markup that loads and opens nothing. The code for it is loaded with the first diagram. */
export async function renderMermaidDiagram(source: string): Promise<string> {
  const { mermaid, purify } = await loadRenderer()
  const { svg } = await mermaid.render(`diagram-${crypto.randomUUID()}`, source)
  const drawing = purify.sanitize(svg, {
    USE_PROFILES: { svg: true, svgFilters: true },
    FORBID_TAGS: ['foreignObject', 'a', 'image', 'feImage', 'style'],
    RETURN_DOM_FRAGMENT: true,
  })
  const picture = drawing?.querySelector('svg')
  if (picture) measureDiagram(picture)
  return picture?.outerHTML ?? ''
}

interface DiagramRenderer {
  mermaid: Mermaid
  purify: typeof import('dompurify').default
}

let renderer: Promise<DiagramRenderer> | undefined

function loadRenderer(): Promise<DiagramRenderer> {
  if (renderer) return renderer
  const loading = startRenderer()
  renderer = loading
  // The next diagram tries again.
  loading.catch(() => (renderer = undefined))
  return loading
}

async function startRenderer(): Promise<DiagramRenderer> {
  const [{ default: mermaid }, { default: purify }] = await Promise.all([import('mermaid'), import('dompurify')])
  // Labels are never HTML, whatever a diagram asks for.
  mermaid.initialize({ startOnLoad: false, securityLevel: 'strict', suppressErrorRendering: true })
  return { mermaid, purify }
}
