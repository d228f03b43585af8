import { expect, test } from 'vitest'
import { type ComposerFacts, composerGrowthRatio, deriveComposerState } from './composer-state.ts'
import { mentionSections } from './mention-options.ts'
import { mentionQueryAt, stripMentionToken } from './mention-text.ts'
import { pastedFiles } from './pasted-files.ts'

test.each<[string, Partial<ComposerFacts>, (string | undefined)[]]>([
  ['nothing', {}, ['empty', 'empty', 'send']],
  ['text', { draft: 'Hi' }, ['drafting', undefined, 'send']],
  ['a text for nobody', { draft: 'Hi', lacksRecipient: true }, ['drafting', 'no_recipient', 'send']],
  ['a file', { attachments: [{ status: 'ready' }] }, ['ready', undefined, 'send']],
  ['a file for a goal', { attachments: [{ status: 'ready' }], submitRequiresText: true }, ['empty', 'empty', 'send']],
  [
    'a file on its way',
    { draft: 'Hi', attachments: [{ status: 'queued' }] },
    ['uploading', 'attachment_pending', 'prepareAttachment'],
  ],
  ['a failed file', { draft: 'Hi', attachments: [{ status: 'failed' }] }, ['failed', 'attachment_failed', 'resend']],
  ['a failed send', { draft: 'Hi', operation: 'failed' }, ['failed', undefined, 'resend']],
  ['a failed send without text', { operation: 'failed' }, ['failed', 'empty', 'resend']],
  ['a run', { draft: 'Hi', operation: 'streaming' }, ['streaming', 'active_run', 'send']],
  ['no connection', { draft: 'Hi', operation: 'offline' }, ['offline', 'offline', 'waitingNetwork']],
  ['no permission to write', { operation: 'offline', disabled: true }, ['disabled', 'disabled', 'send']],
])('says what can be done with %s', (_name, facts, expected) => {
  const state = deriveComposerState({ draft: '', attachments: [], operation: 'idle', ...facts })
  expect([state.kind, state.submitBlockReason, state.submitLabelKey]).toEqual(expected)
  expect([state.canSubmit, state.canStop]).toEqual([expected[1] === undefined, facts.operation === 'streaming'])
})

test('grows from one line on', () => {
  expect([20, 42, 90, 138, 220].map(composerGrowthRatio)).toEqual([0, 0, 0.5, 1, 1])
})

test.each([
  ['Make @', 6, '', 'Make ', 5],
  ['@go on', 3, 'go', ' on', 0],
  ['One\n@go', 7, 'go', 'One\n', 4],
  ['mara@home', 9, undefined, 'mara@home', 9],
  ['@two words', 10, undefined, '@two words', 10],
  ['@@', 2, undefined, '@@', 2],
])('finds the mention in %j at %i', (text, cursor, query, draft, start) => {
  expect(mentionQueryAt(text, cursor)).toBe(query)
  expect(stripMentionToken(text, cursor)).toEqual({ draft, cursor: start })
})

test('offers first what begins with the written letters', () => {
  const optionOf = (label: string, kind: string) => ({ id: label, label, description: '', kind, selected: false })
  const skills = [optionOf('Terminal', 'plugin'), optionOf('Othello', 'skill'), optionOf('Hello World', 'skill')]
  const offered = (query?: string) =>
    mentionSections(['goal'], skills, query).map(({ options }) => options.map(({ label }) => label))
  expect(offered('hel').slice(0, 1)).toEqual([['Hello World', 'Othello']])
  expect(offered('').slice(1)).toEqual([['Terminal'], ['Othello', 'Hello World']])
})

test('gives pasted files without a name one that says what they are', () => {
  const files = ['image/png', 'image/jpeg', ''].map((type) => new File(['x'], ' ', { type, lastModified: 5 }))
  files.push(new File(['x'], 'plan.pdf'))
  const list = files as unknown as FileList
  const named = pastedFiles({ files: list, items: [] as unknown as DataTransferItemList }, 7)
  expect(named.map(({ name }) => name)).toEqual([
    'clipboard-image-7-1.png',
    'clipboard-image-7-2.jpg',
    'clipboard-file-7-3.bin',
    'plan.pdf',
  ])
  expect([named[0]?.type, named[0]?.lastModified]).toEqual(['image/png', 5])
})
