import { openOfficeParts } from '@quillstead/office-package/office-parts'
import type { DocumentText } from './document.ts'
import { eachWordBlock } from './word-lines.ts'

/** Headings are marked as in Markdown. */
export function wordText(bytes: Uint8Array): DocumentText {
  const parts = openOfficeParts(bytes)
  const texts: string[] = []
  eachWordBlock(
    parts,
    (path) => parts.get(path),
    ({ text, isRepeated }) => {
      if (!isRepeated) texts.push(text)
    },
  )
  return { text: texts.join('\n\n'), extent: `${texts.length} paragraphs` }
}
