/*
 * Goes through the slides in the order of the list, fills the placeholders of those without any
 * words, and saves the package again. A slide is parsed, changed in memory by `prompt`, and
 * written back only if it was filled.
 */
import { openEditableParts } from '@quillstead/office-package/editable-parts'
import { childOf, descendants, elementsOf, parseXml, textOf, type XmlElement } from '@quillstead/office-package/xml'
import { placeholderOf } from '../deck/inherited-looks.ts'
import { prompted } from './samples.ts'
import { openSlideList } from './slide-list.ts'

/**
 * Slides that say nothing yet, as templates often have them, get texts in their placeholders, where office programs show
 * prompts. Without any they would have no places.
 */
export function givePrompts(file: Uint8Array): Uint8Array {
  const parts = openEditableParts(file)
  const slides = openSlideList(parts)
  for (const path of slides.ids().flatMap((id) => slides.pathOf(id) ?? [])) {
    const part = parts.parts.get(path)
    const slide = part && parseXml(part)
    const shapes = slide ? [...descendants(slide, 'sp')].filter(isForWords) : []
    // A single written placeholder is enough to leave the slide alone, and text in other shapes
    // doesn't count.
    if (!slide || shapes.length === 0 || shapes.some((shape) => textOf(shape).trim() !== '')) continue
    for (const shape of shapes) prompt(shape)
    parts.write(path, slide)
  }
  return parts.save()
}

const FOR_WORDS = /^(title|ctrTitle|subTitle|body|obj)$/

function isForWords(shape: XmlElement): boolean {
  const placeholder = placeholderOf(shape)
  // A placeholder without a type counts as `obj`, so it is filled too.
  return placeholder !== undefined && FOR_WORDS.test(placeholder.attributes.type ?? 'obj')
}

function prompt(shape: XmlElement): void {
  const body = childOf(shape, 'txBody')
  const [first, ...others] = body ? elementsOf(body).filter(({ name }) => name === 'p') : []
  if (!body || !first) return
  const text = prompted(first, placeholderOf(shape)!.attributes.type ?? '')
  // The prompt takes the place of the first paragraph and further ones go, while the other
  // children of the body keep their order.
  body.children = elementsOf(body).flatMap((child) => (child === first ? text : others.includes(child) ? [] : child))
}
