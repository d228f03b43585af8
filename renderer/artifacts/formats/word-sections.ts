/*
 * Walks through the body and puts the headers of each section before its blocks and the footers
 * after them. Since a section's properties stand at its end, its blocks are held back in `section`
 * until those turn up. The set `known` spans the whole document, so a margin with the same HTML
 * isn't repeated by later sections.
 */
import { attributeOf, isOn } from '@quillstead/office-package/word-text'
import { childOf, elementsOf, parseXml, type XmlElement } from '@quillstead/office-package/xml'
import { parsePart, readPart, referenceOf } from './office-file.ts'
import { type Block, readBlocks, type WordContext } from './word-blocks.ts'

/**
 * The text with what stands at the heads and feet of its pages, where letters have their sender and forms their number.
 * It comes once, around the section that begins with it.
 */
export function readSections(body: XmlElement, context: WordContext, settingsPath: string): Block[] {
  const settings = context.parts.get(settingsPath)
  const hasEvenPages =
    settings &&
    isOn(
      childOf(
        readPart('DOCX settings', () => parseXml(settings)),
        'evenAndOddHeaders',
      ),
    )
  const known = new Set<string>()

  function marginOf(section: XmlElement, kind: 'header' | 'footer'): Block[] {
    // A first-page margin counts only if this section asks for one, an even-page margin only if
    // the settings do. Any other type is skipped.
    const isUsed: Partial<Record<string, boolean>> = {
      first: isOn(childOf(section, 'titlePg')),
      even: hasEvenPages,
      default: true,
    }
    return elementsOf(section).flatMap((reference) => {
      if (reference.name !== `${kind}Reference` || !isUsed[attributeOf(reference, 'type')]) return []
      const path = context.targets.get(referenceOf(reference))?.path ?? ''
      const part = context.parts.get(path)
      if (!part) return []
      const targets = readPart('DOCX document', () => context.parts.targets(path))
      const blocks = readBlocks(parsePart(part, `DOCX ${kind}`), { ...context, targets })
      const html = blocks.map((block) => block.html).join('')
      // A text such as "3 / 10" has no letter, so that margin is dropped unless its HTML holds an
      // image.
      const text = blocks.flatMap((block) => block.text || []).join('\n')
      // Nobody misses a mere page number.
      if (known.has(html) || !(/\p{L}/u.test(text) || html.includes('<img'))) return []
      known.add(html)
      return [{ html: `<${kind} class="qs-docx-margin">${html}</${kind}>`, text }]
    })
  }

  const article: Block[] = []
  let section: Block[] = []
  for (const element of elementsOf(body)) {
    const isEnd = element.name === 'sectPr'
    // Elements are read one by one, each in a nameless parent, so that a section can be closed
    // right after the paragraph that ends it.
    if (!isEnd) section.push(...readBlocks({ name: '', attributes: {}, children: [element] }, context))
    // The last section has its properties directly in the body, earlier ones in their last
    // paragraph, which by now is already among the blocks.
    const properties = isEnd ? element : childOf(childOf(element, 'pPr'), 'sectPr')
    if (!properties) continue
    article.push(...marginOf(properties, 'header'), ...section, ...marginOf(properties, 'footer'))
    section = []
  }
  // Blocks with no section properties after them still come, without margins.
  return [...article, ...section]
}
