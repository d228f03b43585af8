/*
 * Tests how the file families turn answers into blocks and into the short detail beside a step,
 * for workspace files, attachments, conversation files and skill files. Calls come from the aCall
 * fixture, with single fields replaced where a case needs it. Much of the checking is about edges:
 * empty files, cut results, running or failed calls, and the difference between null and an empty
 * list.
 */
import { beforeAll, expect, test } from 'vitest'
import { setInterfaceLocale } from '../../../shell/text/i18n.ts'
import { aCall } from '../tool-call.fixture.ts'
import type { ToolCallView } from '../types/calls.ts'
import { conversationFileToolDetail, projectFileResultBlocks } from './conversation-files.ts'
import { skillResourceDetail, skillResourceLabel, skillResourceResultBlocks } from './skill-resources.ts'
import { numberedLines, workspaceFileResultBlocks, workspaceFileToolDetail } from './workspace-files.ts'

// The expected texts below are English, so the locale must be set before any test runs.
beforeAll(() => setInterfaceLocale('en-US'))

/**
 * Spread over a call to make it unfinished; both fields are set so that they agree.
 */
const running: Partial<ToolCallView> = { phase: 'running', executionStatus: 'running' }
/**
 * The muted text block in which remarks and empty results are expected.
 */
const note = (text: unknown) => ({ kind: 'text', text, tone: 'muted' })

test('a read file shows its lines, by the numbers they have there', () => {
  // The content holds three lines, since '\r\n' is one break and the empty line counts. Starting
  // at 4 they are 4, 5 and 6, which agrees with line_end.
  const result = { path: 'notes.md', content: 'a\r\n\nb', line_start: 4, line_end: 6, total_lines: 9 }
  const call = aCall('device.workspace.file.read@3', { result, arguments: { path: 'notes.md' } })
  // The key joins the number and the position, as in 'line-4-0'.
  const lines = [4, 5, 6].map((number, index) => ({
    key: `line-${number}-${index}`,
    number,
    text: ['a', '', 'b'][index],
  }))
  const block = { kind: 'fileContent', titleKey: 'fileContent', path: 'notes.md', lines }
  expect(workspaceFileResultBlocks(call, result)).toEqual([block])
  expect(workspaceFileResultBlocks(call, { ...result, line_end: 7 })).toEqual([block, note(expect.any(String))])
  expect(workspaceFileToolDetail(call)).toBe('notes.md · L4–6')

  const picture = { path: 'a.png', media_type: 'image/png', byte_length: 12 }
  // An answer without text and a failed call give null, while an empty file gives an empty list:
  // it was read, but has no lines to show.
  expect(workspaceFileResultBlocks(call, picture)).toBeNull()
  expect(workspaceFileResultBlocks({ ...call, error: true }, result)).toBeNull()
  expect(workspaceFileResultBlocks(call, { ...result, content: '', total_lines: 0 })).toEqual([])
})

// Each row has the tool, added arguments, the result, changed call fields and the detail. While
// running, only the start asked for is known, hence 'from L10'; equal start and end show one
// number; an end of 0 before a start of 1 means an empty file; and a failed call shows no count.
test.each<[string, object, object, Partial<ToolCallView>, string]>([
  ['read_file', { line_start: 10 }, {}, running, 'a.md · from L10'],
  ['read_file', {}, { line_start: 10, line_end: 10 }, {}, 'a.md · L10'],
  ['read_file', {}, { content: '', line_start: 1, line_end: 0, total_lines: 0 }, {}, 'a.md · Empty file'],
  ['search_files', { pattern: 'roof' }, { matches: [1, 2, 3], scan_truncated: true }, {}, 'roof · 3 matches · not all'],
  ['device.workspace.file.find@2', { glob: '*.md' }, { files: [1] }, {}, '*.md · 1 item'],
  ['list_directory', {}, { entries: [] }, { error: true }, 'a.md'],
])('%s with %j and %j says “%s” beside it', (name, args, result, fields, detail) => {
  // Each call has the path 'a.md', so the rows with a pattern or a glob also prove that these win
  // over the path.
  expect(workspaceFileToolDetail(aCall(name, { arguments: { path: 'a.md', ...args }, result, ...fields }))).toBe(detail)
})

test('found lines show with their neighbours, and open their file', () => {
  const match = { path: 'a.md', line_number: 2, text: 'roof', text_truncated: true }
  const neighbours = { before: [{ line_number: 1, text: 'the' }], after: [{ line_number: 3, text: '' }] }
  // The second match has an empty path and must vanish from both the items and the count, while
  // each of the two flags adds its own remark.
  const result = { matches: [{ ...match, ...neighbours }, { path: '' }], scan_truncated: true, skipped_files: 1 }
  expect(workspaceFileResultBlocks(aCall('search_files'), result)).toEqual([
    {
      kind: 'entryList',
      titleKey: 'searchResults',
      count: 1,
      items: [
        {
          key: 'a.md:2:0',
          title: 'a.md',
          subtitle: 'L2',
          body: '1  the\n2  roof\n3  ',
          meta: ['Line cut short'],
          fileTarget: { kind: 'files', path: 'a.md', line: 2, sourceToolCallId: 'tool-call' },
        },
      ],
    },
    note('Not everything has been searched.'),
    note('Some files weren’t searched.'),
  ])
  const folder = { path: 'src', kind: 'directory' }
  // A folder has no line, so 0 stands in the line's place in the key 'src:0:0'.
  expect(workspaceFileResultBlocks(aCall('list_directory'), { entries: [folder] })).toMatchObject([
    { titleKey: 'entries', items: [{ key: 'src:0:0', title: 'src' }] },
  ])
  expect(workspaceFileResultBlocks(aCall('search_files'), { matches: [] })).toEqual([note('No search results found')])
  // An empty 'matches' is a search that found nothing; an answer without that member isn't
  // recognised and gives null.
  expect(workspaceFileResultBlocks(aCall('search_files'), { results: [] })).toBeNull()
})

test('attachments show what was read and found in them, too', () => {
  // The id is in the arguments only, so the link to a found line has to take it from the call and
  // not from the match.
  const attachment = { arguments: { attachment_id: 'c1', pattern: 'roof' } }
  const read = aCall('conversation.attachment.read@1', {
    ...attachment,
    result: { name: 'Offer.pdf', content: 'a', line_start: 1, line_end: 1, total_lines: 1 },
  })
  // The name in the answer stands where a path would be, both beside the step and above the lines.
  expect(workspaceFileToolDetail(read)).toBe('Offer.pdf · L1')
  expect(workspaceFileResultBlocks(read, read.result)).toMatchObject([{ kind: 'fileContent', path: 'Offer.pdf' }])
  const match = { path: 'Offer.pdf', line_number: 2, text: 'roof', before: [], after: [] }
  expect(
    workspaceFileResultBlocks(aCall('conversation.attachment.search@1', attachment), { matches: [match] }),
  ).toMatchObject([{ items: [{ fileTarget: { kind: 'files', runtimeContentId: 'c1', title: 'Offer.pdf', line: 2 } }] }])
})

test('numbers that stand before lines are taken over unless the first one is known', () => {
  const textsOf = (...read: Parameters<typeof numberedLines>) =>
    numberedLines(...read).map(({ number, text }) => [number, text])
  // Numbers before '|' or ':' are taken off the text, and the space after them stays. The third
  // line has none and gets its position, 3. The last line break adds no empty line.
  expect(textsOf(' 7| a\n8:b\nc\n')).toEqual([
    [7, ' a'],
    [8, 'b'],
    [3, 'c'],
  ])
  // A given start, even 0, turns this off: '1|a' stays whole, and counting begins at 1.
  expect(textsOf('1|a\nb', 0)).toEqual([
    [1, '1|a'],
    [2, 'b'],
  ])
  // A total of 5 from a start of 5 leaves room for one line, so 'b' is dropped.
  expect(textsOf('a\nb', 5, 5)).toEqual([[5, 'a']])
  // No more than 400 lines are kept, here out of 500.
  expect(numberedLines('a\n'.repeat(500))).toHaveLength(400)
})

// The blocks are matched in part, so {} stands for a block whose content doesn't matter, though
// the number of blocks does. The availability 'constructor' must not pick up a member that objects
// inherit. Of 45 entries 40 are shown, yet the count stays 45. A search that doesn't say it is
// complete gets a remark.
test.each<[string, object, unknown[]]>([
  [
    'files.read@2',
    { view: { text: 'a', entry: { name: 'Plan.docx' } } },
    [{ kind: 'document', title: 'Plan.docx', content: 'a' }],
  ],
  [
    'files.read@2',
    { view: { text: 'a', representation: 'unsupported' } },
    [note('This kind of file can’t be read as text.')],
  ],
  [
    'files.inspect@2',
    { name: 'a', is_directory: true, availability: 'draft' },
    [{ rows: [{ value: 'a' }, { value: 'Folder' }, { value: 'Draft' }] }],
  ],
  ['files.inspect@2', { availability: 'constructor' }, [{ rows: [{ value: 'File' }] }]],
  ['files.list@2', { entries: Array(45).fill({ name: 'a' }) }, [{ count: 45, items: { length: 40 } }, {}]],
  ['files.list@2', { entries: [] }, [note('There are no files on this page.')]],
  ['files.search@2', { hits: [{ name: 'a', excerpt: 'b' }], complete: true }, [{ items: [{ title: 'a', body: 'b' }] }]],
  ['files.search@2', { hits: [] }, [{}, note('Some files aren’t in the results yet.')]],
])('%s that answers %j shows %j', (name, result, blocks) => {
  const call = aCall(name)
  // The answer is wrapped twice here, to prove that it is found within 'result' and 'data'.
  expect(projectFileResultBlocks(call, { result: { data: result } })).toMatchObject(blocks)
  // A running call gives an empty list and not null, even with an answer at hand.
  expect(projectFileResultBlocks({ ...call, ...running }, result)).toEqual([])
})

test('a long file is cut visibly', () => {
  // One character over the limit of 16,000 is enough for a cut, and the remark must come with it.
  const [block, remark] = projectFileResultBlocks(aCall('files.read@2'), { view: { text: 'a'.repeat(16_001) } }) ?? []
  expect(block).toMatchObject({ content: 'a'.repeat(16_000) })
  expect(remark).toEqual(note('This is only a part of the file.'))
})

test('files of a conversation are named beside the step', () => {
  const native = { source: { kind: 'native', path: 'a/b.md' } }
  const detailOf = (name: string, fields: Partial<ToolCallView>) => conversationFileToolDetail(aCall(name, fields))
  expect(detailOf('files.read@2', { arguments: { file_ref: native } })).toBe('a/b.md')
  expect(detailOf('files.search@2', { arguments: { query: 'roof' } })).toBe('roof')
  // The next_cursor is what adds 'more to come'; the two entries make up the count.
  expect(
    detailOf('files.list@2', { arguments: { scope: 'project' }, result: { entries: [1, 2], next_cursor: 'c' } }),
  ).toBe('Project files · 2 items · more to come')
})

test('files of a skill show as what they are', () => {
  const call = aCall('skills.resource.read@1', { arguments: { path: 'run.SH' } })
  // The answer has no path, so the one asked for decides the language, and the case of its ending
  // doesn't matter.
  expect(skillResourceResultBlocks(call, { text: 'ls' })).toEqual([{ kind: 'code', language: 'bash', text: 'ls' }])
  expect(skillResourceResultBlocks(call, { path: 'A.MD', text: '# A' })).toEqual([
    { kind: 'document', title: 'A.MD', content: '# A' },
  ])
  expect(skillResourceResultBlocks(call, { data: { text: '' } })).toEqual([note('This file is empty.')])
  expect([skillResourceLabel(call), skillResourceDetail(call)]).toEqual(['Read file of skill', 'run.SH'])

  // The entry without a path can't be shown but still counts: three files, two items.
  const resources = [{ path: 'a' }, {}, { path: 'b' }]
  const listing = aCall('skills_resource_read', { result: { resources } })
  expect(skillResourceResultBlocks(listing, { resources })).toMatchObject([
    { count: 3, items: [{ title: 'a' }, { title: 'b' }] },
  ])
  expect([skillResourceLabel(listing), skillResourceDetail(listing)]).toEqual([
    'List files of skill',
    '3 files of the skill',
  ])
  // While the call runs there is no detail, although the listing is already in the call.
  expect(skillResourceDetail({ ...listing, ...running })).toBe('')
})
