import { expect, test } from 'vitest'
import type { ConversationEntry } from '../../domain/entry.ts'
import { approvalView, offersSession } from './approval-view.ts'

const entry = (fields: Partial<ConversationEntry>) =>
  ({ id: 'row', text: 'Go on?', approvalChoices: [], updatedAt: 1, ...fields }) as unknown as ConversationEntry
const say = (key: string, params: object = {}) => [key.split('.').at(-1), ...Object.values(params)].join(' ')

test.each<[string, Partial<ConversationEntry>, object]>([
  [
    'a command speaks for itself',
    { approvalOperation: { detail: 'ls', detailMode: 'code' } },
    { title: 'commandConfirmTitle', description: '', detail: 'ls', detailMode: 'code', severity: 'warning' },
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
])('%s', (_, fields, view) => {
  expect(approvalView(entry(fields), say)).toMatchObject({ id: 'row', ...view })
})

test('leave for longer is offered in any spelling, and only when it was asked for', () => {
  const offers = (...approvalChoices: string[]) => offersSession(entry({ approvalChoices }))
  expect([offers('once', 'ALLOW-SESSION'), offers('Session'), offers('once', 'deny'), offers()]).toEqual([
    true,
    true,
    false,
    false,
  ])
})
