/*
 * Turns a presentation into plain text, slide by slide, with the notes below each. The
 * presentation part gives the order, its targets lead to the slides, and theirs to the notes.
 * Slides and notes go through the same search for paragraphs.
 */
import { descendants, elementsOf, parseXml, textOf, type XmlElement } from '@quillstead/office-package/xml'
import { openOfficeParts } from '@quillstead/office-package/office-parts'
import type { DocumentText } from './document.ts'

const PRESENTATION = 'ppt/presentation.xml'

export function slideText(bytes: Uint8Array): DocumentText {
  const parts = openOfficeParts(bytes)
  const presentation = parts.get(PRESENTATION)
  if (!presentation) throw new Error('The document has no slides')
  const targets = parts.targets(PRESENTATION)

  const linesOf = (path: string): string[] => {
    // A part that isn't there gives no lines, so its slide keeps its heading and later ones their
    // numbers.
    const part = parts.get(path)
    return part ? paragraphs(parseXml(part)) : []
  }

  const slides = [...descendants(parseXml(presentation), 'sldId')].map(({ attributes }, index) => {
    const { path } = targets.get(attributes['r:id'] ?? '') ?? { path: '' }
    const notes = [...parts.targets(path).values()].filter(({ type }) => type === 'notesSlide')
    // Leaves out the slide's own number: on the third slide, a line that is just "3".
    const spoken = notes.flatMap((note) => linesOf(note.path)).filter((line) => line !== String(index + 1))
    return [
      `--- Slide ${index + 1} ---`,
      ...linesOf(path),
      ...(spoken.length > 0 ? ['[Notes]', ...spoken] : []),
      '',
    ].join('\n')
  })
  return { text: slides.join('\n'), extent: `${slides.length} ${slides.length === 1 ? 'slide' : 'slides'}` }
}

function paragraphs(slide: XmlElement): string[] {
  return [...descendants(slide, 'p')].map(lineOf).filter((line) => line.trim() !== '')
}

/**
 * Runs are joined without a space, since a word may be split between them.
 */
function lineOf(paragraph: XmlElement): string {
  return elementsOf(paragraph)
    .map((part) => (part.name === 'br' ? '\n' : [...descendants(part, 't')].map(textOf).join('')))
    .join('')
}
