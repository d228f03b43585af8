/*
 * Lets pictures fill shapes by way of placeholder colours. Before a slide is drawn, `hold`
 * replaces picture fills in its XML with unused colours and remembers the picture and its place
 * for each. Afterwards `fill` looks for these colours in the SVG and puts the clipped pictures
 * there. Both share one map, so they must be called on the same object and in this order.
 */
import { childOf, elementsOf, type XmlElement } from '@quillstead/office-package/xml'
import { pictureAddress } from '../scene-format.ts'
import { type OpenDeck, targetsOf } from './open-deck.ts'
import { childrenOf, everyElement, parseSvg, type SvgElement, writeSvg } from './svg-tree.ts'

/**
 * Pictures that fill shapes, and those that aren't rectangles, such as round photos. The library knows neither, so while it
 * draws a slide each shape has a colour of its own.
 */
export interface PictureFills {
  hold(xml: string, path: string): string
  fill(svg: string): string
}

export function createPictureFills({ parts, pictures }: OpenDeck): PictureFills {
  /** By their colours. */
  const fills = new Map<string, PictureFill>()

  /** Nothing for pictures that can't be drawn. */
  function colourFor(
    fill: XmlElement | undefined,
    properties: XmlElement | undefined,
    path: string,
  ): SvgElement | undefined {
    const reference = childOf(fill, 'blip')?.attributes['r:embed']
    const target = targetsOf(parts, path).find(({ id }) => id === reference)
    const size = childOf(childOf(properties, 'xfrm'), 'ext')?.attributes
    // Without a size of its own or a picture that can be drawn, the shape stays as it was.
    if (!fill || !size || !target || !pictures.has(target.path)) return undefined
    // Each entry adds one to the map, so its size leads to the next unused colour: fc0000, then
    // fc0001.
    const colour = (FIRST_COLOUR + fills.size).toString(16)
    const [width, height] = [size.cx, size.cy].map((length) => Number(length) / EMU_PER_PIXEL) as [number, number]
    fills.set(colour, { href: pictureAddress(target.path), width, height, place: placeOf(fill) })
    return {
      name: 'solidFill',
      attributes: {},
      children: [{ name: 'srgbClr', attributes: { val: colour }, children: [] }],
    }
  }

  return {
    hold(xml, path) {
      if (!/<(?:\w+:)?blipFill\b/.test(xml)) return xml
      const root = parseSvg(xml)
      for (const shape of everyElement(root)) {
        const properties = childrenOf(shape).find(({ name }) => name === 'spPr')
        // A shape has its fill within its properties, a picture beside them.
        const fill = shape.name === 'sp' ? childOf(properties, 'blipFill') : childOf(shape, 'blipFill')
        const isShape = shape.name === 'sp' || (shape.name === 'pic' && !isRectangle(properties))
        const colour = isShape ? colourFor(fill, properties, path) : undefined
        if (!properties || !colour) continue
        const others = childrenOf(properties).filter(({ name }) => !name.endsWith('Fill'))
        // The fill has to follow the place and the geometry, as the format prescribes this order.
        // If neither is there, the index is 0.
        const end = others.findLastIndex(({ name }) => /^(xfrm|custGeom|prstGeom)$/.test(name)) + 1
        properties.children = others.toSpliced(end, 0, colour)
        if (shape.name === 'pic') asShape(shape)
      }
      return writeSvg(root)
    },

    fill(svg) {
      // Counts anew for each drawing, which keeps the ids of the clips distinct within it.
      let count = 0
      return svg.replace(SHAPES, (shape, _, colour: string) => {
        // The search ignores case, while the keys were written in small letters.
        const held = fills.get(colour.toLowerCase())
        if (!held) return shape
        count += 1
        const clip = `picture-${count}`
        // Parsed twice, since one copy loses its fill and the other must stay whole as the clip.
        const [outline, form] = [parseSvg(shape), parseSvg(shape)]
        outline.attributes.fill = 'none'
        const { width, height, place, href } = held
        // Width and height already include any distortion, so the image mustn't keep its
        // proportions by itself.
        const image: SvgElement = {
          name: 'image',
          attributes: {
            href,
            preserveAspectRatio: 'none',
            'clip-path': `url(#${clip})`,
            x: String(place.x * width),
            y: String(place.y * height),
            width: String(place.width * width),
            height: String(place.height * height),
          },
          children: [],
        }
        const path: SvgElement = { name: 'clipPath', attributes: { id: clip }, children: [form] }
        // The outline comes last, so its stroke lies over the picture.
        return [path, image, outline].map(writeSvg).join('')
      })
    },
  }
}

interface PictureFill {
  href: string
  /** Of the shape, in pixels. */
  width: number
  height: number
  /** In parts of these. */
  place: Box
}

const FIRST_COLOUR = 0xfc0000
/**
 * Finds elements without content only, closed by themselves or by a matching end tag.
 */
const SHAPES = /<(rect|ellipse|path|polygon)\b[^>]*\sfill="#(fc[0-9a-f]{4})"[^>]*?(?:\/>|><\/\1>)/gi
const EMU_PER_PIXEL = 9525

/**
 * No geometry at all counts as a rectangle; a custom one has no `prst` and doesn't.
 */
function isRectangle(properties: XmlElement | undefined): boolean {
  const shape = properties && elementsOf(properties).find(({ name }) => /^(cust|prst)Geom$/.test(name))
  return !shape || shape.attributes.prst === 'rect'
}

/**
 * Renames a picture and its inner parts to those of a shape. Its picture fill goes, since the
 * placeholder colour now stands in the properties.
 */
function asShape(picture: SvgElement): void {
  picture.name = 'sp'
  picture.children = childrenOf(picture).filter(({ name }) => name !== 'blipFill')
  for (const part of everyElement(picture)) part.name = part.name.replace(/^(nv|cNv)PicPr$/, '$1SpPr')
}

interface Box {
  x: number
  y: number
  width: number
  height: number
}

/** Of the whole picture, of which a part may be cropped, and the rest moved beyond the sides. */
function placeOf(fill: XmlElement): Box {
  // Sides are given in 100,000ths, so 25000 is 0.25. A missing side or element counts as 0.
  const sidesOf = (sides: XmlElement | undefined): Sides => {
    const [left = 0, top = 0, right = 0, bottom = 0] = ['l', 't', 'r', 'b'].map((side) => {
      return Number(sides?.attributes[side] ?? 0) / 100_000
    })
    return { left, top, right, bottom }
  }
  const [room, cut] = [childOf(childOf(fill, 'stretch'), 'fillRect'), childOf(fill, 'srcRect')].map(sidesOf) as [
    Sides,
    Sides,
  ]
  // What cropping leaves must span the room. If a quarter is cut on both sides, half the picture
  // fills it, so the whole is 2 wide.
  const width = (1 - room.left - room.right) / (1 - cut.left - cut.right)
  const height = (1 - room.top - room.bottom) / (1 - cut.top - cut.bottom)
  // The cropped part lies before the room: a cut of 0.25 at a width of 2 gives an x of -0.5.
  return { x: room.left - cut.left * width, y: room.top - cut.top * height, width, height }
}

type Sides = Record<'left' | 'top' | 'right' | 'bottom', number>
