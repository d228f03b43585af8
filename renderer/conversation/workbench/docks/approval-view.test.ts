import { expect, test } from 'vitest'
import type { ConversationEntry } from '../../domain/entry.ts'
import { approvalView, offersSession } from './approval-view.ts'

/**
 * The cast lets a case leave out required fields. The empty approvalChoices has to stay among the
 * defaults, because approvalView calls some and reads length on it without a check.
 */
const entry = (fields: Partial<ConversationEntry>) =>
  ({ id: 'row', text: 'Go on?', approvalChoices: [], updatedAt: 1, ...fields }) as unknown as ConversationEntry
/**
 * Gives the last part of the key and then the parameter values, in the order in which the caller
 * wrote them: 'desktop.chat.approval.secretDetail' with { env: 'KEY' } becomes 'secretDetail KEY'.
 * Swapping two parameters in a call therefore changes the expected text.
 */
const say = (key: string, params: object = {}) => [key.split('.').at(-1), ...Object.values(params)].join(' ')

// A row holds the name of the case, the fields that differ from the bare entry, and the part of
// the view that matters. The password has no operation, so its description is the entry's text,
// 'Go on?'. The address passes through URL.parse, which turns the host into its ASCII form and the
// space into %20. The task's detail contains a whole key because describeTask is not handed the
// translator, so say never shortens it.
test.each<[string, Partial<ConversationEntry>, object]>([
  [
    'a command speaks for itself',
    { approvalOperation: { detail: 'ls', detailMode: 'code' } },
    { title: 'commandConfirmTitle', description: '', detail: 'ls', detailMode: 'code', severity: 'warning' },
  ],
  [
    'what a command is for, the agent says itself',
    { approvalOperation: { detail: 'ls', detailMode: 'code', purpose: 'Looks around' } },
    { description: '', detail: 'ls', purpose: 'Looks around' },
  ],
  [
    'a secret names its variable',
    { approvalKind: 'secret', approvalResponseMode: 'secret', approvalInputLabel: 'KEY' },
    { title: 'secretTitle', detail: 'secretDetail KEY', detailMode: 'input', envVar: 'KEY' },
  ],
  [
    'a question is its own title',
    { approvalKind: 'clarify', approvalResponseMode: 'choice', approvalChoices: ['A'] },
    { title: 'Go on?', description: '', detailMode: 'choices', severity: 'info', choices: ['A'] },
  ],
  [
    'a password is critical',
    { approvalKind: 'sudo' },
    { title: 'sudoTitle', description: 'Go on?', severity: 'critical' },
  ],
  [
    'a link shows where it leads, and what else may be read then',
    {
      text: '/etc/shadow',
      approvalChoices: ['once', 'session', 'deny'],
      approvalOperation: { tool: 'read_file', detail: '{"path":"notes.txt"}', detailMode: 'code' },
      approvalLeave: { question: 'readOutside', lasting: { for: 'files', names: ['/etc'] } },
    },
    { title: 'readOutside', detail: '/etc/shadow', lastingLabel: 'files /etc', lastingNote: 'files /etc' },
  ],
  [
    'a file that is written through a link shows both',
    {
      text: '/etc/hosts',
      approvalOperation: { tool: 'write_file', detail: '{"path":"a","content":"b"}', detailMode: 'code' },
      approvalLeave: { question: 'changeOutside' },
    },
    { description: 'changeOutside /etc/hosts', detail: '{"path":"a","content":"b"}' },
  ],
  [
    'an address is shown as its site gets it',
    {
      approvalOperation: { tool: 'web_fetch', detail: '{}', detailMode: 'code' },
      approvalLeave: { question: 'openPage', address: 'https://Bücher.test/a b' },
    },
    { title: 'openPage', detail: 'https://xn--bcher-kva.test/a%20b', detailMode: 'address' },
  ],
  [
    'a picture that costs money names who gets it, and for what',
    {
      text: 'A hill',
      approvalChoices: ['once', 'session', 'deny'],
      approvalOperation: { tool: 'image_generation_tool', detail: '{}', detailMode: 'code' },
      approvalLeave: {
        question: 'makePicture',
        paidTo: 'flux (pictures.test)',
        lasting: { for: 'pictures', names: ['flux (pictures.test)'] },
      },
    },
    {
      title: 'makePicture',
      description: 'makePicture flux (pictures.test)',
      detail: 'A hill',
      lastingLabel: 'pictures flux (pictures.test)',
    },
  ],
  [
    'a task says when it runs in the words of the page',
    {
      text: 'News\ncron 0 8 * * *\n\nWrite them',
      approvalOperation: { tool: 'schedules_create', detail: '{}', detailMode: 'code' },
      approvalLeave: {
        question: 'setUpTask',
        task: { name: 'News', instruction: 'Write them', schedule: { kind: 'every', everyMs: 3_600_000 } },
      },
    },
    { title: 'setUpTask', detail: 'News\ndesktop.automation.scheduleLabel.hour\n\nWrite them' },
  ],
  [
    'a tool goes by its own name, and nothing turns it around',
    {
      approvalTitle: 'Use read of mail?',
      approvalChoices: ['session'],
      approvalOperation: { tool: 'mcp__mail__read', detail: '{}', detailMode: 'code' },
      approvalLeave: { question: 'useTool', lasting: { for: 'reading', names: ['read', '\u202Edaer'] } },
    },
    { title: 'useTool mail read', lastingNote: 'reading read, ⟨U+202E⟩daer' },
  ],
])('%s', (_, fields, view) => {
  // toMatchObject ignores fields that a row doesn't name, so a new field in the view breaks no
  // case. The id is 'row' because no case sets approvalId and the view falls back to the entry's
  // own id.
  expect(approvalView(entry(fields), say)).toMatchObject({ id: 'row', ...view })
})

test('leave for longer is offered in any spelling, and only when it was asked for', () => {
  // The choices are spread into an array, so a call without arguments tests the empty list, which
  // offers nothing.
  const offers = (...approvalChoices: string[]) => offersSession(entry({ approvalChoices }))
  expect([offers('once', 'ALLOW-SESSION'), offers('Session'), offers('once', 'deny'), offers()]).toEqual([
    true,
    true,
    false,
    false,
  ])
})
