/*
 * Turns a passage into changes of cells, writes them into the parts of the workbook, and brings
 * the formulas that depend on them up to date. The stored cells are collected while the sheets are
 * read; each change is then checked and typed, and recalculate gets the stored and the written
 * cells together. After that the sheets, tables, styles and settings are written to one open
 * document, which all steps share and which is saved at the very end. A step that throws therefore
 * yields no half-changed file. The remarks tell what was calculated, what wasn't, and what may
 * have been meant otherwise.
 */
import { countsFrom1904, DAY_1904 } from '@quillstead/office-package/cell-dates'
import { type CellArea, cellName, contains, placeOf } from '@quillstead/office-package/cell-places'
import { type EditableParts, openEditableParts } from '@quillstead/office-package/editable-parts'
import { areasOf } from '@quillstead/office-package/formulas'
import { spliceXml } from '@quillstead/office-package/splice-xml'
import { childOf, descendants, parseXml, textOf, type XmlElement, type XmlPlaces } from '@quillstead/office-package/xml'
import { VALUE_MARK } from '../../attachments/formula-text.ts'
import { readSheets, type SheetRows, STYLES, WORKBOOK } from '../../attachments/sheet-text.ts'
import { ToolFailure } from '../../tool-contract/tool-failure.ts'
import type { Written } from '../document-writer.ts'
import type { Passage } from '../passage.ts'
import { listOf } from '../remarks.ts'
import { openCellStyles } from './cell-styles.ts'
import { keyOf } from './formula-reads.ts'
import { growTables } from './grown-tables.ts'
import { recalculate, type Recalculated, type StoredCell } from './recalculation.ts'
import { HOW_TO_SPELL_FORMULAS, resultText, STAYED_TEXT } from './result-remarks.ts'
import { writeCells } from './sheet-part.ts'
import { type CellChange, cellChanges } from './sheet-passage.ts'
import { createCellCollector, type SheetCells } from './stored-cells.ts'
import { renameColumn } from './table-headings.ts'
import { looksLikeNumber, requireFits, type TypedValue, typedValue } from './typed-value.ts'

/** Changes cells of a workbook that somebody else has saved, and the values that follow from them. */
export async function editWorkbook(file: Uint8Array, passage: Passage): Promise<Written> {
  const { bytes, remarks } = await changeCells(file, (sheets) => cellChanges(sheets, passage))
  return { bytes, remarks }
}

/**
 * The caller decides on the changes once it is given the sheets as read, so other edits than
 * passages can take the same path. An empty list is refused rather than saved as an unchanged
 * file.
 */
export async function changeCells(
  file: Uint8Array,
  changesIn: (sheets: readonly SheetRows[]) => readonly CellChange[],
): Promise<Written & { recalculated: readonly Recalculated[] }> {
  const document = openEditableParts(file)
  const collector = createCellCollector()
  // The collector is filled while readSheets goes through the sheets, so collector.of has nothing
  // to give before this line.
  const sheets = readSheets({ get: (path) => document.parts.get(path), targets: document.targets }, collector.visit)
  const names = sheets.map(({ name }) => name)
  const changes = changesIn(sheets)
  if (changes.length === 0) throw new ToolFailure('No cell changes by this')

  const workbook = parseXml(document.parts.get(WORKBOOK)!)
  const cells = sheets.flatMap((_, sheet) => collector.of(sheet).cells)
  const isChanged = new Set(changes.map(keyOf))
  // What stood in the changed cells before. A change without an entry here is a new cell, which
  // growTables and tellOutside rely on.
  const former = new Map(cells.filter((cell) => isChanged.has(keyOf(cell))).map((cell) => [keyOf(cell), cell]))
  // Typed dates come out by the usual calendar and are moved by this. 2026-01-31 is 46053 there,
  // but has to be stored as 44591 where days count from 1904.
  const firstDay = countsFrom1904(workbook) ? DAY_1904 : 0
  const mergedAreas = new Map(
    Array.from(new Set(changes.map(({ sheet }) => sheet)), (sheet) => [
      sheet,
      mergedAreasIn(textIn(document, sheets[sheet]!.path ?? '')),
    ]),
  )
  const written = changes.map((change): WrittenCell => {
    requireWhole(change, collector.of(change.sheet))
    requireSeen(change, mergedAreas.get(change.sheet)!)
    const old = former.get(keyOf(change))
    // Has to be known before the text is typed: the heading 2026 must stay text to match the name
    // of its column, and typedAs would make it a number.
    const isHeading = renameColumn(document, sheets[change.sheet]!.path ?? '', change, cells)
    const typed: TypedValue = isHeading
      ? { kind: 'text', text: change.text }
      : typedAs(change.text, old?.typed, firstDay)
    requireFits(cellName(change.place), typed)
    return { ...change, old, typed }
  })
  // The last argument says that days count from 1904, in which case formulas with dates get no
  // value.
  const recalculated = await recalculate(names, namedFormulas(workbook), cells, written, firstDay > 0)

  const styles = openCellStyles(textIn(document, STYLES))
  // Keyed by the cell objects themselves. The lookup for written cells, and leaving them out of
  // the recalculated ones below, work because recalculate hands back the same objects.
  const results = new Map(recalculated.map(({ cell, result }) => [cell, result]))
  const rules = { fitStyle: styles.fitting, names: [...namedFormulas(workbook).keys()] }
  const isWritten = new Set<StoredCell>(written)
  // A sheet gets its typed cells, with a result if they are formulas, and then the other formulas
  // whose value changed. The latter have no typed content, so just their value is replaced. A
  // sheet with neither isn't written at all.
  sheets.forEach(({ path = '' }, sheet) => {
    const isOwn = (cell: StoredCell): boolean => cell.sheet === sheet
    const contents = [
      ...written.filter(isOwn).map((cell) => ({ place: cell.place, typed: cell.typed, result: results.get(cell) })),
      ...recalculated
        .filter(({ cell }) => isOwn(cell) && !isWritten.has(cell))
        .map(({ cell, result }) => ({ place: cell.place, typed: undefined, result })),
    ]
    if (contents.length === 0) return
    document.write(path, Buffer.from(writeCells(textIn(document, path), contents, rules)))
    // Cells that were there before can't make a table longer, so just the new ones are passed on.
    growTables(
      document,
      path,
      written.filter((cell) => isOwn(cell) && !cell.old),
    )
  })
  // Asked after the loop, since writing cells may call for formats that the workbook doesn't have
  // yet.
  const newStyles = styles.changed()
  if (newStyles !== undefined) document.write(STYLES, Buffer.from(newStyles))
  if (written.some(({ old }) => old?.typed.kind === 'formula')) forgetOrder(document)
  // One formula without a result is enough, as its old value is gone and programs have to fill it
  // in.
  if (recalculated.some(({ result }) => !result)) askForCalculation(document)
  const texts = written.flatMap(({ place, typed }) =>
    typed.kind === 'text' && looksLikeNumber(typed.text) ? [`${cellName(place)} “${typed.text}”`] : [],
  )
  const remarks = [
    ...(texts.length > 0 ? [`${STAYED_TEXT}: ${listOf(texts)}`] : []),
    ...tellResults(names, recalculated),
    ...tellOutside(names, document, cells, written),
  ]
  return { bytes: document.save(), remarks, recalculated }
}

interface WrittenCell extends StoredCell {
  old: StoredCell | undefined
}

/** Nobody can change one of several values that a formula gives. */
function requireWhole({ place }: CellChange, { spreads }: SheetCells): void {
  // A formula that fills a single cell may be replaced. With several, even the first is refused,
  // though the formula itself stands there.
  const spread = spreads.find((area) => contains(area, place))
  if (spread && cellName(spread.first) !== cellName(spread.last)) {
    throw new ToolFailure(
      `${cellName(place)} is one of several cells that the formula in ${cellName(spread.first)} fills`,
    )
  }
}

/** What is written below a merged cell stays there unseen. */
function requireSeen({ place, text }: CellChange, mergedAreas: readonly CellArea[]): void {
  // Emptying a covered cell is allowed, and so is writing to the first cell of the area, which is
  // the one that shows.
  const merged = text === '' ? undefined : mergedAreas.find((area) => contains(area, place))
  if (merged && cellName(merged.first) !== cellName(place)) {
    throw new ToolFailure(`${cellName(place)} lies below ${cellName(merged.first)}, which is merged with it`)
  }
}

function mergedAreasIn(sheet: string): CellArea[] {
  // The space after the name keeps the surrounding mergeCells element from matching, and a
  // namespace prefix is allowed for.
  return Array.from(sheet.matchAll(/<(?:\w+:)?mergeCell\s[^>]*?ref="([^"]*)"/g)).flatMap(([, ref = '']) => {
    const [first, last] = ref.split(':').map(placeOf)
    return first && last ? [{ first, last }] : []
  })
}

/**
 * The former content matters just for digits: 80331 typed over the text 01067 stays text, but over
 * a number it is a number. A date is told from a duration by the y in its look, so 30:00 isn't
 * moved.
 */
function typedAs(text: string, old: TypedValue | undefined, firstDay: number): TypedValue {
  const typed = typedValue(text)
  if (typed.kind !== 'number') return typed
  // A postcode stays one.
  if (old?.kind === 'text' && /^\d+$/.test(old.text) && /^\d+$/.test(text)) return { kind: 'text', text }
  // Times and durations count from nowhere.
  return typed.look?.includes('y') ? { ...typed, number: typed.number - firstDay } : typed
}

/** The names of the whole workbook, with what they stand for. */
function namedFormulas(workbook: XmlElement): Map<string, string> {
  // Names with a localSheetId hold for one sheet only, and those with _xlnm. are built in, such as
  // print areas.
  const names = [...descendants(workbook, 'definedName')].filter(({ attributes: { name = '', localSheetId } }) => {
    return localSheetId === undefined && !name.startsWith('_xlnm.')
  })
  return new Map(names.map((element) => [element.attributes['name'] ?? '', textOf(element)]))
}

function textIn(document: EditableParts, path: string): string {
  // A missing part reads as an empty root element, so that parsing and searching still work.
  return Buffer.from(document.parts.get(path) ?? '<styleSheet/>').toString()
}

/** Programs note in which order they calculate, and take a workbook for damaged when it names a cell without a formula. */
function forgetOrder(document: EditableParts): void {
  for (const [id, { type }] of document.targets(WORKBOOK)) if (type === 'calcChain') document.forget(WORKBOOK, id)
}

/** For programs that else believe what is stored. */
function askForCalculation(document: EditableParts): void {
  // The places are offsets into exactly this text, so the splices below have to use the same xml.
  const places: XmlPlaces = new Map()
  const xml = textIn(document, WORKBOOK)
  const root = parseXml(xml, places)
  const settings = childOf(root, 'calcPr')
  if (settings) {
    const { start, contentStart } = places.get(settings)!
    // An attribute that is there already has to go first, since XML doesn't allow it twice. The
    // new one is then put right behind the name of the element, and the other settings stay.
    const tag = xml.slice(start, contentStart).replace(/\sfullCalcOnLoad="\w*"/, '')
    const asking = tag.replace(/^<[\w:]+/, '$& fullCalcOnLoad="1"')
    document.write(WORKBOOK, Buffer.from(spliceXml(xml, [{ start, end: contentStart, xml: asking }])))
    return
  }
  // The order counts: the schema wants calcPr behind all four, and they are listed from the last
  // to the first, so the first one found is the one to insert after.
  const before = ['definedNames', 'externalReferences', 'functionGroups', 'sheets'].map((name) => childOf(root, name))
  const last = before.find((element) => element !== undefined)
  if (!last) return
  const { end } = places.get(last)!
  // Where the file writes its elements with a prefix, one without it would belong to no known
  // namespace and be passed over.
  const name = last.prefix === undefined ? 'calcPr' : `${last.prefix}:calcPr`
  document.write(WORKBOOK, Buffer.from(spliceXml(xml, [{ start: end, end, xml: `<${name} fullCalcOnLoad="1"/>` }])))
}

function tellResults(sheets: readonly string[], recalculated: readonly Recalculated[]): string[] {
  const known = recalculated.flatMap(({ cell, result }) =>
    result ? [`${formulaIn(sheets, cell)}${VALUE_MARK}${resultText(result)}`] : [],
  )
  const unknown = recalculated.flatMap(({ cell, result }) => (result ? [] : [formulaIn(sheets, cell)]))
  // Written cells carry the text of their change. The advice on spelling is thus given just when a
  // formula typed now has no result, not for stored ones that merely lost theirs.
  const isNew = recalculated.some(({ cell, result }) => !result && 'text' in cell)
  return [
    ...(known.length > 0 ? [`Calculated anew:\n${listOf(known, '\n')}`] : []),
    ...(unknown.length > 0
      ? [
          `Office programs will calculate these when they open the workbook: ${listOf(unknown)}${isNew ? `. ${HOW_TO_SPELL_FORMULAS}` : ''}`,
        ]
      : []),
  ]
}

/** A sum or a chart may end right above a new row. */
function tellOutside(
  sheets: readonly string[],
  document: EditableParts,
  cells: readonly StoredCell[],
  written: readonly WrittenCell[],
): string[] {
  // Only numbers in cells that were empty before count, as a sum would have missed nothing in a
  // text.
  const added = written.filter(({ old, typed }) => !old && typed.kind === 'number')
  if (added.length === 0) return []
  // For a new number in B4, SUM(B2:B3) is told, since its area ends in row 3 and covers column B.
  // An area of one row, such as B3 alone, isn't a list that somebody would expect to grow.
  const endsAbove = (formula: string, own: number): boolean =>
    areasOf(formula).some(({ sheet, first, last }) =>
      added.some(({ sheet: index, place: { row, column } }) => {
        const isSheet = sheet === undefined ? index === own : sheet.toLowerCase() === sheets[index]!.toLowerCase()
        return (
          isSheet && first.row < last.row && last.row === row - 1 && column >= first.column && column <= last.column
        )
      }),
    )
  const formulas = cells.filter(({ sheet, typed }) => typed.kind === 'formula' && endsAbove(typed.formula, sheet))
  const charts = [...document.parts].filter(([path, part]) => {
    if (!/^xl\/charts\/chart[^/]*\.xml$/.test(path)) return false
    // A chart belongs to no sheet here, and -1 equals no index, so an area without a sheet's name
    // never matches.
    return [...descendants(parseXml(part), 'f')].some((element) => endsAbove(textOf(element), -1))
  })
  const readers = [...formulas.map((cell) => formulaIn(sheets, cell)), ...charts.map(() => 'a chart')]
  return readers.length > 0 ? [`These end above the new row, and don’t read it: ${listOf(readers)}`] : []
}

/**
 * Gives Total!A1 =SUM(Sales!B2:B3) for a formula, and just the place for other cells.
 */
function formulaIn(sheets: readonly string[], { sheet, place, typed }: StoredCell): string {
  return `${sheets[sheet]}!${cellName(place)}${typed.kind === 'formula' ? ` =${typed.formula}` : ''}`
}
