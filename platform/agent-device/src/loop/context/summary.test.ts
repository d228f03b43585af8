import { expect, test } from 'vitest'
import { askForSummary, readSummary, tellSummary } from './summary.ts'

const before = { facts: ['Bella is a dog', 'It is Monday'], story: 'They met.' }

test.each([
  [
    'as it was asked for',
    '## New facts\n- The code is 12\n\n## Outdated facts\n- 2\n\n## Story\nThey talked.\n\nThey left.',
    { facts: ['Bella is a dog', 'The code is 12'], story: 'They talked.\n\nThey left.' },
  ],
  [
    'in another form',
    '**New facts:**\n* The code is 12\n1. Bella is a dog\n**Outdated facts:** \n- None\nStory: They talked.',
    { facts: ['Bella is a dog', 'It is Monday', 'The code is 12'], story: 'They talked.' },
  ],
  ['without headings', 'They talked.', { facts: before.facts, story: 'They talked.' }],
  [
    'without a story',
    '## New facts\n- The code is 12',
    { facts: [...before.facts, 'The code is 12'], story: 'They met.' },
  ],
  ['without anything', '## New facts\n\n## Story\n', null],
  ['empty', ' \n', null],
])('notes are read %s', (_, answer, summary) => expect(readSummary(answer, before)).toEqual(summary))

test('of too many facts the first and the latest are told, under numbers that stay', () => {
  const facts = Array.from({ length: 1000 }, (_, index) => `Fact number ${index + 1}`)
  const summary = { facts, story: 'x'.repeat(10_000) }
  const told = tellSummary(summary, 2000)
  expect(told.length).toBeLessThan(2500)
  for (const fact of ['Fact number 1\n', 'Fact number 1000\n']) expect(told).toContain(fact)
  const asked = askForSummary(summary, 'They talk.', 2000)
  expect(asked).toContain('\n1000. Fact number 1000\n')
  expect(readSummary('## New facts\n- More\n## Outdated facts\n- 1000', summary)!.facts).toHaveLength(1000)
})
