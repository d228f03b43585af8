/*
 * Replaces the text elements of an SVG tree, in place, with paths made from font outlines. The
 * pieces of a text are read in document order with the attributes they inherit, gathered into
 * lines wherever an x is given, and cut into runs of one font. Each line is then put into the
 * order in which it is seen, shaped and measured, and only then placed, because its anchor needs
 * the whole width. Sizes in glyphs are in ems with y pointing up, while the results are in pixels
 * with y pointing down.
 */
import type { FontStyle } from './font-index.ts'
import { familiesOf, readableSigns, stretchOf } from './font-names.ts'
import { FROM_LEFT, FROM_RIGHT, inOrderOfPlaces } from './line-order.ts'
import type { FontRun, ShapedText, Shaper } from './shaper.ts'
import type { SvgElement } from './svg-tree.ts'

/** Puts outlines in the place of all texts of a drawing, so it looks the same wherever it is drawn. */
export function outlineTexts(element: SvgElement, shaper: Shaper): void {
  element.children = element.children.flatMap((child) => {
    if (typeof child === 'string') return child
    if (child.name === 'text') return outlinesOf(child, shaper)
    outlineTexts(child, shaper)
    return child
  })
}

/**
 * The height runs on through the whole text: with y=20 on the text and dy=24 on a later piece,
 * that piece stands at 44. Each piece keeps its own height, while a line knows only its x.
 */
function outlinesOf(text: SvgElement, shaper: Shaper): SvgElement[] {
  const lines: Line[] = []
  let y = 0
  for (const { content, attributes } of piecesOf(text, {}, true)) {
    const { x, dy = '0' } = attributes.own
    if (attributes.own.y !== undefined) y = Number(attributes.own.y)
    y += Number(dy)
    // A piece without an x joins the line before it. The first piece opens a line in any case, so
    // there is one to join.
    if (x !== undefined || lines.length === 0) {
      lines.push({
        x: Number(x ?? 0) + Number(attributes.own.dx ?? 0),
        anchor: attributes.all['text-anchor'],
        pieces: [],
      })
    }
    lines.at(-1)!.pieces.push(...cutPieces(content, attributes.all, y, shaper))
  }
  const outlines = lines.flatMap((line) => outlineLine(line, shaper))
  const { transform } = text.attributes
  // The paths are placed in the text's own coordinates, so its transform has to go around them
  // all.
  return transform ? [{ name: 'g', attributes: { transform }, children: outlines }] : outlines
}

/** What stands behind one another from a place of its own on. */
interface Line {
  x: number
  anchor: string | undefined
  pieces: Piece[]
}

/** In one font and look. */
interface Piece extends FontRun {
  size: number
  /** Of its widths. */
  stretch: number
  y: number
  look: TextLook
}

interface TextLook {
  fill: Record<string, string>
  decoration: string
  /** For fonts that have no bold or slanted signs themselves. */
  isThickened: boolean
  isSlanted: boolean
}

interface TextPiece {
  content: string
  /** `own` holds those that place this piece, `all` also those of the elements around it. */
  attributes: { own: Record<string, string>; all: Record<string, string> }
}

const PLACES = ['x', 'y', 'dx', 'dy']

/**
 * Walks the element depth first, so attributes nearer to a sign win over outer ones.
 */
function* piecesOf(element: SvgElement, outer: Record<string, string>, isFirst: boolean): Generator<TextPiece> {
  const all = { ...outer, ...element.attributes }
  // A place counts for the first sign of an element only.
  let own = Object.fromEntries(PLACES.flatMap((name) => (name in element.attributes ? [[name, all[name]!]] : [])))
  // The text element itself comes first as an empty piece. Its x and y thus set the start even
  // when its first child is a tspan with places of its own, as `dy` there counts from this y.
  if (isFirst) yield { content: '', attributes: { own, all } }
  if (isFirst) own = {}
  for (const child of element.children) {
    if (typeof child !== 'string') yield* piecesOf(child, all, false)
    else yield { content: child, attributes: { own, all } }
    own = {}
  }
}

function cutPieces(content: string, attributes: Record<string, string>, y: number, shaper: Shaper): Piece[] {
  const style = { isBold: attributes['font-weight'] === 'bold', isItalic: attributes['font-style'] === 'italic' }
  const families = familiesOf(attributes['font-family'])
  const shift = BASELINE_SHIFTS.get(attributes['baseline-shift'] ?? '')
  const size = sizeOf(attributes['font-size']) * (shift?.scale ?? 1)
  // A positive rise goes up, so it is subtracted. At font size 20 `super` gives a size of 13.2 and
  // a baseline 6.6 above y.
  const baseline = y - (shift?.rise ?? 0) * size + (BASELINES.get(attributes['dominant-baseline'] ?? '') ?? 0) * size
  const decoration = attributes['text-decoration'] ?? ''
  const fill = Object.fromEntries(LOOKS.flatMap((name) => (name in attributes ? [[name, attributes[name]!]] : [])))
  // The mark stays apart from the signs that are made readable and becomes a piece without a font,
  // so the ordering still finds it at the beginning of the line.
  const isDirected = content.startsWith(FROM_RIGHT) || content.startsWith(FROM_LEFT)
  const direction: FontRun[] = isDirected ? [{ text: content[0]!, face: undefined, script: '' }] : []
  const words = readableSigns(isDirected ? content.slice(1) : content, families)
  return [...direction, ...shaper.runs(words, families, style)].map((run) => ({
    ...run,
    size,
    stretch: stretchOf(run, families[0]),
    y: baseline,
    look: { fill, decoration, ...missingStyle(run, style) },
  }))
}

/**
 * Bold or slant is imitated only where the font found lacks it. A run without a font gets neither.
 */
function missingStyle({ face }: FontRun, { isBold, isItalic }: FontStyle): Pick<TextLook, 'isThickened' | 'isSlanted'> {
  return {
    isThickened: isBold && face !== undefined && face.weight < 600,
    isSlanted: isItalic && face !== undefined && !face.isItalic,
  }
}

/**
 * Ordering comes before shaping, since it may cut a piece in two and tells for each part from
 * which side it runs.
 */
function outlineLine({ x, anchor, pieces: given }: Line, shaper: Shaper): SvgElement[] {
  const pieces = inOrderOfPlaces(given).map((piece) => ({ ...piece, shaped: shaper.shape(piece, piece.isFromRight) }))
  const width = pieces.reduce((sum, piece) => sum + widthOf(piece), 0)
  // With x=100 and a width of 60, the line starts at 70 for `middle` and at 40 for `end`.
  let start = x - width * (anchor === 'middle' ? 0.5 : anchor === 'end' ? 1 : 0)
  return pieces.flatMap((piece) => {
    const path = pathOf(piece, start) + decorationOf(piece, start)
    // The place moves on for pieces without a path too, so spaces keep their width.
    start += widthOf(piece)
    if (path === '') return []
    return { name: 'path', attributes: { ...piece.look.fill, ...thickness(piece), d: path }, children: [] }
  })
}

type ShapedPiece = Piece & { shaped: ShapedText }

function widthOf({ shaped, size, stretch }: ShapedPiece): number {
  return shaped.width * size * stretch
}

const SLANT = 0.2

/**
 * The values of an outline are pairs of x and y in ems. Stretching changes widths only, and
 * slanting moves a point to the right by a fifth of its height: 0.14 em at a height of 0.7.
 */
function pathOf({ shaped, size, stretch, y, look }: ShapedPiece, start: number): string {
  const slant = look.isSlanted ? SLANT : 0
  let path = ''
  for (const glyph of shaped.glyphs) {
    for (const { type, values } of glyph.outline) {
      path += type
      for (let index = 0; index < values.length; index += 2) {
        const up = values[index + 1]! + glyph.y
        const right = values[index]! + glyph.x + up * slant
        path += `${index > 0 ? ' ' : ''}${round(start + right * size * stretch)} ${round(y - up * size)}`
      }
    }
  }
  return path
}

/** Lines below and through a text. */
function decorationOf(piece: ShapedPiece, start: number): string {
  const { size, y, look } = piece
  // Draws a bar 0.06 em thick whose upper edge lies `rise` ems above the baseline. For an
  // underline at size 20 and y=50 it reaches from 51.6 to 52.8.
  const line = (rise: number): string => {
    const [left, right] = [round(start), round(start + widthOf(piece))]
    const [top, bottom] = [round(y - rise * size), round(y - (rise - 0.06) * size)]
    return `M${left} ${top}L${right} ${top}L${right} ${bottom}L${left} ${bottom}Z`
  }
  const below = look.decoration.includes('underline') ? line(-0.08) : ''
  return below + (look.decoration.includes('line-through') ? line(0.3) : '')
}

/**
 * Thickens signs with a stroke in the colour of their fill, 0.8 wide at size 24. A text with a
 * stroke of its own keeps that one.
 */
function thickness({ size, look }: ShapedPiece): Record<string, string> {
  if (!look.isThickened || 'stroke' in look.fill) return {}
  return { stroke: look.fill.fill ?? '#000', 'stroke-width': String(round(size / 30)) }
}

function round(value: number): number {
  return Math.round(value * 100) / 100
}

/**
 * Just these pass from a text to its paths; fonts and places are already worked into the outlines.
 */
const LOOKS = ['fill', 'fill-opacity', 'stroke', 'stroke-width', 'stroke-opacity', 'paint-order', 'opacity']
const DEFAULT_SIZE = 24
const PIXELS_PER_POINT = 4 / 3

/**
 * 15pt give 20. With any other unit, or none, the number counts as pixels.
 */
function sizeOf(size: string | undefined): number {
  if (size === undefined) return DEFAULT_SIZE
  return Number.parseFloat(size) * (size.endsWith('pt') ? PIXELS_PER_POINT : 1)
}

const BASELINE_SHIFTS = new Map([
  ['super', { scale: 0.66, rise: 0.5 }],
  ['sub', { scale: 0.66, rise: -0.2 }],
])

/** How far below its place the baseline lies, in ems. */
const BASELINES = new Map([
  ['central', 0.35],
  ['hanging', 0.8],
])
