import { extractText, getDocumentProxy } from 'unpdf'
import { type DocumentText, PAGE_WITHOUT_TEXT } from './document.ts'

export async function pdfText(bytes: Uint8Array): Promise<DocumentText> {
  const document = await getDocumentProxy(bytes, { verbosity: 0 })
  const { text: printed, totalPages } = await extractText(document)
  const pages: string[] = []
  for (const [index, text] of printed.entries()) {
    const page = await document.getPage(index + 1)
    const entries = entriesIn((await page.getAnnotations()) as Annotation[])
    pages.push([text.trim(), ...(entries.length > 0 ? ['[Filled in]', ...entries] : [])].join('\n').trim())
  }
  return {
    text: pages.map((text, index) => `--- Page ${index + 1} ---\n${text || PAGE_WITHOUT_TEXT}\n`).join('\n'),
    extent: `${totalPages} ${totalPages === 1 ? 'page' : 'pages'}`,
  }
}

/** What lies upon a page: fields of a form, and texts that somebody has put there. */
interface Annotation {
  subtype: string
  hidden?: boolean
  password?: boolean
  fieldName?: string
  /** What people see in place of the name. */
  alternativeText?: string
  /** Several where a list allows that. Boxes that aren't ticked say "Off". */
  fieldValue?: string | string[] | null
  options?: { exportValue: string; displayValue: string }[]
  contentsObj?: { str: string }
}

function entriesIn(annotations: readonly Annotation[]): string[] {
  const entries = annotations.flatMap((annotation) => {
    const { subtype, hidden, password, fieldName, alternativeText, fieldValue, options = [], contentsObj } = annotation
    if (hidden || password) return []
    if (subtype === 'FreeText') return contentsObj?.str.trim() || []
    const values = [fieldValue ?? []].flat().filter((value) => value !== '' && value !== 'Off')
    if (subtype !== 'Widget' || values.length === 0) return []
    const shown = values.map((value) => options.find(({ exportValue }) => exportValue === value)?.displayValue ?? value)
    return `${alternativeText || fieldName}: ${shown.join(', ').replaceAll(/\r\n?/g, '\n')}`
  })
  // Buttons of which one can be chosen have one value.
  return [...new Set(entries)]
}
