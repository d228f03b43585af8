import { extractText, getDocumentProxy } from 'unpdf'
import { type DocumentText, NoText } from './document.ts'

export async function pdfText(bytes: Uint8Array): Promise<DocumentText> {
  const document = await getDocumentProxy(bytes, { verbosity: 0 })
  const { text: pages, totalPages } = await extractText(document)
  if (pages.every((text) => text.trim() === '')) throw new NoText()
  return {
    text: pages.map((text, index) => `--- Page ${index + 1} ---\n${text.trim()}\n`).join('\n'),
    extent: `${totalPages} ${totalPages === 1 ? 'page' : 'pages'}`,
  }
}
