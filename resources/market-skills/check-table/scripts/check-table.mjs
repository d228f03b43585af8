// Tells what is probably wrong in a CSV table. Usage: node check-table.mjs FILE
import { readFileSync } from 'node:fs'

const MAX_NAMED = 8
const [file] = process.argv.slice(2)
if (!file) {
  console.error('Name a CSV file')
  process.exit(1)
}

const text = decode(readFileSync(file))
const separator = separatorOf(text.split('\n', 1)[0])
// Where a comma stands in numbers, something else has to part the cells.
const thousands = separator === ';' ? '.' : ','
/**
 * An empty file gives no head either; the default keeps the code below working, which then tells
 * only that there are no rows.
 */
const [head = [], ...rows] = parse(text)
if (rows.length === 0) tell('There are no rows below the head')
else checkRows()
head.forEach(checkColumn)

function checkRows() {
  tell(`${rows.length} rows, ${head.length} columns: ${head.join(' | ')}`)
  report('Another number of cells than the head', (row) => row.length !== head.length)
  const seen = new Map()
  const twice = rows.flatMap((row, index) => {
    // As JSON the cells stay apart, so a row with the one cell 'a,b' isn't taken for one with a
    // and b.
    const key = JSON.stringify(row)
    const first = seen.get(key)
    // Only the first index is kept: a third copy is reported as like the first, not like the
    // second. Comparing with undefined matters because that index may be 0.
    if (first === undefined) seen.set(key, index)
    return first === undefined ? [] : [`${numberOf(index)} like ${numberOf(first)}`]
  })
  list('The same row again', twice)
}

function checkColumn(title, column) {
  const cells = rows.map((row) => row[column] ?? '')
  const filled = cells.filter((cell) => cell.trim() !== '')
  const name = title.trim() || `column ${column + 1}`
  tell(`\n${name}: ${filled.length} values, ${new Set(filled).size} different`)
  if (head.indexOf(title) !== column) tell('  This name is in the head twice')
  if (filled.length === 0) return
  report('  Empty', (row) => (row[column] ?? '').trim() === '')
  report('  Blanks around the value', (row) => /^\s+\S|\S\s+$/.test(row[column] ?? ''))

  const numbers = filled.map(toNumber).filter((number) => number !== null)
  // Eight numbers among ten filled cells make a column of numbers, and the other two are then
  // listed as odd; with seven, spellings are compared instead.
  if (numbers.length > 0 && numbers.length >= filled.length * 0.8) checkNumbers(cells, numbers)
  else checkSpellings(filled)
}

function checkNumbers(cells, numbers) {
  const sum = numbers.reduce((total, number) => total + number, 0)
  tell(`  Numbers: sum ${rounded(sum)}, least ${least(numbers)}, greatest ${greatest(numbers)}`)
  const odd = (cell) => cell.trim() !== '' && toNumber(cell) === null
  list(
    '  No number',
    cells.flatMap((cell, index) => (odd(cell) ? [`${numberOf(index)} ${cell}`] : [])),
  )

  const sorted = numbers.toSorted((one, other) => one - other)
  // Quarter points of the sorted values. For 1, 2, 3, 4, 100 they are 2 and 4, so reach is 6 and
  // only what lies outside -4 to 10 is far: 100. If both points are equal, reach is 0 and nothing
  // is reported.
  const [low, high] = [0.25, 0.75].map((part) => sorted[Math.floor((sorted.length - 1) * part)])
  const reach = (high - low) * 3
  const isFar = (number) => number !== null && reach > 0 && (number < low - reach || number > high + reach)
  list(
    '  Far from the others',
    cells.flatMap((cell, index) => (isFar(toNumber(cell)) ? [`${numberOf(index)} ${cell}`] : [])),
  )
}

function checkSpellings(filled) {
  const spellings = new Map()
  for (const value of filled) {
    // Acme, Inc. and ACME Inc both become acmeinc, so the two spellings meet under one key.
    const key = value
      .normalize('NFKC')
      .toLowerCase()
      .replaceAll(/[\s.,_-]+/g, '')
    spellings.set(key, (spellings.get(key) ?? new Set()).add(value.trim()))
  }
  const different = [...spellings.values()].filter(({ size }) => size > 1)
  list(
    '  Written in different ways',
    different.map((values) => [...values].join(' / ')),
  )
}

function report(finding, isOdd) {
  list(
    finding,
    rows.flatMap((row, index) => (isOdd(row) ? [numberOf(index)] : [])),
  )
}

function list(finding, places) {
  if (places.length === 0) return
  const more = places.length > MAX_NAMED ? `, and ${places.length - MAX_NAMED} more` : ''
  tell(`${finding} (${places.length}): ${places.slice(0, MAX_NAMED).join(', ')}${more}`)
}

/** As spreadsheets count: the head is row 1. */
function numberOf(index) {
  return `row ${index + 2}`
}

function decode(bytes) {
  try {
    // fatal makes wrong bytes throw; otherwise they would silently turn into replacement
    // characters and the fallback would never run.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  } catch {
    tell('The file is not in UTF-8: letters beyond A to Z may be wrong here')
    return new TextDecoder('windows-1252').decode(bytes)
  }
}

function separatorOf(line) {
  const count = (mark) => line.split(mark).length
  // On a tie the earlier mark stays, so a line with none of them counts as parted by commas.
  return [',', ';', '\t', '|'].reduce((best, mark) => (count(mark) > count(best) ? mark : best))
}

function parse(csv) {
  const table = [['']]
  let isQuoted = false
  for (let at = 0; at < csv.length; at++) {
    const letter = csv[at]
    const row = table.at(-1)
    if (letter === '"') {
      // Two quotes inside a quoted cell mean one: it is added and at skips the second.
      if (isQuoted && csv[at + 1] === '"') row[row.length - 1] += csv[at++]
      else isQuoted = !isQuoted
    } else if (isQuoted) row[row.length - 1] += letter
    else if (letter === separator) row.push('')
    else if (letter === '\n') table.push([''])
    else if (letter !== '\r') row[row.length - 1] += letter
  }
  // Drops empty lines, among them the one after a final line break.
  return table.filter((row) => row.length > 1 || row[0] !== '')
}

/** Reads 1,234.50 and 1.234,50 alike, with a currency or a percent sign. Null for anything else. */
function toNumber(cell) {
  const plain = cell.replaceAll(/[\s'’]|^\p{Sc}|(?:\p{Sc}|%)$/gu, '')
  if (!/^[-+]?(?:\d+|\d{1,3}(?:[.,]\d{3})+)(?:[.,]\d+)?$/.test(plain)) return null
  const mark = Math.max(plain.lastIndexOf('.'), plain.lastIndexOf(','))
  const isOnlyMark = plain.replaceAll(/[^.,]/g, '').length === 1
  // One mark with three digits behind it is ambiguous. In a file parted by commas 1,234 becomes
  // 1234 and 1.234 stays a decimal; with semicolons it is the other way round.
  const isThousands = mark >= 0 && plain.length - mark === 4 && plain[mark] === thousands && isOnlyMark
  // A mark that occurs more than once can't be the decimal one: 1,234,567 is whole, while 1.234,50
  // gives 1234.5.
  const hasDecimals = mark >= 0 && !isThousands && plain.indexOf(plain[mark]) === mark
  const whole = (hasDecimals ? plain.slice(0, mark) : plain).replaceAll(/[.,]/g, '')
  return Number(hasDecimals ? `${whole}.${plain.slice(mark + 1)}` : whole)
}

function least(numbers) {
  return numbers.reduce((one, other) => Math.min(one, other))
}

function greatest(numbers) {
  return numbers.reduce((one, other) => Math.max(one, other))
}

function rounded(number) {
  return Math.round(number * 100) / 100
}

function tell(line) {
  console.log(line)
}
