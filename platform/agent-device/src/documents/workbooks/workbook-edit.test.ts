/*
 * Runs edits through editWorkbook on small workbooks built in memory, and checks the outcome as
 * the text that documentText gives, or as unzipped XML where that text can't show the difference.
 * A passage has the form of that text: the row number, then the cells, with tabs between them and
 * the value of a formula behind an arrow. The heading of a sheet takes the first line, so in a
 * workbook of one sheet slice(1, 4) gives rows 1 to 3. Refused edits are checked by a piece of
 * their message.
 */
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { addChart, type WriteSheet } from 'hucre'
import { writeXlsx } from 'hucre/xlsx'
import { expect, test } from 'vitest'
import { documentText } from '../../attachments/document-text.ts'
import { workbook } from '../../attachments/documents.fixture.ts'
import { replaceInTables } from '../passage.ts'
import { editWorkbook } from './workbook-edit.ts'

const textOf = async (file: Uint8Array): Promise<string> => (await documentText(file, 'sheet')).text
/**
 * With this, an old text that occurs more than once is refused instead of being replaced at the
 * first place.
 */
const once = { all: false }

/** As people have them: with a chart, colours by rules, notes, and a second sheet that reads the first. */
function salesWorkbook(): Promise<Uint8Array> {
  const sales: WriteSheet = {
    name: 'Sales',
    rows: [
      ['Quarter', 'Amount'],
      ['Q1', 12_000],
      ['Q2', 15_500],
    ],
    cells: new Map([['1,0', { value: 'Q1', type: 'string', comment: { text: 'A note', author: 'A' } }]]),
    conditionalRules: [{ type: 'cellIs', operator: 'greaterThan', priority: 1, range: 'B2:B3', formula: '13000' }],
  }
  addChart(sales, { type: 'column', series: [{ values: 'B2:B3' }], anchor: { from: { row: 6, col: 0 } } })
  const sum = { value: 27_500, type: 'formula', formula: 'SUM(Sales!B2:B3)', formulaResult: 27_500 } as const
  return writeXlsx({
    sheets: [sales, { name: 'Total', cells: new Map([['0,0', sum]]) }, { name: 'Other', rows: [[1]] }],
  })
}

test('a changed number and a new row leave every other part as it was, and no old sum', async () => {
  const before = await salesWorkbook()
  // The sum becomes 13000 + 15500 = 28500. The 900 in B4 isn't part of it, as Sales!B2:B3 ends one
  // row above, which is what the second remark tells.
  const { bytes, remarks } = await editWorkbook(before, {
    old: '2\tQ1\t12000\n3\tQ2\t15500',
    new: '2\tQ1\t13000\n3\tQ2\t15500\n4\tQ3 & more\t900',
    ...once,
  })
  expect(await textOf(bytes)).toContain(
    '2\tQ1\t13000\n3\tQ2\t15500\n4\tQ3 & more\t900\n\n--- Sheet “Total” ---\n1\t=SUM(Sales!B2:B3) → 28500\n',
  )
  expect(remarks).toEqual([
    'Calculated anew:\nTotal!A1 =SUM(Sales!B2:B3) → 28500',
    'These end above the new row, and don’t read it: Total!A1 =SUM(Sales!B2:B3), a chart',
  ])
  const [old, now] = [unzipSync(before), unzipSync(bytes)]
  // Looks at the paths of both files, so that a part which was added or dropped counts as changed,
  // too.
  const changed = Object.keys({ ...old, ...now }).filter(
    (path) => !old[path] || !now[path] || strFromU8(old[path]) !== strFromU8(now[path]),
  )
  // The first sheet has the typed cells, the second the new sum. The workbook part isn't among
  // them: every result was known, so no program has to be asked to calculate.
  expect(changed).toEqual(['xl/worksheets/sheet1.xml', 'xl/worksheets/sheet2.xml'])
})

test('a formula keeps its value, gets the new one or none, but never a wrong one', async () => {
  const rows = [
    '<row r="1"><c r="A1"><v>2</v></c><c r="B1"><v>5</v></c></row>',
    // Nobody but the program that knows it can calculate this.
    '<row r="2"><c r="A2"><f>SECRET(A1)</f><v>99</v></c><c r="B2"><f>A2+1</f><v>100</v></c><c r="C2"><f>SECRET(B1)</f><v>7</v></c></row>',
    '<row r="3"><c r="A3"><f>SUM([1]Prices!A:A)</f><v>3</v></c><c r="B3" t="str"><f>IF(A1&gt;1,"many","one")</f><v>many</v></c></row>',
  ]
  // A1 goes from 2 to 1. A2 reads it through a function that can't be calculated here, and B2
  // reads A2, so both lose their values. C2 reads B1, which stays 5, and may keep its 7.
  const { bytes, remarks } = await editWorkbook(workbook('A', rows.join('')), {
    old: '1\t2\t5',
    new: '1\t1\t5',
    ...once,
  })
  expect((await textOf(bytes)).split('\n').slice(1, 4)).toEqual([
    '1\t1\t5',
    '2\t=SECRET(A1)\t=A2+1\t=SECRET(B1) → 7',
    '3\t=SUM([1]Prices!A:A) → 3\t=IF(A1>1,"many","one") → one',
  ])
  expect(remarks.at(-1)).toContain('A!A2 =SECRET(A1), A!B2 =A2+1')
  // Two formulas have no value now, so programs are told to calculate when they open the file.
  expect(strFromU8(unzipSync(bytes)['xl/workbook.xml']!)).toContain('<calcPr fullCalcOnLoad="1"/>')
})

test('cells that share a formula keep it when its first cell changes', async () => {
  // B1 alone holds the text of the formula; B2 and B3 just point to it by si="0". Once B1 gets
  // another formula, they need a text of their own, moved to their rows: A2*2 and A3*2.
  const rows = [
    '<row r="1"><c r="A1"><v>1</v></c><c r="B1"><f t="shared" ref="B1:B3" si="0">A1*2</f><v>2</v></c></row>',
    '<row r="2"><c r="A2"><v>2</v></c><c r="B2"><f t="shared" si="0"/><v>4</v></c></row>',
    '<row r="3"><c r="A3"><v>3</v></c><c r="B3"><f t="shared" si="0"/><v>6</v></c></row>',
  ]
  // The old text begins within row 1 and ends within row 2, so one passage changes B1 and A2. The
  // “→ 2” typed behind the new formula isn't believed: column A then holds 1, 5 and 3, and a
  // search for 2 gives #N/A.
  const { bytes } = await editWorkbook(workbook('A', rows.join('')), {
    old: '=A1*2 → 2\n2\t2\t',
    new: '=XLOOKUP(2,A1:A3,A1:A3) → 2\n2\t5\t',
    ...once,
  })
  expect((await textOf(bytes)).split('\n').slice(1, 4)).toEqual([
    '1\t1\t=XLOOKUP(2,A1:A3,A1:A3) → #N/A',
    '2\t5\t=A2*2 → 10',
    '3\t3\t=A3*2 → 6',
  ])
  // The file needs the prefix for this newer function, while the text that people read and type
  // goes without it.
  expect(strFromU8(unzipSync(bytes)['xl/worksheets/sheet1.xml']!)).toContain('<f>_xlfn.XLOOKUP(')
})

test('a number in place of a formula is one, also when the old value was left behind it', async () => {
  const rows = '<row r="1"><c r="A1"><v>1</v></c><c r="B1"><f>A1*2</f><v>2</v></c></row>'
  // Replacing just the formula leaves “500 → 2” in the line. The arrow and the old value have to
  // go, or the cell would become a text.
  const { bytes } = await editWorkbook(workbook('A', rows), { old: '=A1*2', new: '500', ...once })
  expect(strFromU8(unzipSync(bytes)['xl/worksheets/sheet1.xml']!)).toContain('<c r="B1"><v>500</v></c>')
  expect(replaceInTables('| **=A1*2 → 2** | =A1 → 1 |', { old: '=A1*2', new: '500', ...once })).toBe(
    '| **500** | =A1 → 1 |',
  )
  // A quotation mark that is never closed makes the formula unreadable, and the edit is refused
  // before anything is returned.
  const unclosed = editWorkbook(workbook('A', rows), { old: '=A1*2 → 2', new: '="A', ...once })
  await expect(unclosed).rejects.toThrow('is no formula')
})

test('a sum that names its lower corner first is calculated anew, too', async () => {
  const sum = '<row r="1"><c r="A1"><v>1</v></c><c r="B1"><f>SUM(A2:A1)</f><v>3</v></c></row>'
  const file = workbook('A', `${sum}<row r="2"><c r="A2"><v>2</v></c></row>`)
  const { bytes } = await editWorkbook(file, { old: '2\t2', new: '2\t5', ...once })
  expect(await textOf(bytes)).toContain('=SUM(A2:A1) → 6\n')
})

// A1 goes from 20 to 55, which moves the lookup from the band that begins at 10 to the one at 50,
// so 0.01 becomes 0.02. SUMIF then adds just the rate behind 60: 0.03 instead of 0.02 + 0.03. The
// last four formulas don't read A1 and have to keep their numbers.
test('whole columns are read as far as something stands in them', async () => {
  const rates = [10, 50, 60].map((from, row) => [from, (row + 1) / 100])
  // ROWS counts 1048576 and COUNTBLANK three fewer, as three rates stand in column A: 2097149
  // together. The first empty cell is in row 4. SUMPRODUCT gives 10*1 + 50*2 + 60*3 = 290, with D
  // longer than A.
  const formulas = [
    ['VLOOKUP(A1,Rates!A:B,2)', 0.01],
    ['VLOOKUP(A1,Bands,2)', 0.01],
    ['SUMIF(Rates!$A:$A,">"&A1,Rates!$B:$B)', 0.05],
    ['INDEX(Rates!B:B,MATCH(A1,Rates!A:A))', 0.01],
    ['ROWS(Rates!A:A)+COUNTBLANK(Rates!A:A)', 2_097_149],
    ['SUM(Rates!D:D)', 15],
    ['MATCH(TRUE,Rates!A:A="",0)', 4],
    ['SUMPRODUCT(Rates!A:A*Rates!D:D)', 290],
  ] as const
  const cells = formulas.map(
    ([formula, formulaResult], index) =>
      [`0,${index + 1}`, { value: formulaResult, type: 'formula', formula, formulaResult }] as const,
  )
  // These fill A2 to A501, each with a lookup in the same whole columns.
  const many = Array.from({ length: 500 }, (_, row) => {
    const formula = `VLOOKUP(A1,Rates!A:B,2)+${row}`
    return [`${row + 1},0`, { value: row + 0.01, type: 'formula', formula, formulaResult: row + 0.01 }] as const
  })
  // One formula in D1 fills D1 to D5 with 1 to 5, which makes 15.
  const spread = { value: 1, type: 'formula', formula: 'SEQUENCE(5)', formulaResult: 1, formulaDynamic: true } as const
  const file = await writeXlsx({
    sheets: [
      { name: 'A', rows: [[20]], cells: new Map([...cells, ...many]) },
      { name: 'Rates', rows: rates, cells: new Map([['0,3', spread]]) },
    ],
    namedRanges: [{ name: 'Bands', range: 'Rates!$A:$B' }],
  })
  const { bytes } = await editWorkbook(file, { old: '1\t20', new: '1\t55', ...once })
  const lines = (await textOf(bytes)).split('\n')
  expect(lines[1]!.split('\t').slice(2)).toEqual([
    '=VLOOKUP(A1,Rates!A:B,2) → 0.02',
    '=VLOOKUP(A1,Bands,2) → 0.02',
    '=SUMIF(Rates!$A:$A,">"&A1,Rates!$B:$B) → 0.03',
    '=INDEX(Rates!B:B,MATCH(A1,Rates!A:A)) → 0.02',
    '=ROWS(Rates!A:A)+COUNTBLANK(Rates!A:A) → 2097149',
    '=SUM(Rates!D:D) → 15',
    '=MATCH(TRUE,Rates!A:A="",0) → 4',
    '=SUMPRODUCT(Rates!A:A*Rates!D:D) → 290',
  ])
  // The line at index 500 is row 500, whose formula adds 498 to the rate 0.02.
  expect(lines[500]).toContain('+498 → 498.02')
})

test('no formula makes a value of what the engine doesn’t know', async () => {
  const rows = '<row r="1"><c r="A1"><v>2</v></c><c r="B1"><f>SECRET(A1)</f><v>99</v></c></row>'
  // These land in C1 to F1. D1 reads C1, and F1 reads E1, so what is unknown has to pass through
  // IFERROR, ISNUMBER and NOT. Otherwise IFERROR would turn a gap in the engine into a 0 that
  // looks like a result.
  const formulas = '=IFERROR(AGGREGATE(9,6,A1),0)\t=IFERROR(C1,0)\t=ISNUMBER(B1)\t=NOT(E1)'
  const { bytes } = await editWorkbook(workbook('A', rows), { old: '→ 99', new: `→ 99\t${formulas}`, ...once })
  // B1 keeps its 99, since A1 didn't change, but nothing follows the new formulas, as no arrow
  // stands behind them.
  expect(await textOf(bytes)).toContain(`→ 99\t${formulas}\n`)
})

test('where days count from 1904, no formula gets a value by the usual calendar, and durations are no dates', async () => {
  // 44591 is 2026-01-31 when days count from 1904; by the usual calendar that day is 46053.
  const rows = '<row r="1"><c r="A1" s="1"><v>44591</v></c><c r="B1"><v>1</v></c></row>'
  const parts = unzipSync(workbook('A', rows))
  const main = strFromU8(parts['xl/workbook.xml']!).replace('<sheets>', '<workbookPr date1904="1"/><sheets>')
  const file = zipSync({ ...parts, 'xl/workbook.xml': strToU8(main) })
  const { bytes } = await editWorkbook(file, {
    old: '2026-01-31\t1',
    new: '2027-01-31\t2\t30:00\t=YEAR(A1)\t=D1+1\t=B1*2',
    ...once,
  })
  // YEAR(A1) reads a date and gets no value, nor does D1+1, which reads it. B1*2 has nothing to do
  // with dates and becomes 4. The 30:00 comes back as typed, so the shift between the calendars
  // must not touch it.
  expect(await textOf(bytes)).toContain('1\t2027-01-31\t2\t30:00\t=YEAR(A1)\t=D1+1\t=B1*2 → 4\n')
})

test('a row right below a table belongs to it', async () => {
  const table = { name: 'Sales', columns: [{ name: 'Quarter' }, { name: 'Amount' }], range: 'A1:B2' }
  const sum = { value: 5, type: 'formula', formula: 'SUM(Sales[Amount])', formulaResult: 5 } as const
  const rows = [
    ['Quarter', 'Amount'],
    ['Q1', 5],
  ]
  const file = await writeXlsx({ sheets: [{ name: 'A', rows, cells: new Map([['0,3', sum]]), tables: [table] }] })
  const { bytes } = await editWorkbook(file, { old: '2\tQ1\t5', new: '2\tQ1\t5\n3\tQ2\t6', ...once })
  // Both areas named in the table's part have to grow by the new row, or they would contradict
  // each other.
  expect(strFromU8(unzipSync(bytes)['xl/tables/table1.xml']!).match(/ref="[^"]*"/g)).toEqual([
    'ref="A1:B3"',
    'ref="A1:B3"',
  ])
  // The engine doesn't know tables.
  expect(await textOf(bytes)).toContain('1\tQuarter\tAmount\t\t=SUM(Sales[Amount])\n')
})

test('the name of a column changes in its table, too, and what formulas read keeps its name', async () => {
  const columns = [{ name: 'Item' }, { name: '2025' }]
  const rows = [
    ['Item', '2025'],
    ['Slate', 5],
  ]
  const file = await writeXlsx({ sheets: [{ name: 'A', rows, tables: [{ name: 'T', columns, range: 'A1:B2' }] }] })
  // The heading 2026 looks like a number, but has to be stored as text and stand in the table's
  // part at once.
  const { bytes } = await editWorkbook(file, { old: '2025', new: '2026', ...once })
  const parts = unzipSync(bytes)
  expect(strFromU8(parts['xl/tables/table1.xml']!)).toContain('name="2026"')
  // As a number it would have another name than the column.
  expect(strFromU8(parts['xl/worksheets/sheet1.xml']!)).toContain('<c r="B1" t="inlineStr">')
  // “item” differs from the first column's name just by its capital, which doesn't make it another
  // name.
  await expect(editWorkbook(file, { old: '2025', new: 'item', ...once })).rejects.toThrow('a name of its own')
  // Once a formula reads T[2025], renaming that column would leave it with a name that no longer
  // exists, so the edit is refused.
  const { bytes: read } = await editWorkbook(file, { old: '2\tSlate\t5', new: '2\tSlate\t5\t=SUM(T[2025])', ...once })
  await expect(editWorkbook(read, { old: 'Item\t2025', new: 'Item\t2026', ...once })).rejects.toThrow('keeps that')
})

test('nothing is written where nobody sees it, and amounts keep their currency', async () => {
  const rows = [['Costs of the roof', null, 1]]
  const file = await writeXlsx({
    sheets: [{ name: 'A', rows, merges: [{ startRow: 0, startCol: 0, endRow: 0, endCol: 1 }] }],
  })
  // A1 and B1 are merged, and the text after the tab would go to B1, where it can't be seen.
  await expect(editWorkbook(file, { old: 'roof\t', new: 'roof\tnew', ...once })).rejects.toThrow('B1 lies below A1')
  // €12.50 becomes a number with a currency format. 1.200,50 isn't written as in English, so it
  // stays text, and the one remark says so.
  const { bytes, remarks } = await editWorkbook(file, { old: '\t1', new: '\t€12.50\t1.200,50', ...once })
  const styles = strFromU8(unzipSync(bytes)['xl/styles.xml']!)
  expect(/formatCode="&#34;€&#34;#,##0.00"/.exec(styles)).not.toBeNull()
  expect(remarks).toEqual([expect.stringContaining('stayed text')])
})

const ROWS =
  '<row r="1"><c r="A1" t="s"><v>0</v></c><c r="B1"><v>1</v></c></row><row r="2"><c r="A2" s="1"><v>46053</v></c><c r="B2" t="s"><v>1</v></c></row>'

test('dates, codes and emptied cells stay what they are', async () => {
  const file = workbook('A', ROWS, ['Name', '01067'])
  // 80331 alone would be a number, but it replaces the text 01067 and stays text. The date in the
  // new row 3 gets style 1, the one that A2 has.
  const { bytes } = await editWorkbook(file, {
    old: '2\t2026-01-31\t01067',
    new: '2\t2026-02-28\t80331\n3\t2026-03-31\t',
    ...once,
  })
  const { bytes: emptied } = await editWorkbook(bytes, { old: 'Name', new: '', ...once })
  expect((await textOf(emptied)).split('\n').slice(1, 4)).toEqual(['1\t\t1', '2\t2026-02-28\t80331', '3\t2026-03-31'])
  expect(strFromU8(unzipSync(bytes)['xl/worksheets/sheet1.xml']!)).toMatch(
    /<c r="B2" t="inlineStr">.*<row r="3"><c r="A3" s="1">/,
  )
})

// The text 1 occurs five times because row numbers count as well: the number of row 1, the cell
// B1, twice in 2026-01-31 and once in 01067. Rows end at 1048576, so 1048577 is one too many. Two
// spaces in place of a tab make one cell out of two.
test.each([
  ['Nobody', 'x', 'not in the file'],
  ['1', '2', '5 times'],
  ['1\tName\t1', '1\tName  1', 'Row 1 has 2 cells, and this line 1'],
  ['1\tName\t1\n', '', 'Row 1 can’t go'],
  ['1\tName\t1\n', `1\tName\t1${'\t'.repeat(16_384)}\n`, 'no more than 16384 cells'],
  ['01067', '01067\n1048577\tx', 'is no row'],
  ['1\tName\t1\n', '1\tName\t1\n2\tNew\t3\n', 'Row 2 is there already'],
  ['1\tName\t1', '1\tName\t1\nmore', '“more” is no row'],
  ['“A”', '“B”', 'is no row'],
  ['Name', '=SUM(B1;B2)', 'is no formula'],
  ['Name', '=[@Amount]*2', 'needs the name of its table'],
])('%j can’t become %j', async (old, replacement, reason) => {
  const file = workbook('A', ROWS, ['Name', '01067'])
  await expect(editWorkbook(file, { old, new: replacement, ...once })).rejects.toThrow(reason)
})
