import { type CellPlace, contains } from '@quillstead/office-package/cell-places'
import { areasOf, type ReadArea } from '@quillstead/office-package/formulas'
import { childOf, descendants, elementsOf, textOf, type XmlElement } from '@quillstead/office-package/xml'
import type { Chart } from './page.ts'

/** A cell of a chart's workbook, and what it holds from now on. */
export interface ChartCell {
  /** Undefined for the only one. */
  sheet: string | undefined
  place: CellPlace
  value: number | string | null
}

/** Writes into a workbook, and answers what follows from that in other cells. */
export type ChangeWorkbook = (
  workbook: Uint8Array,
  cells: readonly ChartCell[],
) => Promise<{ bytes: Uint8Array; calculated: readonly ChartCell[] }>

/**
 * Changes what a chart shows, and leaves how it looks as somebody may have made it. Answers the cells of its workbook that
 * change as well; nothing when the chart has to be written anew. Some programs leave charts without a workbook.
 */
export function changeValues(
  part: XmlElement,
  before: Chart,
  after: Chart,
  hasWorkbook: boolean,
): ChartCell[] | undefined {
  const isSameKind = before.type === after.type && (after.unit === undefined || after.unit === before.unit)
  const isSameSize =
    before.series.length === after.series.length && before.categories.length === after.categories.length
  if (!isSameKind || !isSameSize) return undefined
  const series = [...descendants(part, 'ser')]
  const changes = after.series.flatMap(({ name, values }, order) => {
    const old = before.series[order]!
    const [names, categories, numbers] = ['tx', 'cat', 'val'].map((holder) => childOf(series[order], holder))
    return [
      ...(name === old.name ? [] : [{ holder: names, index: 0, value: name }]),
      ...changed(before.categories, after.categories).map((change) => ({ holder: categories, ...change })),
      ...changed(old.values, values).map((change) => ({ holder: numbers, ...change })),
    ]
  })
  const places = changes.map(({ holder, index, value }) => placeIn(holder, index, value, hasWorkbook))
  if (places.some((place) => place === undefined)) return undefined
  return changes.flatMap(({ index, value }, change) => {
    const { cache, cell } = places[change]!
    writePoint(cache, index, value)
    return cell ? [{ ...cell, value }] : []
  })
}

/** Brings the chart what its workbook has calculated. */
export function takeValues(part: XmlElement, calculated: readonly ChartCell[]): void {
  for (const kind of ['num', 'str']) {
    for (const reference of descendants(part, `${kind}Ref`)) {
      const [cache, area] = [childOf(reference, `${kind}Cache`), areaOf(reference)]
      for (const cell of cache && area ? calculated : []) {
        const isMeant = cell.sheet?.toLowerCase() === (area!.sheet ?? cell.sheet)?.toLowerCase()
        if (!isMeant || !contains(area!, cell.place)) continue
        const index = cell.place.row - area!.first.row + cell.place.column - area!.first.column
        writePoint(cache!, index, cell.value)
      }
    }
  }
}

function changed<Value>(before: readonly Value[], after: readonly Value[]): { index: number; value: Value }[] {
  return after.flatMap((value, index) => (value === before[index] ? [] : [{ index, value }]))
}

/** Where a value is kept: in the chart itself, and in a cell of its workbook. */
function placeIn(
  holder: XmlElement | undefined,
  index: number,
  value: ChartCell['value'],
  hasWorkbook: boolean,
): { cache: XmlElement; cell?: Pick<ChartCell, 'sheet' | 'place'> } | undefined {
  const reference = childOf(holder, 'numRef') ?? childOf(holder, 'strRef')
  const cache = childOf(reference, 'numCache') ?? childOf(reference, 'strCache')
  // Days among the names are numbers with a format.
  if (!reference || !cache || (cache.name === 'numCache' && typeof value === 'string')) return undefined
  if (!hasWorkbook) return { cache }
  const area = areaOf(reference)
  if (!area) return undefined
  const { first, last, sheet } = area
  const [rows, columns] = [last.row - first.row + 1, last.column - first.column + 1]
  const count = Number(childOf(cache, 'ptCount')?.attributes.val)
  // Hidden cells have no place in the chart.
  if (Math.min(rows, columns) !== 1 || Math.max(rows, columns) !== count) return undefined
  const place = columns === 1 ? { ...first, row: first.row + index } : { ...first, column: first.column + index }
  return { cache, cell: { sheet, place } }
}

function areaOf(reference: XmlElement): ReadArea | undefined {
  const formula = childOf(reference, 'f')
  const areas = formula ? areasOf(textOf(formula)) : []
  return areas.length === 1 ? areas[0] : undefined
}

function writePoint(cache: XmlElement, index: number, value: ChartCell['value']): void {
  const others = elementsOf(cache).filter(({ name, attributes }) => name !== 'pt' || attributes.idx !== String(index))
  const known = elementsOf(cache).find(({ name, attributes }) => name === 'pt' && attributes.idx === String(index))
  const { prefix } = cache
  const point: XmlElement = {
    ...(known ?? { name: 'pt', prefix, attributes: { idx: String(index) } }),
    children: [{ name: 'v', prefix, attributes: {}, children: [String(value)] }],
  }
  const next = others.findIndex(({ name, attributes }) => {
    return name === 'extLst' || (name === 'pt' && Number(attributes.idx) > index)
  })
  cache.children = value === null ? others : others.toSpliced(next === -1 ? others.length : next, 0, point)
}
