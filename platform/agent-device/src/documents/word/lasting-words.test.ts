/*
 * Checks edits of Word documents from outside: a paragraph's XML is built from small pieces,
 * zipped as the only part of a file, edited with one replacement, and unzipped again. The
 * expectations look at the raw XML, since they are about the signs around the words as much as the
 * words themselves. Nothing is shared between the tests.
 */
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate'
import { expect, test } from 'vitest'
import { editWord } from './word-edit.ts'

const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`
const sign = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`
const field = (code: string, result: string) =>
  `${sign('begin')}<w:r><w:instrText>${code}</w:instrText></w:r>${sign('separate')}${run(result)}${sign('end')}`
const control = (properties: string, text: string) =>
  `<w:sdt><w:sdtPr><w:id w:val="1"/>${properties}</w:sdtPr><w:sdtContent>${run(text)}</w:sdtContent></w:sdt>`
const box = (text: string) => `<w:txbxContent><w:p>${run(text)}</w:p></w:txbxContent>`

/**
 * The paragraph is put in as raw XML, so it may also close its own paragraph and open another one,
 * as the test with the table does.
 */
async function change(paragraph: string, old: string, replacement: string): Promise<string> {
  const body = `<w:document xmlns:w="w"><w:body><w:p>${paragraph}</w:p></w:body></w:document>`
  const file = zipSync({ 'word/document.xml': strToU8(body) })
  const { bytes } = await editWord(file, { old, new: replacement, all: false })
  return strFromU8(unzipSync(bytes)['word/document.xml']!)
}

test.each([
  ['the date of the day', field(' DATE \\@ "d MMMM" ', '3 May'), /fldChar|instrText/],
  ['a simple field', `<w:fldSimple w:instr=" TITLE ">${run('3 May')}</w:fldSimple>`, /fldSimple/],
  ['a property of the document', control('<w:dataBinding w:xpath="/"/>', '3 May'), /dataBinding/],
  ['a hint what to write', control('<w:showingPlcHdr/>', '3 May'), /showingPlcHdr/],
  [
    'a box for older programs',
    `<w:r><mc:AlternateContent xmlns:mc="m"><mc:Choice>${box('3 May')}</mc:Choice><mc:Fallback>${box('3 May')}</mc:Fallback></mc:AlternateContent></w:r>`,
    /3 May/,
  ],
])('no program puts back what stood in %s', async (_, content, putsBack) => {
  // An edit beside the filled-in place has to leave it as it is; only the second edit, within its
  // words, may remove what would restore them. For the box the pattern is the old text itself, so
  // the new words must have reached both forms.
  expect(await change(run('On ') + content, 'On ', 'From ')).toMatch(putsBack)
  const changed = await change(run('On ') + content, '3 May', '4 May')
  expect(changed).toContain('4 May')
  expect(changed).not.toMatch(putsBack)
})

test('links, lists of contents and page numbers stay what they are', async () => {
  expect(await change(field(' HYPERLINK "https://a.example" ', 'Our shop'), 'shop', 'store')).toContain('HYPERLINK')
  const footer = run('Page ') + field(' PAGE ', '1')
  expect(await change(footer, 'Page', 'Sheet')).toContain(' PAGE ')
  // The 1 is the result of the PAGE field, and a 2 would be left in its place, so the edit is
  // refused.
  await expect(change(footer, '1', '2')).rejects.toThrow('count the pages themselves')
})

test('rows that somebody has deleted are gone for the agent, too', async () => {
  const row = (text: string, properties = '') => `<w:tr>${properties}<w:tc><w:p>${run(text)}</w:p></w:tc><w:tc/></w:tr>`
  // The deleted row lies between the two others, yet the old passage goes straight from “one” to
  // “two”.
  const table = `${row('one')}${row('', '<w:trPr><w:del w:id="1"/></w:trPr>')}${row('two')}`
  expect(await change(`</w:p><w:tbl>${table}</w:tbl><w:p>`, 'one | \ntwo', 'one | \n2')).toContain('>2<')
})

test('what stands in the code of a field is neither read nor changed', async () => {
  // A whole field stands within the code of the outer one, before its separating sign. The outer
  // field therefore keeps its signs although its result changes from “Mr” to “Ms”.
  const code = `${field(' MERGEFIELD sex ', 'm')}<w:r><w:instrText> = "m" "Mr" "Ms" </w:instrText></w:r>`
  const decides = `${sign('begin')}${code}${sign('separate')}${run('Mr')}${sign('end')}`
  expect(await change(decides + run(' Smith'), 'Mr Smith', 'Ms Smith')).toContain(
    `${code}${sign('separate')}<w:r><w:t xml:space="preserve">Ms</w:t></w:r>`,
  )
})
