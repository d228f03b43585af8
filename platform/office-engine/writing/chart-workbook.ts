/*
 * Writes the smallest workbook that can hold a chart's numbers: one sheet, the relationships that
 * lead to it, and the content types. The chart becomes a grid of rows first, then cells, then XML
 * files that are packed together. The grid has to agree with the ranges that the chart part refers
 * to, which means series names in the first row, categories in the first column, and a sheet
 * called Sheet1.
 */
import { cellName } from '@quillstead/office-package/cell-places'
import { pack } from '@quillstead/office-package/pack'
import { escapeXml, tag } from '@quillstead/office-package/write-xml'
import type { Chart } from './page.ts'

const RELATIONS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006'
const SHEET = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main'
const FORMAT = 'application/vnd.openxmlformats-officedocument.spreadsheetml'

/** The numbers of a chart as a small workbook, which opens when somebody wants to edit them. */
export function writeWorkbook({ categories, series }: Chart): Uint8Array {
  // The corner above the categories stays empty. A series with fewer values than there are
  // categories is filled up with null, so each row has the same length.
  const rows: (string | number | null)[][] = [
    [null, ...series.map(({ name }) => name)],
    ...categories.map((category, index) => [category, ...series.map(({ values }) => values[index] ?? null)]),
  ]
  const cell = (value: string | number | null, column: number, row: number): string => {
    const r = cellName({ row, column })
    // No element at all for an empty cell. The others keep their places, since each one names its
    // own.
    if (value === null) return ''
    if (typeof value === 'number') return tag('c', { r }, tag('v', {}, String(value)))
    // The text stands in the cell itself, which spares the workbook a table of shared strings.
    return tag('c', { r, t: 'inlineStr' }, tag('is', {}, tag('t', {}, escapeXml(value))))
  }
  const data = rows.map((cells, row) =>
    tag('row', { r: row + 1 }, ...cells.map((value, column) => cell(value, column, row))),
  )
  // Each of the two files holds a single relationship, so both can use `rId1`; the sheet in the
  // workbook refers to this id.
  const reference = (type: string, Target: string): string =>
    tag(
      'Relationships',
      { xmlns: `${PACKAGE}/relationships` },
      tag('Relationship', { Id: 'rId1', Type: `${RELATIONS}/${type}`, Target }),
    )
  const files = {
    '[Content_Types].xml': tag(
      'Types',
      { xmlns: `${PACKAGE}/content-types` },
      tag('Default', { Extension: 'rels', ContentType: 'application/vnd.openxmlformats-package.relationships+xml' }),
      tag('Override', { PartName: '/xl/workbook.xml', ContentType: `${FORMAT}.sheet.main+xml` }),
      tag('Override', { PartName: '/xl/worksheets/sheet1.xml', ContentType: `${FORMAT}.worksheet+xml` }),
    ),
    '_rels/.rels': reference('officeDocument', 'xl/workbook.xml'),
    'xl/workbook.xml': tag(
      'workbook',
      { xmlns: SHEET, 'xmlns:r': RELATIONS },
      tag('sheets', {}, tag('sheet', { name: 'Sheet1', sheetId: 1, 'r:id': 'rId1' })),
    ),
    'xl/_rels/workbook.xml.rels': reference('worksheet', 'worksheets/sheet1.xml'),
    'xl/worksheets/sheet1.xml': tag('worksheet', { xmlns: SHEET }, tag('sheetData', {}, ...data)),
  }
  const head = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n'
  return pack(new Map(Object.entries(files).map(([path, xml]) => [path, new TextEncoder().encode(head + xml)])))
}
