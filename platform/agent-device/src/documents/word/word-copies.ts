/*
 * Builds new XML elements in the look of existing ones and leaves the models untouched. A row is
 * made cell by cell from paragraphs, a paragraph from its model's properties and one run, and a
 * run from the look of the model's longest run. On the way, everything that belongs to the model
 * alone is taken out of the properties: tracked changes, section ends, repeated table heads.
 */
import { nearest } from '@quillstead/office-package/word-text'
import { childOf, descendants, elementsOf, type XmlElement } from '@quillstead/office-package/xml'

/** New paragraphs and rows that look like others of the document. */

/** The words as elements of a run. */
export function letterElements(text: string, prefix: string | undefined): XmlElement[] {
  const named = (name: string, attributes = {}, children: string[] = []): XmlElement => ({
    name,
    prefix,
    attributes,
    children,
  })
  // The brackets in the pattern keep the separators, so “a\tb” gives “a”, a tab and “b”. Empty
  // pieces beside them are dropped.
  return text.split(/([\t\n])/).flatMap((piece) => {
    if (piece === '') return []
    if (piece === '\t') return [named('tab')]
    return [piece === '\n' ? named('br') : named('t', { 'xml:space': 'preserve' }, [piece])]
  })
}

export function likeParagraph(model: XmlElement, text: string): XmlElement {
  const { prefix } = model
  const properties = childOf(model, 'pPr')
  // A `sectPr` in a paragraph ends a section, so a copy of it would add another one to the
  // document.
  const look = properties ? [without(properties, ['sectPr', ...CHANGES])] : []
  return { name: 'p', prefix, attributes: {}, children: text === '' ? look : [...look, runIn(model, text)] }
}

/** In the look that most letters of the paragraph have. */
export function runIn(paragraph: XmlElement, text: string): XmlElement {
  const { prefix } = paragraph
  // Without a look on the main run, that of the paragraph mark is taken.
  const look = childOf(mainRun(paragraph), 'rPr') ?? childOf(childOf(paragraph, 'pPr'), 'rPr')
  const letters = letterElements(text, prefix)
  return { name: 'r', prefix, attributes: {}, children: look ? [without(look, CHANGES), ...letters] : letters }
}

/** Below its model, an empty cell goes on with one that several rows share. */
export function likeRow(model: XmlElement, texts: readonly string[], isBelow: boolean): XmlElement {
  const { name, prefix } = model
  const properties = childOf(model, 'trPr')
  const cells = [...nearest(model, ['tc'])].map((cell, index): XmlElement => {
    const look = childOf(cell, 'tcPr')
    // Needs all three: a row below its model, no words for this cell, and a model cell that is
    // part of a vertical merge.
    const isShared = isBelow && !texts[index]?.trim() && childOf(look, 'vMerge') !== undefined
    const [paragraph] = [...nearest(cell, ['p']), { name: 'p', prefix, attributes: {}, children: [] }]
    const content = likeParagraph(paragraph, texts[index] ?? '')
    return {
      ...cell,
      attributes: {},
      children: look ? [isShared ? goingOn(look) : without(look, ['vMerge', ...CHANGES]), content] : [content],
    }
  })
  return {
    name,
    prefix,
    attributes: {},
    children: properties ? [without(properties, ['tblHeader', ...CHANGES]), ...cells] : cells,
  }
}

function goingOn(look: XmlElement): XmlElement {
  // A `vMerge` without attributes continues the cell above, while “restart” would begin a new
  // group.
  const children = elementsOf(without(look, CHANGES))
  return { ...look, children: children.map((one) => (one.name === 'vMerge' ? { ...one, attributes: {} } : one)) }
}

/** Who has changed what is told of the model alone. */
const CHANGES = ['ins', 'del', 'moveFrom', 'moveTo', 'rPrChange', 'pPrChange', 'trPrChange', 'tcPrChange', 'cellIns']

/**
 * Goes down through all levels, so a name is also taken out where it lies deeper, as a change
 * noted within `rPr`.
 */
function without(element: XmlElement, names: readonly string[]): XmlElement {
  const children = elementsOf(element).filter(({ name }) => !names.includes(name))
  return { ...element, children: children.map((child) => without(child, names)) }
}

function mainRun(paragraph: XmlElement): XmlElement | undefined {
  const lengthOf = (run: XmlElement): number =>
    elementsOf(run).reduce((sum, { name, children }) => sum + (name === 't' ? children.join('').length : 0), 0)
  let main: XmlElement | undefined
  // Of runs with equally many letters the first stays, since a later one must be longer to replace
  // it.
  for (const run of descendants(paragraph, 'r')) if (!main || lengthOf(run) > lengthOf(main)) main = run
  return main
}
