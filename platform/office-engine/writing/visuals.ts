/*
 * Reads the table, chart and picture of a slide into a page, and writes those of a page back into
 * the slide. There are two ways to write: changeVisual only puts other values into what stands
 * there and answers false where that isn't enough, while writeVisual builds a new element and puts
 * it in place of the shape. Charts reach further than the slide: the frame refers to a chart part,
 * which refers to a workbook, and both ways keep these in step through the shared parts and
 * changedCharts.
 */
import type { EditableParts } from '@quillstead/office-package/editable-parts'
import type { OfficeTarget } from '@quillstead/office-package/office-parts'
import { childOf, descendants, elementsOf, parseXml, type XmlElement } from '@quillstead/office-package/xml'
import { tag } from '@quillstead/office-package/write-xml'
import { type ChartData, PIXELS_PER_POINT, readChart } from '../deck/chart-data.ts'
import { createPen } from '../deck/chart-pen.ts'
import { haveValuesRoom } from '../deck/chart-values.ts'
import { EMU_PER_POINT, type Setting } from '../deck/lay-paragraphs.ts'
import { writeChart } from './chart-part.ts'
import { changeValues } from './chart-values.ts'
import { writeWorkbook } from './chart-workbook.ts'
import { changeCells } from './changed-table.ts'
import { chartFrom, checkedChart } from './checked-chart.ts'
import type { Chart, Page } from './page.ts'
import { writePicture } from './picture-shape.ts'
import { type Box, type Place, roomToGrow, type SlidePlaces, type VisualKind } from './slide-places.ts'
import { heightOf, readTable, writeTable } from './table-frame.ts'
import { chartColourOf, recolour, textColourOf } from './text-colour.ts'
import type { VisualSetting } from './visual-setting.ts'

const TABLE = 'http://schemas.openxmlformats.org/drawingml/2006/table'
const CHART = 'http://schemas.openxmlformats.org/drawingml/2006/chart'
const FORMAT = 'application/vnd.openxmlformats-officedocument'

/** The largest of each kind. */
export function readVisuals({ visuals }: SlidePlaces, { parts, path, origins }: VisualSetting): Page {
  // Takes the first of a kind, so the result is the largest only as long as the visuals are
  // ordered by size, largest first.
  const shapeOf = (wanted: VisualKind): XmlElement | undefined =>
    visuals.find(({ kind }) => kind === wanted)?.place.shape
  const table = firstIn(shapeOf('table'), 'tbl')
  const data = readChartIn(shapeOf('chart'), { parts, path, origins })
  const written = data && chartFrom(data)
  const picture = targetIn(shapeOf('picture'), parts, path)
  // A kind that the slide lacks, or a chart that can't be read, leaves no key at all in the page.
  return {
    ...(table && { table: readTable(table) }),
    ...(written && { chart: written }),
    ...(picture && { picture: picture.slice(picture.lastIndexOf('/') + 1) }),
  }
}

/** Nothing for kinds that aren't known. */
export function readChartIn(
  shape: XmlElement | undefined,
  { parts, path, origins }: Pick<VisualSetting, 'parts' | 'path' | 'origins'>,
): ChartData | undefined {
  // The check for a chart has to come first: targetIn falls back to a picture, whose bytes would
  // then be parsed as a chart.
  const chart = firstIn(shape, 'chart') && targetIn(shape, parts, path)
  const part = chart && parts.parts.get(chart)
  return part ? readChart(parseXml(part), origins.colourOf) : undefined
}

/** Whether the values in a chart keep clear of each other. */
export function hasRoomForValues(chart: ChartData, { width, height }: Box, { origins, measure }: Setting): boolean {
  // The theme's fonts for body text, Latin before East Asian. One that the theme doesn't name is
  // left out, and sans-serif closes the list.
  const fonts = ['+mn-lt', '+mn-ea'].flatMap((name) => origins.fontOf(name) ?? [])
  const size = { width: width * PIXELS_PER_POINT, height: height * PIXELS_PER_POINT }
  return haveValuesRoom(chart, size, createPen([...fonts, 'sans-serif'].join(', '), measure).widthOf)
}

/** Whether other values in the table or chart that stands there are enough. All else stays as somebody may have made it. */
export function changeVisual(kind: VisualKind, page: Page, { shape }: Place, setting: VisualSetting): boolean {
  // Pictures answer false in any case, as they have no values to change.
  if (kind === 'table') return changeCells(shape, page.table!, setting)
  return kind === 'chart' && changeChart(page.chart!, shape, setting)
}

/** Puts what the page has of this kind into the frame of a place. */
export function writeVisual(
  kind: VisualKind,
  page: Page,
  place: Place,
  places: SlidePlaces,
  setting: VisualSetting,
): void {
  const { shape, parent, box } = place
  const written =
    kind === 'picture'
      ? writePicture(page.picture!, place, page.title, setting)
      : kind === 'table'
        ? tableFrame(page.table!, place, roomToGrow(place, places, setting.size.height), setting)
        : frameOf(place, box, CHART, chartOf(page.chart!, place, setting), page.title)
  // The shape must still be a child of its parent here. Taking over its index keeps the stacking
  // order, which follows the order of the elements. Afterwards the old shape is no longer part of
  // the slide.
  parent.children[parent.children.indexOf(shape)] = written
}

function tableFrame(rows: readonly (readonly string[])[], place: Place, room: Box, setting: VisualSetting): XmlElement {
  // A table that stands there is the model for the new one. Only the built-in sample is
  // recoloured, so that it can be read on the ground of this slide.
  const sample = firstIn(place.shape, 'tbl') ?? recolour(sampleTable(), textColourOf(place.shape, setting.origins))
  const table = writeTable(rows, room, sample, setting)
  // The room only limits how the table may grow. The frame gets the height that the rows came to.
  return frameOf(place, { ...place.box, height: heightOf(table) }, TABLE, table)
}

function changeChart(given: Chart, shape: XmlElement, { parts, path, origins, changedCharts }: VisualSetting): boolean {
  const place = firstIn(shape, 'chart') && targetIn(shape, parts, path)
  const content = place === undefined ? undefined : parts.parts.get(place)
  // Without changedCharts the workbook couldn't follow, so the values are left alone too.
  if (place === undefined || !content || !changedCharts) return false
  const part = parseXml(content)
  const data = readChart(part, origins.colourOf)
  const before = data && chartFrom(data)
  const hasWorkbook = workbookOf(parts, place) !== undefined
  // Changes the parsed part itself, which is stored only after success. An empty list of cells
  // still counts as success; only a missing one means that the chart has to be written anew.
  const cells = before && changeValues(part, before, checkedChart(given), hasWorkbook)
  if (!cells) return false
  parts.write(place, part)
  // Added to the cells of earlier changes, which the workbook has yet to learn as well.
  if (hasWorkbook) changedCharts.set(place, [...(changedCharts.get(place) ?? []), ...cells])
  return true
}

function chartOf(given: Chart, { shape, box }: Place, setting: VisualSetting): XmlElement {
  const { parts, path, origins, changedCharts } = setting
  const chart = checkedChart(given)
  const known = firstIn(shape, 'chart')
  const [reference] = known ? referencesIn(known) : []
  const knownPath = reference && parts.targets(path).get(reference)?.path
  // A chart that stands there keeps its path, and with it its reference from the slide and its
  // workbook.
  const place = knownPath ?? parts.freePath('ppt/charts/chart#.xml')
  const workbook = workbookOf(parts, place)
  // The workbook is written whole below, so cells noted for the former one must not be applied to
  // it.
  changedCharts?.delete(place)
  const workbookPath = workbook?.[1].path ?? parts.freePath('ppt/embeddings/Workbook#.xlsx')
  parts.write(workbookPath, writeWorkbook(chart), `${FORMAT}.spreadsheetml.sheet`)
  const workbookReference = workbook?.[0] ?? parts.refer(place, { path: workbookPath, type: 'package' })
  const part = parts.parts.get(place)
  // Has to be read before the part is overwritten further down, as the old chart tells the colour
  // of its texts. A new chart takes that of the text in the place.
  const colour = part ? chartColourOf(parseXml(part)) : textColourOf(shape, origins)
  const withValues = writeChart(chart, workbookReference)
  // Whether the values collide shows only in a finished chart, so it's written with them, read
  // back and measured at the size of its box, and written again without them if they are too
  // close.
  const hasRoom = hasRoomForValues(readChart(withValues, origins.colourOf)!, box, setting)
  const written = hasRoom ? withValues : writeChart(chart, workbookReference, false)
  parts.write(place, recolour(written, colour), `${FORMAT}.drawingml.chart+xml`)
  const id = knownPath ? reference : parts.refer(path, { path: place, type: 'chart' })
  return parseXml(tag('c:chart', { 'xmlns:c': CHART, 'xmlns:r': RELATIONS, 'r:id': id }))
}

/** The reference to the numbers of a chart, unless they lie in another file. */
export function workbookOf(parts: EditableParts, chart: string): [string, OfficeTarget] | undefined {
  // Where the numbers lie in another file, this finds nothing: chartOf then embeds a workbook of
  // its own, and changeChart notes no cells.
  return [...parts.targets(chart)].find(([, { type, isExternal }]) => type === 'package' && !isExternal)
}

const RELATIONS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'

function frameOf({ shape }: Place, box: Box, uri: string, content: XmlElement, description?: string): XmlElement {
  const [names] = elementsOf(shape)
  const placeholder = childOf(childOf(names, 'nvPr'), 'ph')
  // A placeholder without a type counts as obj and is kept. One for text, such as body, can't hold
  // a frame of this kind, so its reference is dropped and the frame stands by its own position and
  // size.
  const isFitting = /^(obj|chart|tbl)$/.test(placeholder?.attributes.type ?? 'obj')
  const { id = '0' } = childOf(names, 'cNvPr')?.attributes ?? {}
  const [x, y, cx, cy] = [box.x, box.y, box.width, box.height].map((length) => Math.round(length * EMU_PER_POINT))
  const name = uri === TABLE ? 'Table' : 'Chart'
  const frame = parseXml(
    tag(
      'p:graphicFrame',
      {},
      tag(
        'p:nvGraphicFramePr',
        {},
        tag('p:cNvPr', { id, name: `${name} ${id}`, descr: description }),
        tag('p:cNvGraphicFramePr', {}, tag('a:graphicFrameLocks', { noGrp: 1 })),
        tag('p:nvPr', {}, placeholder && isFitting ? tag('p:ph', placeholder.attributes) : ''),
      ),
      tag('p:xfrm', {}, tag('a:off', { x, y }), tag('a:ext', { cx, cy })),
      tag('a:graphic', {}, tag('a:graphicData', { uri })),
    ),
  )
  // The frame is parsed from a string, but the content is already an element, so it's added
  // afterwards.
  firstIn(frame, 'graphicData')!.children.push(content)
  return frame
}

/** Where a template has none: hairlines, and the head in the quieter colour. */
function sampleTable(): XmlElement {
  // Colours are names from the theme. If the place has a colour of its own, recolour replaces tx1
  // and tx2, the line below the head included, while the accent6 lines of the body stay.
  const fill = (val: string): string => tag('a:solidFill', {}, tag('a:schemeClr', { val }))
  const none = tag('a:noFill')
  const cell = (isHead: boolean, marL: number, marR: number): string => {
    const look = tag('a:rPr', { lang: 'en-US', b: isHead ? 1 : 0 }, fill(isHead ? 'tx2' : 'tx1'))
    const text = tag('a:p', {}, tag('a:r', {}, look, tag('a:t', {}, 'x')))
    const line = tag('a:lnB', { w: isHead ? 15_875 : 9525 }, fill(isHead ? 'tx1' : 'accent6'))
    const sides = ['lnL', 'lnR', 'lnT'].map((side) => tag(`a:${side}`, { w: 0 }, none))
    const properties = { marL, marR, marT: 63_500, marB: 63_500, anchor: 'ctr' }
    return tag(
      'a:tc',
      {},
      tag('a:txBody', {}, tag('a:bodyPr'), tag('a:lstStyle'), text),
      tag('a:tcPr', properties, ...sides, line, none),
    )
  }
  // Its texts end where the other texts of the slide do.
  const margins = [
    [0, 127_000],
    [127_000, 127_000],
    [127_000, 0],
  ] as const
  // One head row and one body row, each with a first, a middle and a last cell, which differ in
  // their margins: 10 points between columns and none at the outer edges.
  const rows = [true, false].map((isHead) => {
    return tag('a:tr', { h: 0 }, ...margins.map(([left, right]) => cell(isHead, left, right)))
  })
  return parseXml(tag('a:tbl', {}, tag('a:tblPr', { firstRow: 1 }), ...rows))
}

function firstIn(element: XmlElement | undefined, name: string): XmlElement | undefined {
  return element && descendants(element, name).next().value
}

/** What the chart or picture in a shape refers to. */
function targetIn(shape: XmlElement | undefined, parts: EditableParts, path: string): string | undefined {
  const holder = firstIn(shape, 'chart') ?? firstIn(shape, 'blip')
  const [reference] = holder ? referencesIn(holder) : []
  return reference === undefined ? undefined : parts.targets(path).get(reference)?.path
}

/**
 * The prefix is required but may be any: r:id and r:embed match, a plain id doesn't.
 */
function referencesIn({ attributes }: XmlElement): string[] {
  return Object.entries(attributes).flatMap(([name, value]) => (/:(id|embed)$/.test(name) ? [value] : []))
}
