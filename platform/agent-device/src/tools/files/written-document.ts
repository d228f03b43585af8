import path from 'node:path'
import type { DocumentWriter, WritableKind, Written } from '../../documents/document-writer.ts'
import type { KeptTexts } from '../../files/kept-texts.ts'
import { isText, isThere, type WholeFile } from '../../files/text-file.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import type { Place, Workplace } from '../../tool-contract/workplace.ts'
import { type Difference, differenceOf } from './difference.ts'
import { replaceFile, type WrittenFile } from './replace-file.ts'

export interface DocumentTools {
  texts: KeptTexts
  writer: DocumentWriter
}

export interface WrittenDocument extends WrittenFile, Difference {
  /** For the model. */
  remarks?: readonly string[]
}

/** Told to models with each tool that writes. */
export const HOW_TO_WRITE_DOCUMENTS =
  'For .docx write Markdown; for .xlsx Markdown tables below headings, with numbers as 1200.50, and formulas. ' +
  '![](plan.png) shows a picture there, and in .xlsx ![](sales.csv) stands for the rows of that file.'

/** Of what somebody changes in an office program at the same time, one half would be lost. */
export async function requireClosed({ real, shown }: Place): Promise<void> {
  const name = path.basename(real)
  const marks = [`.~lock.${name}#`, ...[0, 1, 2].map((length) => `~$${name.slice(length)}`)]
  for (const mark of marks) {
    if (!(await isThere(path.join(path.dirname(real), mark)))) continue
    const hint = `Ask the user to close it there. If they have, ${mark} is left over and can go.`
    throw new ToolFailure(`${shown} is open in another program. ${hint}`)
  }
}

/** Puts a document into its file, and tells what has changed in its text. */
export async function putDocument(
  { bytes, remarks }: Written,
  { kind, place, before }: { kind: WritableKind; place: Place; before: WholeFile | null },
  { texts, workplace, signal }: { texts: KeptTexts; workplace: Workplace; signal: AbortSignal },
): Promise<WrittenDocument> {
  const textOf = async (file: Uint8Array): Promise<string> => {
    const document = await texts.document(file, kind, signal)
    return 'text' in document ? document.text : ''
  }
  const name = place.shown
  const difference =
    before && !isText(before.bytes)
      ? differenceOf({ name, text: await textOf(before.bytes) }, { name, text: await textOf(bytes) })
      : {}
  const written = await replaceFile(place, bytes, workplace, before?.status)
  return { ...written, ...(remarks.length > 0 && { remarks }), ...difference }
}
