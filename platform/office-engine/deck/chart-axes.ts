/*
 * Lays out and draws the charts whose values run along an axis. The values become spans, the spans
 * give a scale, and the plot then shrinks by the room that numbers, names and labels need. Only
 * after that are the functions made that turn values and categories into pixels; they go in one
 * record to the helpers for bars, curves and names. The order of the returned elements is the
 * order of painting. The area handed in is copied, not changed.
 */
import { type ChartAxis, type ChartData, type ChartSeries, formatValue } from './chart-data.ts'
import { type Area, type ChartPen, round, shape } from './chart-pen.ts'
import type { SvgElement } from './svg-tree.ts'

/** Columns, bars and lines, with what stands beside them. */
export function drawAxes(chart: ChartData, area: Area, ground: string, pen: ChartPen): SvgElement[] {
  const { categories, categoryAxis, valueAxis, series, stacking, kind } = chart
  const isLying = kind === 'bar'
  const spans = spansOf(chart)
  // Nought when the values are stacked or no series has labels. Only upright charts use it, for
  // the room above the plot.
  const labelSize = Math.max(0, ...series.map(({ labels }) => (stacking === 'none' && labels ? labels.look.size : 0)))
  const length = isLying ? area.right - area.left : area.bottom - area.top
  // The last argument is the largest number of steps that leaves the numbers readable. An upright
  // chart 300 pixels high with numbers of 16 pixels gets floor(300 / 32) = 9. Lying charts count
  // four letter sizes for each number, since there the numbers stand side by side.
  const scale = scaleFor(
    spans.flat(2),
    valueAxis,
    Math.max(2, Math.floor(length / (valueAxis.look.size * (isLying ? 4 : 2)))),
  )
  const ticks = valueAxis.isHidden ? [] : scale.ticks
  // Spans of percent charts are parts of one, so the axis's own format wouldn't fit them.
  const tickTexts = ticks.map((tick) => formatValue(tick, stacking === 'percent' ? '0%' : valueAxis.format))
  const tickWidth = Math.max(0, ...tickTexts.map((text) => pen.widthOf(text, valueAxis.look)))

  // What is written beside the bars needs its room first.
  const plot = { ...area }
  const names = categoryAxis.isHidden ? [] : categories
  let nameLines: string[][]
  let areSlanted = false
  if (isLying) {
    // Names may be broken at 40% of the width, but the plot gives up only as much as the widest
    // line takes, and 10 pixels.
    const room = (area.right - area.left) * 0.4
    nameLines = names.map((name) => pen.linesOf(name, categoryAxis.look, room))
    plot.left += Math.max(0, ...nameLines.flat().map((line) => pen.widthOf(line, categoryAxis.look))) + 10
    plot.bottom -= ticks.length > 0 ? valueAxis.look.size * 1.7 : 0
    const labels = series.flatMap(({ labels: given, values }) =>
      given && stacking === 'none'
        ? values.map((value = 0) => pen.widthOf(formatValue(value, given.format), given.look))
        : [],
    )
    // The last number is centred on the right edge and hangs over it by half its width; labels
    // begin beyond the ends of their bars. The larger need wins.
    plot.right -= Math.max(tickWidth / 2, ...labels.map((width) => width + 10))
  } else {
    plot.left += ticks.length > 0 ? tickWidth + 10 : 0
    // Only an estimate for fitting the names. The left edge may still move below, so the slot used
    // for drawing is worked out again afterwards.
    const slot = (plot.right - plot.left) / categories.length
    const room = slot - 6
    const { look } = categoryAxis
    // One word wider than its slot is enough to slant all names. Where each word fits, names are
    // broken into lines instead.
    areSlanted = names.some((name) => name.split(/\s+/).some((word) => pen.widthOf(word, look) > room))
    if (areSlanted) {
      // Text at 45 degrees goes down by its width times √½, so the width allowed is the height
      // times √2. A plot 300 pixels high gives up to 120 of them, enough for about 170 pixels of
      // text.
      const longest = (plot.bottom - plot.top) * 0.4 * Math.SQRT2
      nameLines = names.map((name) => [shortened(name, longest, (text) => pen.widthOf(text, look))])
      // They end below the middle of their columns, and begin further left.
      const reaches = nameLines.map(([name = '']) => pen.widthOf(name, look) * Math.SQRT1_2)
      // What would stick out beyond the area's left edge. With a reach of 90, 40 pixels already
      // taken by numbers and slots of 60, the first name lacks 90 - 40 - 30 = 20 pixels and the
      // second none.
      const beyond = reaches.map((reach, index) => reach - (plot.left - area.left) - (index + 0.5) * slot)
      plot.left += Math.max(0, ...beyond)
      plot.bottom -= Math.max(0, ...reaches) + look.size * 1.2
    } else {
      nameLines = names.map((name) => pen.linesOf(name, look, room))
      // The same limit cuts the lines in drawNames, so the room kept here and the lines drawn
      // there must change together.
      const most = Math.min(MAX_LINES, Math.max(0, ...nameLines.map((lines) => lines.length)))
      plot.bottom -= most > 0 ? look.size * (LINE * most + 0.5) : 2
    }
    // Labels stand above their columns or points and need the most room. Without them, half a
    // number's height keeps the topmost number inside.
    plot.top += labelSize > 0 ? labelSize * 1.5 : ticks.length > 0 ? valueAxis.look.size / 2 : 0
  }

  // Pixels grow downwards, so upright charts count from the bottom. On a scale from 0 to 200 and a
  // plot from 20 to 220, the value 50 is a quarter of the way and lies at 170; on a reversed axis
  // it lies at 70.
  const place = (value: number): number => {
    const part = (value - scale.min) / (scale.max - scale.min)
    const turned = valueAxis.isReversed ? 1 - part : part
    return isLying ? plot.left + turned * (plot.right - plot.left) : plot.bottom - turned * (plot.bottom - plot.top)
  }
  const slot = (isLying ? plot.bottom - plot.top : plot.right - plot.left) / categories.length
  // Lying bars begin at the bottom.
  const isBackwards = categoryAxis.isReversed !== isLying
  // Gives the left or upper edge of a slot, not its middle. Counted backwards, the first of four
  // categories gets the slot at offset 3.
  const slotAt = (index: number): number =>
    (isLying ? plot.top : plot.left) + slot * (isBackwards ? categories.length - 1 - index : index)

  const across = (value: number, stroke: string): SvgElement => {
    const at = place(value)
    const [x1, y1, x2, y2] = isLying ? [at, plot.top, at, plot.bottom] : [plot.left, at, plot.right, at]
    return shape('line', { x1, y1, x2, y2, stroke, 'stroke-width': 1 })
  }
  const { look } = valueAxis
  // Takes the ticks of the scale rather than `ticks`, so a grid still shows when the axis and its
  // numbers are hidden.
  const grid = valueAxis.grid === undefined ? [] : scale.ticks.map((tick) => across(tick, valueAxis.grid!))
  // Text is placed by the line it stands on. Lowering that by 0.35 of the letter size puts the
  // middle of the digits about level with the tick.
  const numbers = ticks.map((tick, index) =>
    isLying
      ? pen.write(tickTexts[index]!, place(tick), plot.bottom + look.size * 1.3, look, 'middle')
      : pen.write(tickTexts[index]!, plot.left - 8, place(tick) + look.size * 0.35, look, 'end'),
  )
  const bars: Bars = { chart, spans, place, slotAt, slot, ground, pen }
  // Later elements cover earlier ones: bars hide the grid, the category line lies over the feet of
  // the bars, and curves lie over that line. The line is drawn at nought, or at the nearest end of
  // a scale that leaves nought out; from 20 to 80 it is at 20.
  return [
    ...grid,
    ...numbers,
    ...(kind === 'line' ? [] : drawBars(bars)),
    ...(categoryAxis.line === undefined
      ? []
      : [across(Math.min(scale.max, Math.max(scale.min, 0)), categoryAxis.line)]),
    ...(kind === 'line' ? drawCurves(bars) : []),
    ...(areSlanted ? drawSlantedNames(nameLines.flat(), chart, plot, bars) : drawNames(nameLines, chart, plot, bars)),
  ]
}

const LINE = 1.2
const MAX_LINES = 3

/**
 * What the helpers share. `place` and `slotAt` read the plot, so this is put together only once
 * the plot has its final edges.
 */
interface Bars {
  chart: ChartData
  spans: Span[][]
  /** Where a value lies along its axis, and where the place of a category begins on the other. */
  place(value: number): number
  slotAt(index: number): number
  /**
   * Room of one category along its axis, gaps included.
   */
  slot: number
  ground: string
  pen: ChartPen
}

/** From where to where a value reaches. */
type Span = readonly [from: number, to: number]

/** For each series, and in it for each category. */
function spansOf({ series, categories, stacking, kind }: ChartData): Span[][] {
  // Signs are dropped for the total, so in a percent chart 3 and -1 become 75% upwards and 25%
  // downwards.
  const totals = categories.map((_, index) => series.reduce((sum, { values }) => sum + Math.abs(values[index] ?? 0), 0))
  // How far each category is filled so far, upwards and downwards apart, so that negative values
  // don't eat into positive ones.
  const ends = categories.map(() => ({ up: 0, down: 0 }))
  return series.map(({ values }) =>
    categories.map((_, index): Span => {
      // Missing values count as nought and leave the stack as it is. A total of nought is replaced
      // by 1 to avoid dividing by it.
      const value = (values[index] ?? 0) / (stacking === 'percent' ? totals[index]! || 1 : 1)
      // Bars start from nought. The span of a line has no length, as drawCurves reads only where
      // it ends.
      if (stacking === 'none') return [kind === 'line' ? value : 0, value]
      const side = value < 0 ? 'down' : 'up'
      // In one category, 3, -2 and 4 give the spans 0 to 3, 0 to -2 and 3 to 7.
      const from = ends[index]![side]
      ends[index]![side] += value
      return [from, from + value]
    }),
  )
}

/** Steps are 1, 2 or 5, and so many zeros. */
function scaleFor(values: readonly number[], axis: ChartAxis, most: number) {
  // Nought belongs to the scale unless the axis itself sets a limit that leaves it out.
  const low = axis.min ?? Math.min(0, ...values)
  const high = axis.max ?? Math.max(low < 0 ? 0 : low, ...values)
  // Equal ends would give a range of nought and no usable step, so 1 stands in.
  const range = high - low || 1
  // The power of ten at or below the smallest step allowed. For a range of 87 and at most 9 steps,
  // 87 / 9 is about 9.7 and the unit is 1; of 1, 2, 5 and 10 the first that gives no more than 9
  // steps is 10.
  const unit = 10 ** Math.floor(Math.log10(range / Math.min(most, 10)))
  const usual = [1, 2, 5, 10].map((factor) => factor * unit).find((step) => range / step <= Math.min(most, 10))
  // A step from the chart is taken only if it cuts the range into fewer than 100 parts, which
  // keeps a tiny one from making a flood of ticks.
  const step = axis.step !== undefined && axis.step > range / 100 ? axis.step : (usual ?? range)
  const min = axis.min ?? Math.floor(low / step) * step
  // With neither numbers nor grid to show, the scale needn't end on a round value and stops at the
  // highest value instead.
  const isExact = axis.isHidden && axis.grid === undefined
  // Otherwise the end is rounded up to a whole step, with at least one: 87 in steps of 10 ends at
  // 90. The tiny subtraction keeps rounding noise from adding a step.
  const max = axis.max ?? (isExact ? low + range : min + Math.max(1, Math.ceil((high - min) / step - 1e-9)) * step)
  // A quotient such as 0.3 / 0.1 comes out just below 3, so a little is added before rounding
  // down. Ticks are cut to 12 digits for the same reason: 3 * 0.1 becomes 0.3 again.
  const count = Math.floor((max - min) / step + 1e-9)
  return {
    min,
    max,
    ticks: Array.from({ length: count + 1 }, (_, index) => Number((min + index * step).toPrecision(12))),
  }
}

function drawBars({ chart, spans, place, slotAt, slot, pen }: Bars): SvgElement[] {
  const { series, stacking, gap, overlap, kind } = chart
  const step = 1 - overlap
  const beside = stacking === 'none' ? 1 + (series.length - 1) * step : 1
  // `beside` is the width of a category's bars, counted in thicknesses. Two series without overlap
  // and a gap of 1.5 share a slot of 70 as 70 / 3.5 = 20 each; the bars start 15 and 35 pixels
  // into the slot.
  const thickness = slot / (beside + gap)
  return series.flatMap((one, order) =>
    one.values.flatMap((value, index) => {
      // readChart makes the categories as long as the longest series, so there is a span for each
      // value.
      const [from, to] = spans[order]![index]!
      if (value === undefined) return []
      const position = stacking === 'none' ? order * step : 0
      const start = slotAt(index) + (slot - thickness * beside) / 2 + position * thickness
      // A rectangle can't have a negative width or height, and which end has the smaller pixel
      // depends on sign, direction and axis.
      const [low, high] = [place(from), place(to)].toSorted((first, second) => first - second) as [number, number]
      const fill = one.pointColours.get(index) ?? one.colour
      const bar =
        kind === 'bar'
          ? { x: low, y: start, width: high - low, height: thickness }
          : { x: start, y: low, width: thickness, height: high - low }
      const drawn = shape('rect', { ...bar, fill })
      if (!one.labels) return [drawn]
      const { look, format } = one.labels
      const text = formatValue(value, format)
      const middle = start + thickness / 2
      const isUp = to >= from
      // Stacked bars touch each other, so their labels go in the middle; otherwise a label stands
      // just beyond the end of its bar.
      const along = stacking === 'none' ? place(to) : (low + high) / 2
      if (kind === 'bar') {
        const anchor = stacking === 'none' ? (isUp ? 'start' : 'end') : 'middle'
        const distance = stacking === 'none' ? (isUp ? 6 : -6) : 0
        return [drawn, pen.write(text, along + distance, middle + look.size * 0.35, look, anchor)]
      }
      // Text stands on its y: a label above needs only a small gap, while one below must go down
      // by its own height as well.
      const distance = stacking === 'none' ? (isUp ? -look.size * 0.4 : look.size * 1.1) : look.size * 0.35
      return [drawn, pen.write(text, middle, along + distance, look, 'middle')]
    }),
  )
}

/** A line stops where a value is missing. */
function drawCurves({ chart, spans, place, slotAt, slot, ground, pen }: Bars): SvgElement[] {
  return chart.series.flatMap((one: ChartSeries, order) => {
    // Missing points are dropped, but the others keep their index, which the path below needs to
    // find the gaps.
    const points = one.values.flatMap((value, index) =>
      value === undefined ? [] : [{ value, index, x: slotAt(index) + slot / 2, y: place(spans[order]![index]![1]) }],
    )
    // A point is joined only to a direct neighbour. With values at 0, 2 and 3 the commands are M,
    // M and L, so the curve breaks after the first.
    const d = points
      .map(
        ({ x, y, index }, position) =>
          `${points[position - 1]?.index === index - 1 ? 'L' : 'M'}${x.toFixed(2)} ${y.toFixed(2)}`,
      )
      .join('')
    const curve = shape('path', {
      d,
      fill: 'none',
      stroke: one.colour,
      'stroke-width': 3.5,
      'stroke-linejoin': 'round',
    })
    const marks = one.hasMarkers
      ? points.map(({ x, y }) =>
          shape('circle', { cx: x, cy: y, r: 5, fill: one.colour, stroke: ground, 'stroke-width': 1.5 }),
        )
      : []
    const { labels } = one
    const texts = labels
      ? points.map(({ x, y, value }) =>
          pen.write(formatValue(value, labels.format), x, y - labels.look.size * 0.7, labels.look, 'middle'),
        )
      : []
    // Markers must come after the curve to lie on it, and texts after both.
    return [curve, ...marks, ...texts]
  })
}

/** Where there is no room for all names, every second one stands there, or fewer. */
function drawNames(
  names: readonly string[][],
  { kind, categoryAxis: { look } }: ChartData,
  plot: Area,
  { slotAt, slot, pen }: Bars,
): SvgElement[] {
  const lineHeight = look.size * LINE
  // Columns need two letter sizes for each name, lying bars one line. With letters of 16 and slots
  // of 10 pixels, ceil(32 / 10) = 4, so every fourth name is written.
  const every = Math.max(1, Math.ceil((kind === 'bar' ? lineHeight : look.size * 2) / slot))
  return names.flatMap((lines, index) => {
    if (index % every !== 0) return []
    const middle = slotAt(index) + slot / 2
    // Beside lying bars the lines are centred on the middle of the slot. Under columns they run
    // downwards from the plot and stop where the room kept for them ends.
    return kind === 'bar'
      ? lines.map((line, row) =>
          pen.write(
            line,
            plot.left - 8,
            middle + (row - (lines.length - 1) / 2) * lineHeight + look.size * 0.35,
            look,
            'end',
          ),
        )
      : lines
          .slice(0, MAX_LINES)
          .map((line, row) =>
            pen.write(line, middle, plot.bottom + look.size * 1.35 + row * lineHeight, look, 'middle'),
          )
  })
}

/** Names that are longer than their columns are wide. */
function drawSlantedNames(
  names: readonly string[],
  { categoryAxis: { look } }: ChartData,
  plot: Area,
  { slotAt, slot, pen }: Bars,
): SvgElement[] {
  // Slanted neighbours are only slot / √2 apart, measured across their lines. Letters of 16 need
  // slots of about 27 pixels; with slots of 20, every second name is written.
  const every = Math.max(1, Math.ceil((look.size * LINE * Math.SQRT2) / slot))
  return names.flatMap((name, index) => {
    if (index % every !== 0) return []
    const [x, y] = [slotAt(index) + slot / 2 + look.size * 0.35, plot.bottom + look.size * 0.9]
    const text = pen.write(name, x, y, look, 'end')
    // Turning around the point where the text ends keeps that end below its column, while the
    // beginning swings down to the left.
    return [{ ...text, attributes: { ...text.attributes, transform: `rotate(-45 ${round(x)} ${round(y)})` } }]
  })
}

function shortened(text: string, width: number, widthOf: (text: string) => number): string {
  if (widthOf(text) <= width) return text
  // Splits by code points, so that a sign made of two units isn't cut in half. At least one stays,
  // even if it is too wide.
  const signs = Array.from(text)
  while (signs.length > 1 && widthOf(`${signs.join('').trimEnd()}…`) > width) signs.pop()
  return `${signs.join('').trimEnd()}…`
}
