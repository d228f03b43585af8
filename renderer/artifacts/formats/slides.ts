/*
 * Takes the texts and one picture per slide out of a base64 PowerPoint file. The package is opened
 * twice: first for the XML and relationship parts, from which the slides, their paragraphs and the
 * paths of their pictures are found, then for just those pictures. Slides come in the order of the
 * presentation part, or by the numbers in their file names where that part leads to none.
 */
import type { OfficeParts } from '@quillstead/office-package/office-parts'
import { descendants, elementsOf, textOf, type XmlElement } from '@quillstead/office-package/xml'
import { bytesOfBase64 } from '../reading/base64.ts'
import { FormatFailure } from './format-failure.ts'
import { numberedParts, openOfficeFile, parsePart, pictureTypeOf, readPart, referenceOf } from './office-file.ts'

/** What a slide says, for decks that can't be drawn. */
export interface SlideTexts {
  /** Empty when the slide has no text. */
  title: string
  /**
   * Holds the title too, as its first entry.
   */
  paragraphs: string[]
  /** The first one on the slide. */
  picture?: Blob
}

const PRESENTATION = 'ppt/presentation.xml'
const MAX_SLIDES = 200
const MAX_PARAGRAPHS = 200

export function parsePptxPreview(base64: string): SlideTexts[] {
  const bytes = bytesOfBase64(base64)
  // Lets through `ppt/presentation.xml`, `ppt/slides/slide1.xml` and the relationships of both,
  // but not `ppt/media/`, whose pictures may be large.
  const parts = openOfficeFile(bytes, (path) => /^ppt\/([^/]+|slides\/.+|_rels\/.+)\.(xml|rels)$/i.test(path))
  const paths = listPptxSlideParts(parts)
  if (paths.length === 0) throw new FormatFailure('pptSlidesMissing')
  const slides = paths.flatMap((path, index) => {
    const part = parts.get(path)
    // A slide without content is left out, yet the labels of later ones still count it.
    if (!part?.length) return []
    const slide = parsePart(part, `PPTX slide ${index + 1}`)
    const paragraphs = [...descendants(slide, 'p')].map(paragraphText).filter(Boolean).slice(0, MAX_PARAGRAPHS)
    return [{ title: paragraphs[0] ?? '', paragraphs, picturePath: findSlideImagePath(parts, path, slide) }]
  })
  if (slides.length === 0) throw new FormatFailure('pptNoContent')

  const wanted = new Set(slides.map(({ picturePath }) => picturePath))
  const pictures = openOfficeFile(bytes, (path) => wanted.has(path))
  return slides.map(({ picturePath, ...texts }) => {
    const picture = pictures.get(picturePath)
    return picture ? { ...texts, picture: new Blob([picture], { type: pictureTypeOf(picturePath) }) } : texts
  })
}

export function listPptxSlideParts(parts: OfficeParts): string[] {
  const listed = parts.get(PRESENTATION)
  const named = listed ? slidesOf(parts, parsePart(listed, 'PPTX presentation')) : []
  // Sorted by number, so `slide2.xml` comes before `slide10.xml`.
  const slides = named.length > 0 ? named : numberedParts(parts, /^ppt\/slides\/slide(\d+)\.xml$/i)
  return slides.slice(0, MAX_SLIDES)
}

/** Empty when the slide has no picture that lies in the document and can be drawn. */
export function findSlideImagePath(parts: OfficeParts, slidePath: string, slide: XmlElement): string {
  const targets = readPart('PPTX slide relationships', () => parts.targets(slidePath))
  for (const blip of descendants(slide, 'blip')) {
    const target = targets.get(referenceOf(blip, 'embed'))
    // The search goes on past linked pictures and kinds that can't be drawn: with an EMF before a
    // PNG, the PNG is taken.
    if (target?.type === 'image' && !target.isExternal && pictureTypeOf(target.path)) return target.path
  }
  return ''
}

function slidesOf(parts: OfficeParts, presentation: XmlElement): string[] {
  const targets = readPart('PPTX rels', () => parts.targets(PRESENTATION))
  return [...descendants(presentation, 'sldId')]
    .map((slide) => targets.get(referenceOf(slide))?.path ?? '')
    .filter((path) => parts.get(path) !== undefined)
}

function paragraphText(paragraph: XmlElement): string {
  // Only breaks directly in the paragraph become new lines: the runs "Q1" and "Plan" with a `br`
  // between them give "Q1\nPlan".
  const pieces = elementsOf(paragraph).map((part) =>
    part.name === 'br' ? '\n' : [...descendants(part, 't')].map(textOf).join(''),
  )
  return pieces.join('').trim()
}
