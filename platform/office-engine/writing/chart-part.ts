/*
 * Builds the XML of a bar, column, stacked, line, pie or doughnut chart as text out of nested
 * tags, and parses the whole once at the end. Whether values stand in the chart is decided first
 * and handed down to the labels and the axes, so that numbers are shown by one of them and not by
 * both. Each series refers to cells of Sheet1 and also carries a copy of what they hold. These
 * references count on names in row 1, categories in column A, and one column for each series after
 * it.
 */
import { columnLetters } from '@quillstead/office-package/cell-places'
import { parseXml, type XmlElement } from '@quillstead/office-package/xml'
import { escapeXml, tag } from '@quillstead/office-package/write-xml'
import type { Chart } from './page.ts'

const CHART = 'http://schemas.openxmlformats.org/drawingml/2006/chart'
const DRAWING = 'http://schemas.openxmlformats.org/drawingml/2006/main'
const RELATIONS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
const TEXT_SIZE = 14

/**
 * A chart of office programs, in the colours of the theme. `workbook` is the reference to its numbers. Values stand in it
 * where there is room for them, and else beside an axis.
 */
export function writeChart(chart: Chart, workbook: string, hasRoom = true): XmlElement {
  // A round chart has no axis to read from, so it gets its values even when `hasRoom` is false.
  // Other charts get them with a single series only; from two series on, the value axis tells the
  // numbers.
  const hasValues = isRoundChart(chart) || (chart.series.length === 1 && hasRoom)
  const isRound = isRoundChart(chart)
  const { series } = chart
  const legend = tag(
    'c:legend',
    {},
    tag('c:legendPos', { val: isRound ? 'r' : 't' }),
    tag('c:overlay', { val: 0 }),
    textLook('tx2'),
  )
  // The chart format prescribes the order of child elements, here and in the helpers below, so a
  // new element has to go in at its own place and not simply at the end.
  return parseXml(
    tag(
      'c:chartSpace',
      { 'xmlns:c': CHART, 'xmlns:a': DRAWING, 'xmlns:r': RELATIONS },
      tag('c:roundedCorners', { val: 0 }),
      tag(
        'c:chart',
        {},
        tag('c:autoTitleDeleted', { val: 1 }),
        tag('c:plotArea', {}, tag('c:layout'), plotOf(chart, hasValues), isRound ? '' : axesOf(chart, hasValues)),
        series.length > 1 || isRound ? legend : '',
        tag('c:plotVisOnly', { val: 1 }),
        tag('c:dispBlanksAs', { val: 'gap' }),
      ),
      tag('c:spPr', {}, NO_FILL, NO_LINE),
      tag('c:externalData', { 'r:id': workbook }, tag('c:autoUpdate', { val: 0 })),
    ),
  )
}

const NO_FILL = tag('a:noFill')
const NO_LINE = tag('a:ln', {}, NO_FILL)
/**
 * A plot finds its axes by these ids alone. They may be other numbers, but must differ from each
 * other and be the same in `plotOf` and `axesOf`.
 */
const CATEGORY_AXIS = 111
const VALUE_AXIS = 222

function isRoundChart({ type }: Chart): boolean {
  return type === 'pie' || type === 'doughnut'
}

function plotOf(chart: Chart, hasValues: boolean): string {
  const { type, series } = chart
  const all = series.map((_, index) => seriesOf(chart, index, hasValues)).join('')
  const varied = tag('c:varyColors', { val: isRoundChart(chart) ? 1 : 0 })
  const axes = tag('c:axId', { val: CATEGORY_AXIS }) + tag('c:axId', { val: VALUE_AXIS })
  if (type === 'pie') return tag('c:pieChart', {}, varied, all, tag('c:firstSliceAng', { val: 0 }))
  if (type === 'doughnut') {
    return tag('c:doughnutChart', {}, varied, all, tag('c:firstSliceAng', { val: 0 }), tag('c:holeSize', { val: 58 }))
  }
  if (type === 'line') {
    const grouping = tag('c:grouping', { val: 'standard' })
    return tag('c:lineChart', {}, grouping, varied, all, tag('c:marker', { val: 1 }), axes)
  }
  // At 100 the parts of a stack lie exactly in line with each other; at less they would stand side
  // by side in steps. The -5 leaves a narrow gap between the bars of one category. A single series
  // has no neighbour and needs neither.
  const overlap = type === 'stacked' ? 100 : series.length > 1 ? -5 : undefined
  return tag(
    'c:barChart',
    {},
    tag('c:barDir', { val: type === 'bar' ? 'bar' : 'col' }),
    tag('c:grouping', { val: type === 'stacked' ? 'stacked' : 'clustered' }),
    varied,
    all,
    tag('c:gapWidth', { val: 55 }),
    overlap === undefined ? '' : tag('c:overlap', { val: overlap }),
    axes,
  )
}

function seriesOf(chart: Chart, index: number, hasValues: boolean): string {
  const { type, categories, series } = chart
  const { name, values } = series[index]!
  const column = columnLetters(index + 1)
  const isRound = isRoundChart(chart)
  const colour = themeFill(accentOf(index))
  // One entry for each category, as a round chart colours its slices and not its series. The
  // outline in the background colour parts neighbouring slices.
  const slices = categories.map((_, idx) =>
    tag(
      'c:dPt',
      {},
      tag('c:idx', { val: idx }),
      tag('c:bubble3D', { val: 0 }),
      tag('c:spPr', {}, themeFill(accentOf(idx)), tag('a:ln', { w: 19_050 }, themeFill('bg1'))),
    ),
  )
  // Widths are in EMU, 12,700 to a point, so this line is 2.75 pt wide.
  const line = tag('a:ln', { w: 34_925, cap: 'rnd' }, colour, tag('a:round'))
  const marker = tag(
    'c:marker',
    {},
    tag('c:symbol', { val: 'circle' }),
    tag('c:size', { val: 7 }),
    tag('c:spPr', {}, colour, tag('a:ln', {}, themeFill('bg1'))),
  )
  // Row 1 holds the series name, so three categories fill rows 2 to 4 and give `$A$2:$A$4`.
  const last = categories.length + 1
  return tag(
    'c:ser',
    {},
    tag('c:idx', { val: index }),
    tag('c:order', { val: index }),
    tag('c:tx', {}, cached('str', `$${column}$1`, [name])),
    isRound ? '' : tag('c:spPr', {}, type === 'line' ? line : colour),
    type === 'line' ? marker : isRound ? '' : tag('c:invertIfNegative', { val: 0 }),
    ...(isRound ? slices : []),
    labelsOf(chart, hasValues),
    tag('c:cat', {}, cached('str', `$A$2:$A$${last}`, categories)),
    tag('c:val', {}, cached('num', `$${column}$2:$${column}$${last}`, values)),
    type === 'line' ? tag('c:smooth', { val: 0 }) : '',
  )
}

/** Values stand at the bars where there is no axis for them. A doughnut can't say where they stand. */
function labelsOf(chart: Chart, hasValues: boolean): string {
  const position = { column: 'outEnd', bar: 'outEnd', stacked: 'ctr', line: 't', pie: 'outEnd', doughnut: undefined }
  const val = position[chart.type]
  // These labels lie on the filled shape itself, so they take the background colour; the others
  // stand outside and take the text colour.
  const isInside = chart.type === 'doughnut' || chart.type === 'stacked'
  return tag(
    'c:dLbls',
    {},
    tag('c:numFmt', { formatCode: formatOf(chart), sourceLinked: 0 }),
    tag('c:spPr', {}, NO_FILL, NO_LINE),
    textLook(isInside ? 'bg1' : 'tx1', true),
    val === undefined ? '' : tag('c:dLblPos', { val }),
    ...['LegendKey', 'Val', 'CatName', 'SerName', 'Percent', 'BubbleSize'].map((part) =>
      tag(`c:show${part}`, { val: part === 'Val' && hasValues ? 1 : 0 }),
    ),
  )
}

function axesOf(chart: Chart, hasValues: boolean): string {
  // Lying bars would put the first category at the bottom. The category axis is therefore turned
  // round, which also moves the value axis to the top, hence the position `t` below.
  const isLying = chart.type === 'bar'
  const axis = (name: string, id: number, crosses: number, isHidden: boolean, ...rest: string[]): string => {
    const isValue = name === 'valAx'
    // Labels of categories stay at the low edge of the plot, so that bars below zero don't run
    // through them. A hidden value axis is still written, marked as deleted, because the category
    // axis refers to it.
    return tag(
      `c:${name}`,
      {},
      tag('c:axId', { val: id }),
      tag(
        'c:scaling',
        {},
        tag('c:orientation', { val: isLying && !isValue ? 'maxMin' : 'minMax' }),
        isValue ? zeroOf(chart) : '',
      ),
      tag('c:delete', { val: isHidden ? 1 : 0 }),
      tag('c:axPos', { val: isValue === isLying ? (isValue ? 't' : 'b') : 'l' }),
      isValue && !isHidden
        ? tag('c:majorGridlines', {}, tag('c:spPr', {}, tag('a:ln', { w: 6350 }, themeFill('accent6'))))
        : '',
      tag('c:numFmt', { formatCode: isValue ? formatOf(chart) : 'General', sourceLinked: 0 }),
      tag('c:majorTickMark', { val: 'none' }),
      tag('c:minorTickMark', { val: 'none' }),
      tag('c:tickLblPos', { val: isValue ? 'nextTo' : 'low' }),
      tag('c:spPr', {}, isValue ? NO_LINE : tag('a:ln', { w: 9525 }, themeFill('accent6'))),
      textLook('tx2'),
      tag('c:crossAx', { val: crosses }),
      tag('c:crosses', { val: 'autoZero' }),
      ...rest,
    )
  }
  return (
    axis('catAx', CATEGORY_AXIS, VALUE_AXIS, false, tag('c:noMultiLvlLbl', { val: 0 })) +
    axis('valAx', VALUE_AXIS, CATEGORY_AXIS, hasValues, tag('c:crossBetween', { val: 'between' }))
  )
}

/** Some programs begin just below the lowest value. Then 1,400 looks three times as much as 1,200. */
function zeroOf({ series }: Chart): string {
  const values = series.flatMap((one) => one.values).map((value) => value ?? 0)
  // Empty values count as zero here. With 3 and 5 the axis starts at zero, with -3 and -5 it ends
  // there, and with -3 and 5 both ends are left to the program, as zero lies between them anyway.
  if (values.every((value) => value >= 0)) return tag('c:min', { val: 0 })
  return values.every((value) => value <= 0) ? tag('c:max', { val: 0 }) : ''
}

/** The unit stands in the format, so the numbers stay numbers. It must not break from them. */
function formatOf({ unit, series }: Chart): string {
  // One fraction in any series gives all numbers a decimal place, so that 2 stands as 2.0 beside
  // 1.5.
  const isWhole = series.every(({ values }) => values.every((value) => value === null || Number.isInteger(value)))
  const number = isWhole ? '#,##0' : '#,##0.0#'
  // The unit is quoted text within the format, so a quote of its own would end it too early.
  return unit ? `${number}"\u00a0${unit.replaceAll('"', '')}"` : number
}

/** What a cell or a range of the workbook holds, for programs that don't open it. */
function cached(kind: 'str' | 'num', range: string, values: readonly (string | number | null)[]): string {
  // An empty value leaves out its point but keeps its number: 3, null, 5 gives the points 0 and 2
  // with a count of 3. Closing the gap would move 5 to the wrong category.
  const points = values.map((value, idx) =>
    value === null ? '' : tag('c:pt', { idx }, tag('c:v', {}, escapeXml(String(value)))),
  )
  const format = kind === 'num' ? tag('c:formatCode', {}, 'General') : ''
  return tag(
    `c:${kind}Ref`,
    {},
    tag('c:f', {}, `Sheet1!${range}`),
    tag(`c:${kind}Cache`, {}, format, tag('c:ptCount', { val: values.length }), ...points),
  )
}

/** The sixth accent is for lines. */
const ACCENTS = 5

function accentOf(index: number): string {
  // The index 4 gives `accent5`, and 5 gives `accent1` again, so the sixth series looks like the
  // first.
  return `accent${(index % ACCENTS) + 1}`
}

function themeFill(name: string): string {
  return tag('a:solidFill', {}, tag('a:schemeClr', { val: name }))
}

function textLook(colour: string, isBold = false): string {
  // Sizes are in hundredths of a point, so 14 becomes 1400.
  const look = tag('a:defRPr', { sz: TEXT_SIZE * 100, b: isBold ? 1 : 0 }, themeFill(colour))
  const paragraph = tag('a:p', {}, tag('a:pPr', {}, look), tag('a:endParaRPr', { lang: 'en-US' }))
  // A value must not break from its unit.
  return tag('c:txPr', {}, tag('a:bodyPr', { wrap: isBold ? 'none' : undefined }), tag('a:lstStyle'), paragraph)
}
