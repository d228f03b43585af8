/*
 * Splits one slide's drawing into a stack of SVG layers and turns its click animations into steps
 * that show or hide them. The slide's XML gives both the effects and the order of the shapes, and
 * only shapes with an effect are cut out of the layers around them. Effects name a shape at first,
 * so the layers have to be built before the steps can point to them by number. A last pass drops
 * effects that change nothing and finds the layers hidden at the start.
 */
import { childOf, descendants, elementsOf, parseXml, type XmlElement } from '@quillstead/office-package/xml'
import type { SceneEffect, ScenePage, SceneStep } from '../scene-format.ts'
import { SHAPE_LABEL } from './prepare-deck.ts'
import { childrenOf, type SvgElement, writeSvg } from './svg-tree.ts'

/** `drawing` has no texts any more, and `xml` is the slide that it was made of. */
export function sceneOf(id: string, drawing: SvgElement, xml: string): { page: ScenePage; simplified: string[] } {
  const slide = xml === '' ? undefined : parseXml(xml)
  const { steps, simplified } = stepsOf(slide)
  const moving = new Set(steps.flatMap(({ effects }) => effects.map(({ shape }) => shape)))
  const { layers, shapes } = layersOf(drawing, shapesOf(slide), moving)
  // An effect whose shape got no layer is dropped here. A click that is empty after that goes in
  // dropWithoutEffect.
  const known = steps.map(({ isAutomatic, effects }) => ({
    isAutomatic,
    effects: effects.flatMap(({ shape, ...effect }) =>
      shapes.has(shape) ? { layer: shapes.get(shape)!, ...effect } : [],
    ),
  }))
  const { hidden, steps: lively } = dropWithoutEffect(known)
  const { width = '1280', height = '720' } = drawing.attributes
  return { page: { id, width: Number(width), height: Number(height), layers, hidden, steps: lively }, simplified }
}

interface SlideShape {
  id: string
  /** Tables and charts have no label in the drawing. */
  isFrame: boolean
}

function shapesOf(slide: XmlElement | undefined): SlideShape[] {
  const tree = childOf(childOf(slide, 'cSld'), 'spTree')
  if (!tree) return []
  return elementsOf(tree).flatMap((shape) => {
    if (!SHAPES.has(shape.name)) return []
    const [properties] = descendants(shape, 'cNvPr')
    return { id: properties?.attributes.id ?? 'unknown', isFrame: shape.name === 'graphicFrame' }
  })
}

const SHAPES = new Set(['sp', 'pic', 'grpSp', 'cxnSp', 'graphicFrame', 'AlternateContent', 'contentPart'])

/** Everything between two shapes that come or go is one layer. */
function layersOf(drawing: SvgElement, slideShapes: readonly SlideShape[], moving: ReadonlySet<string>) {
  const [definitions, [background, ...others]] = partition(childrenOf(drawing), ({ name }) => name === 'defs')
  // The first group has no shape, so a moving shape can't join the background, and layer 0 never
  // comes or goes.
  const groups: { shape?: string; children: SvgElement[] }[] = [{ children: background ? [background] : [] }]
  const shapes = new Map<string, number>()
  let next = 0
  for (const child of others) {
    const label = labelOf(child)
    // Both lists are taken to run in the same order, so the search only goes forward. With the
    // shapes 2, 5 (a frame) and 7, children labelled 2, nothing and 7 get the places 0, 1 and 2. A
    // child without a place leaves `next` as it was.
    const place = slideShapes.findIndex(
      ({ id, isFrame }, index) => index >= next && (label === undefined ? isFrame : id === label),
    )
    if (place !== -1) next = place + 1
    const shape = place === -1 ? undefined : slideShapes[place]!.id
    const own = shape !== undefined && moving.has(shape) ? shape : undefined
    // If only B moves, the background and A, B, C become three layers: background with A, then B,
    // then C.
    if (own !== groups.at(-1)!.shape) groups.push({ shape: own, children: [] })
    if (own !== undefined) shapes.set(own, groups.length - 1)
    groups.at(-1)!.children.push(child)
  }
  const layers = groups.map(({ children }) =>
    writeSvg({ ...drawing, children: [...definitionsFor(children, definitions), ...children] }),
  )
  return { layers, shapes }
}

/** Nothing for what belongs to the master, or has no label. */
function labelOf(child: SvgElement): string | undefined {
  const label = (child.name === 'a' ? childrenOf(child)[0] : child)?.attributes['aria-label']
  // A label without the prefix must not give `undefined`, since layersOf would then take the child
  // for a table or chart.
  return label === undefined ? undefined : label.startsWith(SHAPE_LABEL) ? label.slice(SHAPE_LABEL.length) : ''
}

/** Gradients, shadows and the like that something in a layer names. They may name others. */
function definitionsFor(children: readonly SvgElement[], definitions: readonly SvgElement[]): SvgElement[] {
  const all = definitions.flatMap(childrenOf)
  const wanted = new Set<SvgElement>()
  const visit = (element: SvgElement): void => {
    // The written text shows references at any depth. `#a1` is also found within `#a10`, which
    // merely keeps one definition more.
    const text = writeSvg(element)
    for (const definition of all) {
      const { id } = definition.attributes
      if (id === undefined || wanted.has(definition) || !text.includes(`#${id}`)) continue
      // Marked before its own visit, so that definitions naming each other don't go round forever.
      wanted.add(definition)
      visit(definition)
    }
  }
  children.forEach(visit)
  return wanted.size === 0 ? [] : [{ name: 'defs', attributes: {}, children: all.filter((one) => wanted.has(one)) }]
}

interface ShapeEffect extends Omit<SceneEffect, 'layer'> {
  shape: string
}

/** The main sequence: a click is an element of it, in which effects are nested with their delays. */
function stepsOf(slide: XmlElement | undefined) {
  const simplified = new Set<string>()
  const timing = childOf(slide, 'timing')
  const sequences = timing
    ? [...descendants(timing, 'cTn')].filter(({ attributes }) => attributes.nodeType === 'mainSeq')
    : []
  const clicks = sequences.flatMap((sequence) => elementsOf(childOf(sequence, 'childTnLst') ?? sequence))
  const steps = clicks.map((click, index) => {
    const node = childOf(click, 'cTn')
    const conditions = node ? elementsOf(childOf(node, 'stCondLst') ?? node) : []
    return {
      isAutomatic: index === 0 && conditions.some(({ attributes }) => attributes.evt === 'onBegin'),
      effects: node ? [...effectsIn(node, 0, simplified)] : [],
    }
  })
  // Read only now, because effectsIn fills the set while the steps are built. Each remark stands
  // in it once.
  return { steps, simplified: [...simplified] }
}

/**
 * Goes down the timing tree, adding up delays, until a node has a preset class: that is the
 * effect, and nothing below it is walked as another. A delay of 500 around an effect with 250
 * gives a start of 750.
 */
function* effectsIn(node: XmlElement, start: number, simplified: Set<string>): Generator<ShapeEffect> {
  const { presetClass, presetID = '' } = node.attributes
  if (presetClass !== undefined) {
    const isPlain = presetID === APPEAR || presetID === FADE
    const isChange = presetClass === 'entr' || presetClass === 'exit'
    if (!isChange) simplified.add('An emphasis or a motion does not happen.')
    else if (!isPlain) simplified.add('Some effects are shown as appearing and disappearing.')
    const [target] = descendants(node, 'spTgt')
    if (target && childOf(target, 'txEl')) simplified.add('A text that is built up by paragraphs comes whole.')
    const duration = presetID === FADE ? durationIn(node) : 0
    const shape = target?.attributes.spid
    if (isChange && shape !== undefined) yield { shape, isShown: presetClass === 'entr', start, duration }
    return
  }
  for (const child of elementsOf(childOf(node, 'childTnLst') ?? { ...node, children: [] })) {
    const inner = childOf(child, 'cTn')
    if (inner) yield* effectsIn(inner, start + delayOf(inner), simplified)
  }
}

const APPEAR = '1'
const FADE = '10'
/** Nobody waits longer for one effect. */
const MAX_MS = 60 * 60 * 1000

function delayOf(node: XmlElement): number {
  const [condition] = elementsOf(childOf(node, 'stCondLst') ?? { ...node, children: [] })
  return milliseconds(condition?.attributes.delay)
}

function durationIn(node: XmlElement): number {
  // The longest time within the effect counts, and the 0 covers an effect that has none.
  return Math.max(0, ...[...descendants(node, 'cTn')].map(({ attributes }) => milliseconds(attributes.dur)))
}

/**
 * Anything but digits, such as "indefinite", counts as 0. The cap is for each value, so nested
 * delays can add up to more.
 */
function milliseconds(text: string | undefined): number {
  return text !== undefined && /^\d+$/.test(text) ? Math.min(Number(text), MAX_MS) : 0
}

/** What would show no difference is left out, and with it whole clicks. What comes first was hidden before. */
function dropWithoutEffect(steps: readonly SceneStep[]): Pick<ScenePage, 'hidden' | 'steps'> {
  const isShown = new Map<number, boolean>()
  const hidden: number[] = []
  const lively = steps.flatMap((step) => {
    const effects = step.effects.filter((effect) => {
      // Must come before the map is written, as only a layer's first effect tells how it began. If
      // layer 2 enters, enters again and leaves, `hidden` gets 2 once, the second entry is dropped
      // and the exit stays, even when these are in different clicks.
      if (!isShown.has(effect.layer) && effect.isShown) hidden.push(effect.layer)
      const before = isShown.get(effect.layer) ?? !effect.isShown
      isShown.set(effect.layer, effect.isShown)
      return before !== effect.isShown
    })
    return effects.length === 0 ? [] : { ...step, effects }
  })
  return { hidden, steps: lively }
}

function partition<Item>(items: readonly Item[], test: (item: Item) => boolean): [Item[], Item[]] {
  return [items.filter(test), items.filter((item) => !test(item))]
}
