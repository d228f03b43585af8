import { documentKindOf } from '../../attachments/document.ts'
import type { KeptTexts } from '../../files/kept-texts.ts'
import { textIn } from '../../files/text-file.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'

/** What there is to read in a file, whether it is a text or a document. */
export async function readText(bytes: Buffer, name: string, texts: KeptTexts, signal: AbortSignal): Promise<string> {
  const kind = documentKindOf(name)
  const document = kind ? await texts.document(bytes, kind, signal) : { text: textIn(bytes) }
  if ('error' in document) throw new ToolFailure(`${name}: ${document.error}`)
  if (document.text === null) throw new ToolFailure(`${name} is no text`)
  return document.text
}
