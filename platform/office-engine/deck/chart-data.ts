/*
 * Turns the XML of a chart into a plain record, so that the drawing code needs to know nothing of
 * XML. readChart accepts a plot with a single group of a known kind and reads names and values
 * from the points cached in the part. Looks are inherited: the part's own text look is the base
 * for title, legend, axes and labels. Most absent settings get a default, while a chart without
 * points or with too many gives undefined. formatValue writes the category names here and the
 * numbers in the drawing code.
 */
import { childOf, descendants, elementsOf, textOf, type XmlElement } from '@quillstead/office-package/xml'
import type { ColourOf } from './theme-colours.ts'

/** What a chart shows and how, as its part of the presentation says. Sizes are in pixels. */
export interface ChartData {
  kind: 'column' | 'bar' | 'line' | 'pie' | 'doughnut'
  stacking: 'none' | 'stacked' | 'percent'
  title: { text: string; look: TextLook } | undefined
  legend: { position: string; look: TextLook } | undefined
  /**
   * Already formatted for display, and at least as many as the values of the longest series.
   */
  categories: string[]
  series: ChartSeries[]
  categoryAxis: ChartAxis
  valueAxis: ChartAxis
  /** Between bars, as parts of their width. */
  gap: number
  /** Of bars beside each other, in parts of their thickness. Below nought they stand apart. */
  overlap: number
  /** Of a doughnut, as a part of its width. */
  hole: number
}

export interface ChartSeries {
  name: string
  /**
   * Undefined marks a missing point, which is not the same as nought: it gets no bar and breaks a
   * line.
   */
  values: (number | undefined)[]
  colour: string
  /** Where single ones have their own. */
  pointColours: ReadonlyMap<number, string>
  hasMarkers: boolean
  /**
   * `isShare` asks for the part of the whole instead of the value; it and `isOutside` matter only
   * to slices.
   */
  labels: { look: TextLook; format: string; isShare: boolean; isOutside: boolean } | undefined
}

export interface ChartAxis {
  isHidden: boolean
  isReversed: boolean
  look: TextLook
  format: string
  /** Colours; nothing for lines that don't show. */
  line: string | undefined
  grid: string | undefined
  min: number | undefined
  max: number | undefined
  /**
   * The limits and the step are wishes of the chart. Where they are undefined, the scale is worked
   * out from the values.
   */
  step: number | undefined
}

export interface TextLook {
  size: number
  isBold: boolean
  colour: string
}

/** Nothing for kinds that are left to the library. */
export function readChart(part: XmlElement, colourOf: ColourOf): ChartData | undefined {
  const chart = childOf(part, 'chart')
  const plot = childOf(chart, 'plotArea')
  // Each kind of chart in the plot has its own group. More than one means a mixed chart, which is
  // refused below.
  const groups = plot ? elementsOf(plot).filter(({ name }) => name.endsWith('Chart')) : []
  const [group] = groups
  const kind = group && kindOf(group)
  if (!plot || !kind || groups.length > 1) return undefined

  const colour = (name: string): string => colourOf(named(name)) ?? '#808080'
  const usual = { size: USUAL_SIZE, isBold: false, colour: colour('tx1') }
  // Each property falls back on its own, so a holder that sets only bold keeps the size and colour
  // of the base.
  const lookIn = (holder: XmlElement | undefined, base: TextLook): TextLook => {
    const [given] = descendantsOf(childOf(holder, 'txPr') ?? childOf(childOf(holder, 'tx'), 'rich'), 'defRPr')
    const { sz, b } = given?.attributes ?? {}
    // Sizes are given in hundredths of a point: 1800 is 18 points, or 24 pixels.
    return {
      size: sz === undefined ? base.size : (Number(sz) / 100) * PIXELS_PER_POINT,
      isBold: b === undefined ? base.isBold : b === '1',
      colour: colourOf(childOf(given, 'solidFill')) ?? base.colour,
    }
  }
  const look = lookIn(part, usual)

  const readAxis = (axis: XmlElement | undefined): ChartAxis => {
    const scaling = childOf(axis, 'scaling')
    const lineOf = (holder: XmlElement | undefined): string | undefined => {
      const line = childOf(childOf(holder, 'spPr'), 'ln')
      // Only an explicit `noFill` hides a line. One without a colour of its own gets the light
      // grey.
      return childOf(line, 'noFill') ? undefined : (colourOf(childOf(line, 'solidFill')) ?? LINE_COLOUR)
    }
    const grid = childOf(axis, 'majorGridlines')
    // Also called without an axis, which then counts as hidden and has neither line nor grid.
    return {
      isHidden: !axis || isOn(axis, 'delete') || valueOf(axis, 'tickLblPos') === 'none',
      isReversed: valueOf(scaling, 'orientation') === 'maxMin',
      look: lookIn(axis, look),
      format: childOf(axis, 'numFmt')?.attributes.formatCode ?? 'General',
      line: axis && lineOf(axis),
      grid: grid && lineOf(grid),
      min: numberOf(scaling, 'min'),
      max: numberOf(scaling, 'max'),
      step: numberOf(axis, 'majorUnit'),
    }
  }

  const series = elementsOf(group).filter(({ name }) => name === 'ser')
  const readSeries = (one: XmlElement, index: number): ChartSeries => {
    // Series of a line chart have their colour on the outline, the others on the fill.
    const fillOf = (holder: XmlElement | undefined): string | undefined => {
      const properties = childOf(holder, 'spPr')
      return colourOf(childOf(kind === 'line' ? childOf(properties, 'ln') : properties, 'solidFill'))
    }
    // Labels of the series win over those of the whole group; the two are not mixed.
    const labels = childOf(one, 'dLbls') ?? childOf(group, 'dLbls')
    const isShare = isOn(labels, 'showPercent')
    const isLabelled = labels && !isOn(labels, 'delete') && (isShare || isOn(labels, 'showVal'))
    const points = elementsOf(one).filter(({ name }) => name === 'dPt')
    // Slices get different colours unless the chart explicitly says no.
    const isVaried = (kind === 'pie' || kind === 'doughnut') && valueOf(group, 'varyColors') !== '0'
    const accents = isVaried
      ? cachedIn(childOf(one, 'val')).texts.map((_, place) => [place, accentOf(place)] as const)
      : []
    return {
      name: cachedIn(childOf(one, 'tx')).texts[0] ?? '',
      values: Array.from(cachedIn(childOf(one, 'val')).texts, (text) => {
        // Array.from also visits the gaps that cachedIn leaves. Points 0 and 2 with 4 and 6 become
        // 4, undefined, 6.
        const value = Number(text ?? Number.NaN)
        return Number.isFinite(value) ? value : undefined
      }),
      colour: fillOf(one) ?? accentOf(index),
      pointColours: new Map([
        ...accents,
        ...points.flatMap((point) => {
          // In a Map the later entry for a key wins, so a point's own fill replaces its accent.
          const own = fillOf(point)
          return own ? [[Number(valueOf(point, 'idx')), own] as const] : []
        }),
      ]),
      hasMarkers: valueOf(childOf(one, 'marker'), 'symbol') !== 'none' && isOn(group, 'marker'),
      labels: isLabelled
        ? {
            look: lookIn(labels, look),
            format: childOf(labels, 'numFmt')?.attributes.formatCode ?? cachedIn(childOf(one, 'val')).format,
            isShare,
            isOutside: valueOf(labels, 'dLblPos') === 'outEnd',
          }
        : undefined,
    }
  }
  // Goes round the six accents of the theme: index 6 gets the first again. It has to be defined
  // before readSeries runs, which calls it.
  const accentOf = (index: number): string => colour(`accent${(index % 6) + 1}`)

  const read = series.map(readSeries)
  // Category names come from the first series alone. Places without a name are numbered from 1
  // further down.
  const { texts: categories, format } = cachedIn(series[0] && childOf(series[0], 'cat'))
  const longest = Math.max(categories.length, ...read.map(({ values }) => values.length))
  // Past this check there is at least one series, since categories are read from one too.
  // `read[0]!` and the drawing of slices and legends rely on it.
  if (longest === 0 || longest > MAX_POINTS) return undefined
  const title = childOf(chart, 'title')
  // A title without text of its own shows the name of the first series; if that is empty as well,
  // there is no title.
  const titleText = title && (textOf(childOf(title, 'tx') ?? title).trim() || read[0]!.name)
  const legend = childOf(chart, 'legend')
  const grouping = valueOf(group, 'grouping')
  return {
    kind,
    stacking: grouping === 'percentStacked' ? 'percent' : grouping === 'stacked' ? 'stacked' : 'none',
    title: titleText ? { text: titleText, look: lookIn(title, { ...look, size: look.size * 1.2 }) } : undefined,
    legend: legend && { position: valueOf(legend, 'legendPos') ?? 'r', look: lookIn(legend, look) },
    categories: Array.from({ length: longest }, (_, index) =>
      formatValue(categories[index] ?? String(index + 1), format),
    ),
    series: read,
    categoryAxis: readAxis(childOf(plot, 'catAx') ?? childOf(plot, 'dateAx')),
    valueAxis: readAxis(childOf(plot, 'valAx')),
    gap: (numberOf(group, 'gapWidth') ?? 150) / 100,
    overlap: (numberOf(group, 'overlap') ?? 0) / 100,
    hole: kind === 'doughnut' ? (numberOf(group, 'holeSize') ?? 50) / 100 : 0,
  }
}

/**
 * An inch has 96 pixels and 72 points.
 */
export const PIXELS_PER_POINT = 4 / 3
const USUAL_SIZE = 12 * PIXELS_PER_POINT
const LINE_COLOUR = '#bfbfbf'
/** More can't be told from each other. */
const MAX_POINTS = 2000

function kindOf(group: XmlElement): ChartData['kind'] | undefined {
  switch (group.name) {
    case 'barChart':
      return valueOf(group, 'barDir') === 'bar' ? 'bar' : 'column'
    case 'lineChart':
      return 'line'
    case 'pieChart':
      return 'pie'
    case 'doughnutChart':
      return 'doughnut'
    // Kinds not named above end up here, and readChart then gives up on the chart.
    default:
      return undefined
  }
}

/**
 * Wraps the name of a theme colour as the XML would, so that it goes through the same lookup as
 * colours read from the part.
 */
function named(val: string): XmlElement {
  return { name: 'solidFill', attributes: {}, children: [{ name: 'schemeClr', attributes: { val }, children: [] }] }
}

/** Office programs keep what they last read from the chart's workbook. */
function cachedIn(holder: XmlElement | undefined): { texts: (string | undefined)[]; format: string } {
  // The names are in order of preference, and only the first cache found is read.
  const caches = ['strCache', 'numCache', 'strLit', 'numLit', 'lvl'].flatMap((name) => [...descendantsOf(holder, name)])
  const texts: (string | undefined)[] = []
  for (const point of caches[0] ? elementsOf(caches[0]) : []) {
    // Points are placed by their index, so left-out ones stay gaps. A missing index becomes NaN
    // and fails both comparisons. The upper limit keeps a huge index from stretching the array,
    // yet lets in one place more than allowed, by which readChart can tell that there are too
    // many.
    const place = Number(point.attributes.idx)
    if (point.name === 'pt' && place >= 0 && place <= MAX_POINTS) texts[place] = textOf(childOf(point, 'v') ?? point)
  }
  const format = childOf(caches[0], 'formatCode')
  return { texts, format: format ? textOf(format) : 'General' }
}

/** Writes numbers as a format such as `#,##0.0" k €"` says. What is no number stays. */
export function formatValue(value: string | number, format: string): string {
  // Number('') is 0, so empty text has to be caught separately.
  const number = Number(value)
  if (value === '' || !Number.isFinite(number)) return String(value)
  const [positive = '', negative] = format.split(';')
  // A second section after `;` is for negative numbers and brings its own sign: -5 as `0;(0)`
  // gives (5).
  const pattern = number < 0 && negative ? negative : positive
  // Quoted text and brackets go first, so that their letters and digits aren't taken for codes.
  // The word Standard has a d in it and must not count as a date.
  const bare = pattern.replace(/"[^"]*"|\[[^\]]*\]/g, '')
  if (/[ymd]/i.test(bare) && !/general|standard/i.test(bare)) return dateOf(number)
  const isPart = bare.includes('%')
  const [, digits = ''] = /\.([0#?]+)/.exec(bare) ?? []
  const isGeneral = !/[0#]/.test(bare)
  const amount = Math.abs(isPart ? number * 100 : number)
  // With `0.0#` there are at most two decimals and at least one: 1234.5 is first written 1234.50
  // and then loses the last nought. Without digits in the pattern, up to ten decimals are kept,
  // less the noughts at their end.
  const most = isGeneral ? 10 : digits.length
  const least = digits.replace(/[^0]/g, '').length
  const [whole = '', decimals = ''] = amount.toFixed(most).split('.')
  const shown = decimals.slice(0, least) + decimals.slice(least).replace(/0+$/, '')
  const text = (bare.includes(',') ? whole.replace(/\B(?=(\d{3})+$)/g, ',') : whole) + (shown && `.${shown}`)
  // Keeps the currency sign out of `[$€-407]` and drops other brackets, padding, fill signs,
  // quotes and backslashes.
  const literal = (part: string): string =>
    part.replace(/\[\$([^\]-]*)[^\]]*\]/g, '$1').replace(/\[[^\]]*\]|_.|\*.|["\\]/g, '')
  // What stands before and after the digits of the pattern is written around the number, so `0%`
  // turns 0.256 into 26%.
  const [before = '', after = ''] = isGeneral ? [] : pattern.split(/[#0?][#0?,.]*/, 2)
  const sign = number < 0 && !(negative && pattern === negative) ? '−' : ''
  return `${sign}${literal(before)}${text}${literal(after)}`
}

/** They count days since the end of 1899. */
function dateOf(days: number): string {
  // Day 1 is the last day of 1899. The result is year, month and day whatever the pattern says,
  // and the time of day is cut off.
  return new Date(Date.UTC(1899, 11, 30) + days * 86_400_000).toISOString().slice(0, 10)
}

function valueOf(element: XmlElement | undefined, name: string): string | undefined {
  return childOf(element, name)?.attributes.val
}

function numberOf(element: XmlElement | undefined, name: string): number | undefined {
  // Absent and unreadable numbers both become undefined, so callers can use `??` for their
  // defaults.
  const value = Number(valueOf(element, name) ?? Number.NaN)
  return Number.isFinite(value) ? value : undefined
}

/** The value may be left out where it is true. */
function isOn(element: XmlElement | undefined, name: string): boolean {
  // An element that isn't there counts as off.
  const child = childOf(element, name)
  return child !== undefined && child.attributes.val !== '0' && child.attributes.val !== 'false'
}

function descendantsOf(element: XmlElement | undefined, name: string): Iterable<XmlElement> {
  return element ? descendants(element, name) : []
}
