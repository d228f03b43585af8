/*
 * Turns chart data into the form in which it is drawn, or refuses it with a WritingError of the
 * code bad_chart. checkedChart tests the type first, then that there is something to show, then
 * the counts, and only then reads the values through numberOf. chartFrom makes a Chart of data
 * read from a file, without these checks. Both give each series exactly one value for each
 * category.
 */
import type { ChartData } from '../deck/chart-data.ts'
import type { Chart } from './page.ts'
import { WritingError } from './writing-error.ts'

const TYPES: readonly Chart['type'][] = ['column', 'stacked', 'bar', 'line', 'pie', 'doughnut']
/** More can't be told from each other, or have no room for their names. */
const MOST = {
  categories: { column: 24, stacked: 24, bar: 14, line: 400, pie: 8, doughnut: 8 },
  series: { column: 5, stacked: 5, bar: 4, line: 6, pie: 1, doughnut: 1 },
}

/** A chart as it can be drawn. Numbers that came as texts are numbers, and what is missing at the end is unknown. */
export function checkedChart({ type, unit, categories, series }: Chart): Chart {
  if (!TYPES.includes(type))
    refuse(`There are no charts of the type "${type}". Take one of these: ${TYPES.join(', ')}.`)
  if (categories.length === 0 || series.length === 0)
    refuse('A chart needs categories, and a series with their values.')
  for (const [kind, list] of [
    ['categories', categories],
    ['series', series],
  ] as const) {
    // The type has to be checked before this, or the limit would be undefined. A pie with eight
    // categories passes, one with nine is refused.
    const most = MOST[kind][type]
    if (list.length <= most) continue
    refuse(`The chart has ${list.length} ${kind}, and a chart of the type "${type}" shows ${most} at most. Join some.`)
  }
  const checked = series.map(({ name, values }) => {
    if (values.length > categories.length) {
      refuse(`"${name}" has ${values.length} values, and there are ${categories.length} categories.`)
    }
    // Goes by the categories: with two of them, [1] becomes [1, null].
    return { name: String(name), values: categories.map((_, index) => numberOf(values[index] ?? null, name)) }
  })
  const numbers = checked.flatMap(({ values }) => values.filter((value) => value !== null))
  // Zeros count as numbers, so only a chart of nothing but nulls ends here.
  if (numbers.length === 0) refuse('The chart has no numbers.')
  if ((type === 'pie' || type === 'doughnut') && numbers.some((value) => value < 0)) {
    refuse(`A ${type} can't show negative values. Take columns.`)
  }
  // A blank unit leaves no `unit` key at all.
  return { type, categories: categories.map(String), series: checked, ...(unit?.trim() && { unit: unit.trim() }) }
}

/** What other programs left of a chart; nothing for kinds that can't be written. */
export function chartFrom({ kind, stacking, categories, series, valueAxis }: ChartData): Chart | undefined {
  if (stacking === 'percent' || (stacking === 'stacked' && kind !== 'column')) return undefined
  const format = series[0]?.labels?.format ?? valueAxis.format
  // The format `#,##0" MWh"` gives "MWh".
  const unit = /"\s*([^"]+?)\s*"/.exec(format)?.[1]
  return {
    type: stacking === 'stacked' ? 'stacked' : kind,
    ...(unit && { unit }),
    categories,
    series: series.map(({ name, values }) => ({
      name,
      values: categories.map((_, index) => values[index] ?? null),
    })),
  }
}

/** "1,200", "42 %" and "€ 3.5" are numbers as well; so is "3,5". */
function numberOf(value: number | string | null, name: string): number | null {
  if (value === null || value === '') return null
  if (typeof value === 'number' && Number.isFinite(value)) return value
  const digits = String(value)
    .replace(/[\s%€$£¥'’_]/gu, '')
    .replace('−', '-')
  // Three digits after each comma make it a thousands sign: "1,200" is 1200, but "3,5" is 3.5.
  const plain = /^-?\d{1,3}(,\d{3})+(\.\d+)?$/.test(digits) ? digits.replaceAll(',', '') : digits.replace(',', '.')
  // Number('') would be 0, so a lone "%" would pass as zero.
  const number = plain === '' ? Number.NaN : Number(plain)
  if (Number.isFinite(number)) return number
  return refuse(`"${value}" in "${name}" is no number. Put null where a value isn't known.`)
}

function refuse(message: string): never {
  throw new WritingError('bad_chart', message)
}
