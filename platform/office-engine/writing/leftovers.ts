import { childOf, elementsOf, textOf, type XmlElement } from '@quillstead/office-package/xml'
import { isNumber, type Origins } from '../deck/inherited-looks.ts'
import { type Box, everyShape } from './slide-places.ts'

/** Something on a slide that is neither filled nor removed when another one is made of it. */
export interface Leftover {
  /** As people call it. */
  name: string
  box: Box
}

/** The number of a chapter, and diagrams. Steps are numbered in every copy. */
export function leftoversOn(slide: XmlElement, origins: Origins): Leftover[] {
  const shapes = everyShape(slide, origins)
  const numbers = shapes.flatMap(({ shape, box }) => {
    if (!isNumber(shape)) return []
    const text = textOf(childOf(shape, 'txBody')!).trim()
    return [{ name: `“${text}”`, box, number: Number.parseInt(text, 10) }]
  })
  const inOrder = numbers.map(({ number }) => number).toSorted((one, other) => one - other)
  const areSteps = numbers.length > 1 && inOrder.every((number, index) => number === index + 1)
  const diagrams = shapes.filter(({ shape }) => {
    const data = childOf(childOf(shape, 'graphic'), 'graphicData')
    return data && elementsOf(data).some(({ name }) => name === 'relIds')
  })
  return [...(areSteps ? [] : numbers), ...diagrams.map(({ box }) => ({ name: 'A diagram', box }))]
}
