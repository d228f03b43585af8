/*
 * Renders Markdown as HTML and turns that into the content of a Word document with one section;
 * warnings from the second step become the remarks.
 */
import { Document, Packer } from 'docx'
import { htmlToContent } from 'docx/html'
import { micromark } from 'micromark'
import { gfm, gfmHtml } from 'micromark-extension-gfm'
import type { ReadNamed, Written } from './document-writer.ts'

/** Makes a Word document of Markdown. */
export async function writeWord(text: string, _read: ReadNamed): Promise<Written> {
  // GFM tables need both extensions: one parses them, the other renders them.
  const html = micromark(text, { extensions: [gfm()], htmlExtensions: [gfmHtml()], allowDangerousHtml: true })
  const remarks: string[] = []
  const children = htmlToContent(html, { onWarning: ({ message }) => void remarks.push(message) })
  const bytes = await Packer.toBuffer(new Document({ sections: [{ children }] }))
  return { bytes, remarks, text }
}
