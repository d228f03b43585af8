/*
 * Puts a whole chart together as one SVG group, working from the outside in. Title and legend each
 * take their room by moving the edges of one shared area, so the order of the calls decides the
 * layout. What is left goes to the slices of round charts or to the axes of all others. One pen
 * serves all parts, so text is measured with the same fonts it is written in.
 */
import { drawAxes } from './chart-axes.ts'
import { type ChartData, formatValue } from './chart-data.ts'
import { type Area, type ChartPen, createPen, round, shape } from './chart-pen.ts'
import type { SvgElement } from './svg-tree.ts'
import type { MeasureText } from './text-width.ts'

/** A chart of this size, with letters as large as office programs show them. `ground` lies behind it. */
export function drawChart(
  chart: ChartData,
  size: { width: number; height: number },
  fonts: string,
  ground: string,
  measure: MeasureText,
): SvgElement {
  const pen = createPen(fonts, measure)
  const area: Area = { left: 4, top: 4, right: size.width - 4, bottom: size.height - 4 }
  const children: SvgElement[] = []
  if (chart.title) {
    const { text, look } = chart.title
    children.push(pen.write(text, size.width / 2, area.top + look.size, look, 'middle'))
    // Moves the edge for all that follows. A title of 20 pixels takes 36.
    area.top += look.size * 1.8
  }
  children.push(...drawLegend(chart, area, pen))
  const isRound = chart.kind === 'pie' || chart.kind === 'doughnut'
  children.push(...(isRound ? drawSlices(chart, area, ground, pen) : drawAxes(chart, area, ground, pen)))
  return shape('g', {}, children)
}

/** Takes its room from the area. */
function drawLegend({ legend, kind, series, categories }: ChartData, area: Area, pen: ChartPen): SvgElement[] {
  if (!legend) return []
  const { look, position } = legend
  const isRound = kind === 'pie' || kind === 'doughnut'
  // In round charts the colours tell categories apart, so the legend lists these with the colours
  // of the first series' slices; otherwise it lists the series.
  const entries = isRound
    ? categories.map((name, index) => ({ name, colour: series[0]!.pointColours.get(index) ?? series[0]!.colour }))
    : series.map(({ name, colour }) => ({ name, colour }))
  const square = look.size * 0.6
  // Text begins one letter size after the left edge of its square, hence the extra size for each
  // entry.
  const widths = entries.map(({ name }) => pen.widthOf(name, look) + look.size)
  const draw = ({ name, colour }: (typeof entries)[number], x: number, y: number): SvgElement[] => [
    shape('rect', { x, y: y - square, width: square, height: square, fill: colour }),
    pen.write(name, x + look.size, y, look),
  ]

  if (position === 't' || position === 'b') {
    const between = look.size
    // The sum starts at minus one gap because there is one gap fewer than entries: widths of 50
    // and 70 with a gap of 16 make 136.
    let x = (area.left + area.right - widths.reduce((sum, width) => sum + width + between, -between)) / 2
    // Has to be read before the area shrinks, or the legend would land inside the plot.
    const y = position === 't' ? area.top + look.size : area.bottom - look.size * 0.3
    if (position === 't') area.top += look.size * 1.9
    else area.bottom -= look.size * 1.9
    return entries.flatMap((entry, index) => {
      const drawn = draw(entry, x, y)
      x += widths[index]! + between
      return drawn
    })
  }
  // However long the names are, at least about half of the width stays for the plot.
  const width = Math.min(Math.max(...widths), (area.right - area.left) / 2)
  const lineHeight = look.size * 1.5
  // Any position but left, top and bottom ends up on the right. Like y above, x is taken before
  // the edge moves.
  const x = position === 'l' ? area.left : area.right - width
  const middle = (area.top + area.bottom) / 2
  if (position === 'l') area.left += width + look.size
  else area.right -= width + look.size
  // Centres the rows: three entries lie at -1, 0 and 1 line heights from the middle.
  return entries.flatMap((entry, index) =>
    draw(entry, x, middle + (index - (entries.length - 1) / 2) * lineHeight + look.size * 0.35),
  )
}

/** Between slices and the values beside them. */
const BESIDE = 8

function drawSlices({ series, hole }: ChartData, area: Area, ground: string, pen: ChartPen): SvgElement[] {
  // Only the first series is drawn.
  const [{ values, colour, pointColours, labels }] = series as [ChartData['series'][number]]
  // Slices show amounts without their sign, and missing values count as nought. If nothing is
  // left, there is nothing to divide by and no slice is drawn.
  const total = values.reduce<number>((sum, value = 0) => sum + Math.abs(value), 0)
  if (total === 0) return []
  const textOf = (value: number): string =>
    labels?.isShare ? formatValue(value / total, '0%') : formatValue(value, labels?.format ?? 'General')
  const outside = labels?.isOutside ? labels.look : undefined
  const widest = outside ? Math.max(...values.map((value = 0) => pen.widthOf(textOf(value), outside))) : 0
  // Room on each side for values outside the slices, or 2 pixels for the outline.
  const [across, down] = outside ? [widest + BESIDE, outside.size + BESIDE] : [2, 2]
  const [width, height] = [area.right - area.left, area.bottom - area.top]
  // In an area of 400 by 300, with outside values up to 40 wide and 16 high, the radius is the
  // smaller of 200 - 48 and 150 - 24, so 126.
  const radius = Math.max(1, Math.min(width / 2 - across, height / 2 - down))
  const [x, y] = [(area.left + area.right) / 2, (area.top + area.bottom) / 2]
  // `turn` is a part of the full circle, from the top and clockwise: 0 is up, 0.25 is right.
  const point = (distance: number, turn: number): string => {
    const angle = (turn - 0.25) * 2 * Math.PI
    return `${round(x + distance * Math.cos(angle))} ${round(y + distance * Math.sin(angle))}`
  }
  let start = 0
  return values.flatMap((value = 0, index) => {
    const share = Math.abs(value) / total
    if (share === 0) return []
    // A full turn would end where it begins, and show nothing.
    const end = start + Math.min(share, 0.99999)
    // Two arcs join the same two points, and this flag picks the longer one for slices over half.
    const isLarge = share > 0.5 ? 1 : 0
    const arc = (distance: number, isForwards: 0 | 1, to: number): string =>
      `A${round(distance)} ${round(distance)} 0 ${isLarge} ${isForwards} ${point(distance, to)}`
    const inner = radius * hole
    // Runs along the outer edge, goes in, and returns along the hole the other way round. Without
    // a hole the inner point is the centre, and the path simply closes.
    const d =
      `M${point(radius, start)}${arc(radius, 1, end)}L${point(inner, end)}` +
      `${inner > 0 ? arc(inner, 0, start) : ''}Z`
    const fill = pointColours.get(index) ?? colour
    const slice = shape('path', { d, fill, stroke: ground, 'stroke-width': 2 })
    const text = textOf(value)
    const angle = ((start + end) / 2 - 0.25) * 2 * Math.PI
    // Values beside the slices keep clear of them, however wide they are.
    const [awayX, awayY] = outside ? [pen.widthOf(text, outside) / 2, outside.size / 2] : [0, 0]
    // Beyond the edge, in the middle of the ring, or at about two thirds of a pie's radius, where
    // a slice is wider than near its tip.
    const distance = outside ? radius + BESIDE : hole > 0 ? (radius + inner) / 2 : radius * 0.68
    const labelX = x + (distance + awayX) * Math.cos(angle)
    const labelY = y + (distance + awayY) * Math.sin(angle)
    // Moves on by the true share, not to `end`, so that the shortened full turn doesn't shift
    // anything.
    start += share
    if (!labels) return [slice]
    return [slice, pen.write(text, labelX, labelY + labels.look.size * 0.35, labels.look, 'middle')]
  })
}
