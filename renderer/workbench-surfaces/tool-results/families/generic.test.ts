/*
 * Feeds made-up tool answers to the families for generic, search, memory, file, skill, question
 * and page results, and compares the blocks that come back. A call made by aCall carries the
 * tool's name and arguments, while the answer is passed separately, sometimes wrapped in data.
 * Null means that a family leaves the tool or the shape of its answer to others, which differs
 * from an answer with little to show. Where toMatchObject is used, only the named members are
 * compared, though the length of a list still counts.
 */
import { beforeAll, expect, test } from 'vitest'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { aCall } from '../tool-call.fixture.ts'
import { clarifyBlocks } from './clarify.ts'
import { fileToolBlocks } from './file-tools.ts'
import { genericEntryItem } from './generic-rows.ts'
import { buildGenericResultSections, genericResultRows } from './generic-sections.ts'
import { memoryToolBlocks } from './memory.ts'
import { fileSearchBlocks, webSearchBlocks } from './searches.ts'
import { skillToolBlocks } from './skills.ts'
import { webDocumentBlocks } from './web-documents.ts'

// The labels expected below are English words, so the locale has to be set before the first test
// builds a block.
beforeAll(() => setInterfaceLocale('en-US'))

// Known by name, but with no presentation of its own.
const known = aCall('list_conversation_mailbox', { name: 'files_list@1' })

test('any answer of a known tool is laid out', () => {
  const answer = {
    found: 'true',
    state: 'Ready',
    a: { b: { c: 1, d: { e: 2 } } },
    note: 'x'.repeat(241),
    tracks: Array.from({ length: 50 }, (_, id) => ({ id: `${id}`, name: 'Song', type: 'mp3', year: 1999 })),
    message: 'Hello',
    summary: 'Hello',
  }
  // Null becomes an empty list here, so a refusal fails in the comparisons below instead of
  // throwing while the parts are taken out.
  const [rows, tracks, ...texts] = buildGenericResultSections(known, { data: answer }) ?? []
  // The exact comparison also proves what is absent: a.b.c lies three keys deep and gets a row,
  // a.b.d.e lies four deep and gets none, and the note of 241 characters is not a row either.
  expect(rows).toEqual({
    kind: 'keyValues',
    rows: [
      { key: 'found', label: 'Search', value: 'Not found' },
      { key: 'state', label: 'Status', value: 'Ready', tone: 'success' },
      { key: 'a.b.c', label: 'A b c', value: '1' },
    ],
  })
  // The count keeps the full 50 although the items stop at 40.
  expect(tracks).toMatchObject({
    title: 'Tracks',
    count: 50,
    items: { length: 40, 1: { meta: ['Identifier: 1', 'Year: 1999'] } },
  })
  // Message and summary say the same, so one document remains, titled after message. The long note
  // does not turn up here either.
  expect(texts).toEqual([{ kind: 'document', title: 'Message', content: 'Hello' }])
  // An empty answer of a known tool still says that it is done.
  expect(buildGenericResultSections(known, {})).toEqual([{ kind: 'text', text: 'Done', tone: 'success' }])
  // Twenty members give sixteen rows, the limit for one record.
  expect(genericResultRows(Object.fromEntries(Array.from({ length: 20 }, (_, key) => [`k${key}`, 1])))).toHaveLength(16)
  // The same answer is refused here because of the tool's name, not because of its shape.
  expect(buildGenericResultSections(aCall('edit_file'), answer)).toBeNull()
  expect(buildGenericResultSections(aCall('who_knows'), answer)).toBeNull()
})

test('searches show what they have found, and leave other lists to others', () => {
  const search = aCall('web_search', { arguments: { q: 'roof' } })
  const result = { title: 'Roofs', link: 'https://a.test', sitelinks: [{ title: 'a', link: 'b' }, { title: 'c' }] }
  // Of three results the empty one is dropped, so the total is 2. The one with only a snippet has
  // no link or title, so index 1 supplies both the key result-1 and the title Result 2. A sitelink
  // without a link is dropped too.
  expect(webSearchBlocks(search, { data: { organic: [result, { snippet: 'only' }, {}], query: 'roof' } })).toEqual([
    {
      kind: 'searchResults',
      query: 'roof',
      total: 2,
      items: [
        { key: 'https://a.test', title: 'Roofs', url: 'https://a.test', sitelinks: [{ title: 'a', url: 'b' }] },
        { key: 'result-1', title: 'Result 2', snippet: 'only' },
      ],
    },
  ])
  expect(webSearchBlocks(search, {})).toMatchObject([{ items: [], emptyTextKey: 'noSearchResults' }])
  // Plain text is read line by line: the blank line is skipped and " b" is trimmed. The query
  // comes from the argument q of the call.
  expect(webSearchBlocks(search, 'a\n\n b')).toMatchObject([
    { total: 2, query: 'roof', items: [{ title: 'a' }, { title: 'b' }] },
  ])
  // A list under memories is refused even for a search tool, which lets the memory family go on
  // with its own list.
  expect(webSearchBlocks(search, { memories: [1] })).toBeNull()
  expect(webSearchBlocks(search, { success: false })).toBeNull()
  expect(webSearchBlocks(aCall('fetch'), 'a')).toBeNull()
  expect(fileSearchBlocks(aCall('search'), ['a.md', { file: 'b.md', line_number: 3, text: 'x' }])).toMatchObject([
    { count: 2, items: [{ title: 'a.md' }, { title: 'b.md', subtitle: 'L3', body: 'x' }] },
  ])
})

test('memories show in a list with a count', () => {
  // The total is shown even when it is 0, while the entry list is left out.
  const count = { key: 'count', label: 'Total', labelKey: 'total', value: '0' }
  expect(memoryToolBlocks(aCall('memory'), {})).toEqual([{ kind: 'keyValues', rows: [count] }])
  expect(memoryToolBlocks(aCall('memory.search@1'), { memories: [{ name: 'm' }, 'n'] })).toMatchObject([
    { kind: 'entryList', items: [{ title: 'm' }, { key: 'memory-1', title: 'n' }] },
    { rows: [{ value: '2' }] },
  ])
})

test('files of other tools are read and written as well', () => {
  const read = (value: unknown) => fileToolBlocks(aCall('read', { arguments: { path: 'a.md' } }), value)
  // Three lines from number 10 on would reach 12, but the file ends at 11, so the third is cut
  // off.
  const lines = read({ content: 'a\nb\nc', line_start: 10, total_lines: 11 })
  expect(lines).toMatchObject([{ path: 'a.md', lines: [{ number: 10, text: 'a' }, { number: 11 }] }])
  // The number before each line is taken away first. What remains joins into valid JSON and is
  // laid out as a record.
  expect(read('1|{"summary":\n2|"x"}')).toMatchObject([{ kind: 'keyValues' }, { kind: 'structured' }])
  // Zero bytes and a false success are values to show, not gaps.
  expect(
    fileToolBlocks(aCall('device.workspace.file.write@2'), { path: 'a', bytes_written: 0, success: false }),
  ).toMatchObject([
    { rows: [{ value: 'a' }, { labelKey: 'bytesWritten', value: '0' }, { value: 'false', tone: 'error' }] },
  ])
  expect(fileToolBlocks(aCall('edit_file'), { path: 'a' })).toBeNull()
})

test('skills, questions and pages show what they say', () => {
  const skills = { skills: ['a', { name: 'b', category: 'c', skill_dir: '/s' }, {}], hint: 'More' }
  expect(skillToolBlocks(aCall('skills.list@1'), skills)).toEqual([
    {
      kind: 'entryList',
      titleKey: 'skills',
      count: 2,
      items: [
        { key: 'skill-0', title: 'a' },
        { key: 'b', title: 'b', subtitle: 'c', meta: ['/s'] },
      ],
    },
    { kind: 'text', text: 'More', tone: 'muted' },
  ])
  // The leading space of the content has to survive, as it belongs to the document.
  expect(skillToolBlocks(aCall('skill_view'), { name: 'b', tags: ['x', 'y'], content: ' # B' })).toMatchObject([
    { rows: [{ value: 'b' }, { value: 'x, y' }] },
    { kind: 'document', title: 'b', content: ' # B' },
  ])
  expect(
    clarifyBlocks(aCall('clarify'), { question: 'Which?', choices: ['a', { label: 'b', help: 'h' }] }),
  ).toMatchObject([{ text: 'Which?' }, { titleKey: 'choices', items: [{ title: 'a' }, { title: 'b', body: 'h' }] }])
  const page = { url: 'https://a.test', status: 200, title: 'A', content: 'Text' }
  expect(webDocumentBlocks(aCall('web.fetch@1'), page)).toMatchObject([{ title: 'A', content: 'Text', url: page.url }])
  expect(webDocumentBlocks(aCall('fetch_page'), { content: 'Text' })).toBeNull()
  // map hands over the index as well, from which the keys entry-0 and entry-1 are made.
  expect([' a ', { text: 'b' }, {}, 1].map(genericEntryItem)).toEqual([
    { key: 'entry-0', title: 'a' },
    { key: 'entry-1', title: 'b' },
    undefined,
    undefined,
  ])
})
