import { expect, test } from 'vitest'
import { layOutSheet } from './sheet-layout.ts'

test.each<[what: string, rows: string[], hasHeading: boolean, figures: boolean[]]>([
  [
    'amounts with their units',
    ['what,used,cost', 'heat,1.250 MWh,3 Mio. €', 'light,,(1.200)'],
    true,
    [false, true, true],
  ],
  ['a dash for nothing', ['who,paid', 'Ann,12', 'Tom,–', 'Eva,–'], true, [false, true]],
  ['words and dashes', ['who,note', 'Ann,late', 'Tom,–', 'Eva,–'], true, [false, false]],
  ['names with a number', ['host,24h,2026-05', 'a,0.3,1', 'b,0.4,2'], true, [false, true, true]],
  ['days', ['when,who', '3 May,Ann', '12 June,Tom'], true, [false, false]],
  ['no names', ['kitchen,3', 'bath,4'], false, [false, true]],
  ['an empty cell above', ['who,', 'Ann,3'], false, [false, true]],
])('a sheet with %s', (_, lines, hasHeading, figures) => {
  const rows = lines.map((line) => line.split(','))
  expect(layOutSheet(rows, rows[0]!.length)).toMatchObject({ hasHeading, figures })
})
