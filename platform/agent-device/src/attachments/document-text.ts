import type { DocumentKind, DocumentText } from './document.ts'
import { pdfText } from './pdf-text.ts'
import { sheetText } from './sheet-text.ts'
import { slideText } from './slide-text.ts'
import { whyUnreadable } from './unreadable.ts'
import { wordText } from './word-text.ts'

const READERS: Record<DocumentKind, (bytes: Uint8Array) => Promise<DocumentText> | DocumentText> = {
  pdf: pdfText,
  word: wordText,
  sheet: sheetText,
  slides: slideText,
}

/** More than people write in a lifetime. */
const MAX_TEXT = 16 * 1024 * 1024

/** Fails with a sentence that the user and the model may read. */
export async function documentText(bytes: Uint8Array, kind: DocumentKind): Promise<DocumentText> {
  try {
    const { text, extent } = await READERS[kind](bytes)
    return { text: text.length > MAX_TEXT ? `${text.slice(0, MAX_TEXT)}\n[The rest is left out]` : text, extent }
  } catch (error) {
    throw new Error(whyUnreadable(error), { cause: error })
  }
}
