import { childOf, descendants, elementsOf, type XmlElement } from '@quillstead/office-package/xml'
import type { Origins } from '../deck/inherited-looks.ts'
import { drawn, paragraphsOf } from './place-text.ts'

/**
 * The colour of a text that stands on the slide, for tables and charts in its place: many files have light texts on a
 * dark ground and say so only there. Nothing for the usual colours of the theme.
 */
export function textColourOf(shape: XmlElement, origins: Origins): XmlElement | undefined {
  if (!childOf(shape, 'txBody')) return undefined
  const [paragraph] = paragraphsOf(shape)
  const runs = paragraph ? elementsOf(paragraph).map((run) => childOf(run, 'rPr')) : []
  const level = Number((paragraph && childOf(paragraph, 'pPr'))?.attributes.lvl ?? 0)
  const looks = [...runs, ...origins.levelsOf(shape, level).map((one) => childOf(one, 'defRPr'))]
  return ownColourIn(looks.map((look) => childOf(look, 'solidFill')).find((fill) => fill !== undefined))
}

/** That of the texts in a chart which stand on the slide, as the names do. Values may stand within bars. */
export function chartColourOf(chart: XmlElement): XmlElement | undefined {
  const [legend] = descendants(chart, 'legend')
  const axes = [...descendants(chart, 'catAx'), ...descendants(chart, 'valAx')]
  const looks = [legend, ...axes, chart].map((holder) => childOf(holder, 'txPr'))
  const [fill] = looks.flatMap((look) => (look ? [...descendants(look, 'solidFill')] : []))
  return ownColourIn(fill)
}

/** Puts it in place of the theme's usual colours for texts. */
export function recolour(element: XmlElement, colour: XmlElement | undefined): XmlElement {
  if (colour === undefined) return element
  for (const fill of descendants(element, 'solidFill')) if (isUsual(elementsOf(fill)[0])) fill.children = [colour]
  return element
}

function ownColourIn(fill: XmlElement | undefined): XmlElement | undefined {
  const colour = fill && elementsOf(fill)[0]
  return colour && !isUsual(colour) ? copyOf(colour) : undefined
}

function isUsual(colour: XmlElement | undefined): boolean {
  return colour?.name === 'schemeClr' && /^(tx|dk)[12]$/.test(colour.attributes.val ?? '')
}

/** Other programs may have another prefix for it. */
function copyOf(element: XmlElement): XmlElement {
  return drawn(element.name, element.attributes, elementsOf(element).map(copyOf))
}
