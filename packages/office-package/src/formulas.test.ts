/*
 * Checks how formulas move between cells and how they change between the typed and the stored
 * form. Texts in quotes, names of sheets and brackets hold decoys that look like references or
 * functions and must come through unchanged.
 */
import { expect, test } from 'vitest'
import { moveFormula, storedFormula, typedFormula } from './formulas.ts'

test.each([
  ['A1+$B$2*C$3-$D4', 'C2+$B$2*E$3-$D5'],
  ['SUM(A:A,$B:B,1:1,$2:$2,B2:C9)', 'SUM(C:C,$B:D,2:2,$2:$2,D3:E10)'],
  [`'Q1 A1'!B2&"A1 ""B1"""&Q1!Z1`, `'Q1 A1'!D3&"A1 ""B1"""&Q1!AB2`],
  [
    'LOG10(A1)+[1]Sheet1!A1+Sales[[#This Row],[Q1]]+1E5+Rate2.A1',
    'LOG10(C2)+[1]Sheet1!C2+Sales[[#This Row],[Q1]]+1E5+Rate2.A1',
  ],
])('%s moves by one row and two columns', (formula, moved) => expect(moveFormula(formula, 1, 2)).toBe(moved))

// `net`, `f` and `x` get `_xlpm.` wherever they occur, since the formula itself defines them.
test.each([
  ['xlookup(1,A1:A2,"SORT("&B1)', '_xlfn.XLOOKUP(1,A1:A2,"SORT("&B1)'],
  ['SUM(FILTER(A1:A3,A1:A3>1))', 'SUM(_xlfn._xlws.FILTER(A1:A3,A1:A3>1))'],
  [
    'LET(net,B2,f,LAMBDA(x,x*Vat),f(net)+Vat)',
    '_xlfn.LET(_xlpm.net,B2,_xlpm.f,_xlfn.LAMBDA(_xlpm.x,_xlpm.x*Vat),_xlpm.f(_xlpm.net)+Vat)',
  ],
  ["SUM('LET(a'!A1,Sort!B2)", "SUM('LET(a'!A1,Sort!B2)"],
])('%s is stored with the prefixes of newer functions', (typed, stored) => {
  // `Vat` is passed as a name of the workbook, which keeps it from being taken for one of the
  // formula's own.
  expect(storedFormula(typed, ['Vat'])).toBe(stored)
  // Case is ignored on the way back, because `xlookup` is stored as `XLOOKUP`.
  expect(typedFormula(stored).toLowerCase()).toBe(typed.toLowerCase())
})

test.each([
  ['SUM(B2#)+@A1&"@A1#"', 'SUM(_xlfn.ANCHORARRAY(B2))+A1&"@A1#"'],
  ["SUM('My @ sheet'!$B$2#)", "SUM(_xlfn.ANCHORARRAY('My @ sheet'!$B$2))"],
  ['Sales[@Amount]*Sales[@[Tax rate]]', 'Sales[[#This Row],[Amount]]*Sales[[#This Row],[Tax rate]]'],
  ['SUM(Sales[@[Q1]:[Q4]])+ROWS(Sales[@])', 'SUM(Sales[[#This Row],[Q1]:[Q4]])+ROWS(Sales[#This Row])'],
])('%s is stored in full', (typed, stored) => expect(storedFormula(typed)).toBe(stored))
