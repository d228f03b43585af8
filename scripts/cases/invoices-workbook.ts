/*
 * Builds a case from one list of invoices: the text files that the agent reads, the workbook that
 * it writes and the figures in its answer are all derived from that list. Amounts stay whole cents
 * until they are printed. The turns first list the folder, then read all files in one turn, then
 * write the workbook and at last speak. The closing text also has facts written by hand, which
 * must be kept in step with the list.
 */
import { call, think } from '../../platform/test-model-provider/turns.ts'
import { type CaseScript, type Language, money, sayIn, sum } from './case.ts'

/** In cents, without taxes. */
const INVOICES = [
  { day: '2026-07-03', from: ['Clay House Hansen', '汉森陶土行'], kind: 'material', net: 41_200, delivery: 'L-2207' },
  { day: '2026-07-15', from: ['Nordlicht Energy', '北光能源'], kind: 'energy', net: 68_400 },
  { day: '2026-08-02', from: ['Parcel Point', '速达快递'], kind: 'shipping', net: 23_600 },
  { day: '2026-08-19', from: ['Weber Glazes', '韦伯釉料'], kind: 'material', net: 15_800 },
  { day: '2026-09-04', from: ['Clay House Hansen', '汉森陶土行'], kind: 'material', net: 41_200, delivery: 'L-2207' },
  { day: '2026-09-22', from: ['Kramer Kilns', '克莱默窑炉'], kind: 'repairs', net: 95_000 },
] as const

/** A folder of invoices becomes a table that goes on calculating, and one of them is found to be charged twice. */
export function invoicesWorkbook(language: Language): CaseScript {
  const say = sayIn(language)
  const kinds = say(
    { material: 'Material', energy: 'Energy', shipping: 'Shipping', repairs: 'Repairs' },
    { material: '材料', energy: '能源', shipping: '快递', repairs: '维修' },
  )
  // The tax rate in percent differs by language, and with it each tax and total.
  const rate = say(19, 13)
  const invoices = INVOICES.map((invoice, index) => {
    // Rounded to whole cents, so that sums stay exact: 41,200 at 19 percent gives 7,828 of tax and
    // 49,028 to pay.
    const tax = Math.round((invoice.net * rate) / 100)
    // Year and a counter in steps of 37: the first invoice is 2026-118, the fifth 2026-266.
    const number = `${invoice.day.slice(0, 4)}-${String(118 + 37 * index)}`
    return { ...invoice, number, from: invoice.from[say(0, 1)]!, tax, total: invoice.net + tax }
  })
  const folder = say('Invoices', '发票')
  // The day keeps two invoices of one sender apart, which would otherwise share a key in `files`.
  // The same function names the files and the `read_file` calls, so the paths agree.
  const fileOf = ({ day, from }: (typeof invoices)[number]) => `${folder}/${day} ${from}.txt`
  const textOf = (invoice: (typeof invoices)[number]) =>
    [
      invoice.from,
      `${say('Invoice', '发票')} ${invoice.number}, ${invoice.day}`,
      ...('delivery' in invoice ? [`${say('For delivery', '对应送货单')} ${invoice.delivery}`] : []),
      `${say('Net', '不含税')} ${money(say, invoice.net)}`,
      `${say('VAT', '增值税')} ${rate}% ${money(say, invoice.tax)}`,
      `${say('To pay', '应付')} ${money(say, invoice.total)}`,
    ].join('\n')

  // Cells get bare numbers for the formulas to work on: 41,200 cents become "412.00", where
  // `money` would give "€412".
  const amount = (cents: number) => (cents / 100).toFixed(2)
  // The heading takes row 1, so six invoices fill rows 2 to 7. The total in row 8 must stay
  // outside the ranges that it adds up.
  const last = invoices.length + 1
  const [sheet, overview] = say(['Invoices', 'By kind'], ['发票', '按类别'])
  const file = say('Invoices Q3.xlsx', '第三季度发票.xlsx')
  // Needs at least one row, since the first is the heading and sets the number of columns in the
  // line of dashes below it.
  const table = (rows: readonly (readonly string[])[]) => {
    const [head, ...others] = rows.map((row) => `| ${row.join(' | ')} |`)
    return [head, `|${rows[0]!.map(() => '---|').join('')}`, ...others].join('\n')
  }
  // The first invoice gets `=E2+F2`. On the second sheet, `SUMIF` looks for the label in column A
  // among D2 to D7 of the first and adds the net amounts beside it. Labels and sheet name must
  // therefore be the same text in both places, which is why both come from one variable. Four
  // kinds fill rows 2 to 5, so the total there is `=SUM(B2:B5)`.
  const workbook = `# ${sheet}

${table([
  say(
    ['Date', 'From', 'Number', 'Kind', 'Net', 'VAT', 'To pay'],
    ['日期', '开票方', '发票号', '类别', '不含税', '增值税', '应付'],
  ),
  ...invoices.map(({ day, from, number, kind, net, tax }, index) => [
    day,
    from,
    number,
    kinds[kind],
    amount(net),
    amount(tax),
    `=E${index + 2}+F${index + 2}`,
  ]),
  [say('Total', '合计'), '', '', '', ...['E', 'F', 'G'].map((column) => `=SUM(${column}2:${column}${last})`)],
])}

# ${overview}

${table([
  say(['Kind', 'Net'], ['类别', '不含税']),
  ...Object.values(kinds).map((kind, index) => [
    kind,
    `=SUMIF('${sheet}'!D2:D${last},A${index + 2},'${sheet}'!E2:E${last})`,
  ]),
  [say('Total', '合计'), `=SUM(B2:B${Object.keys(kinds).length + 1})`],
])}
`
  const total = sum(invoices.map((invoice) => invoice.total))
  const material = sum(invoices.filter(({ kind }) => kind === 'material').map(({ net }) => net))
  const net = sum(invoices.map((invoice) => invoice.net))
  // Picks the first and the fifth invoice, the two with the same delivery. The answer relies on
  // these positions, and states the count of six, the delivery and both dates as fixed text. It
  // also calls material the largest item: 98,200 cents against 95,000 for repairs, and 57,000
  // without the fifth invoice.
  const [first, , , , second] = invoices

  return {
    id: `invoices-workbook-${language}`,
    title: say('A folder of invoices becomes a workbook', '把一文件夹发票整理成工作簿'),
    tags: [say('Tables', '表格')],
    folder: say('Ceramics studio', '陶艺工作室'),
    files: Object.fromEntries(invoices.map((invoice) => [fileOf(invoice), `${textOf(invoice)}\n`])),
    request: say(
      'Put the invoices of this quarter into a table, with sums by kind. Is anything wrong with them?',
      '把这个季度的发票整理成表格，并按类别汇总。有没有哪张不对？',
    ),
    turns: [
      [call('list_directory', { path: folder })],
      invoices.map((invoice) => call('read_file', { path: fileOf(invoice) })),
      [
        think(
          say(
            'Both invoices from Hansen name delivery L-2207. That needs a word.',
            '汉森的两张发票写的都是送货单 L-2207，这一点要说明。',
          ),
        ),
        call('write_file', { path: file, content: workbook }),
      ],
      [
        say(
          `**${file}** holds all six invoices: ${money(say, total)} to pay, ${money(say, net)} of it net. The second sheet adds them up by kind, and goes on calculating when you change a figure.

**One of them looks wrong.** ${first!.from} has charged delivery L-2207 twice, on 3 July and on 4 September: ${money(say, second!.total)} each time. Ask them before you pay ${second!.number}.

Material is the largest item, with ${money(say, material)}. Without the second invoice it would be ${money(say, material - second!.net)}.`,
          `**${file}** 包含全部六张发票：应付 ${money(say, total)}，其中不含税 ${money(say, net)}。第二张工作表按类别汇总，改动数字后会自动重新计算。

**有一张看起来不对**。${first!.from}对送货单 L-2207 开了两次票，分别是 7 月 3 日和 9 月 4 日，每次 ${money(say, second!.total)}。支付 ${second!.number} 之前请先问清楚。

材料是最大的一项，共 ${money(say, material)}。去掉第二张发票后是 ${money(say, material - second!.net)}。`,
        ),
      ],
    ],
    cover: { drawing: sheetDrawing() },
  }
}

function sheetDrawing(): string {
  const rows = [30, 44, 58, 72].map((y, index) => {
    // One width for each of the four rows. The right-hand bar is half as wide and ends at x = 170,
    // so a width of 34 starts it at 153. The third row gets the red one.
    const width = [34, 26, 40, 30][index]!
    return `<path stroke="#c9d2cc" d="M64 ${y + 9}h112"/><path stroke="#5b6b62" stroke-width="4" d="M70 ${y + 3}h${width}"/><path stroke="${index === 2 ? '#e0533d' : '#0a6353'}" stroke-width="4" d="M${170 - width / 2} ${y + 3}h${width / 2}"/>`
  })
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 240 108"><path fill="#f4b93c" d="M0 0h240v108H0z"/><path fill="#fbfcfa" d="M56 16h128v92H56z"/>${rows.join('')}</svg>`
}
