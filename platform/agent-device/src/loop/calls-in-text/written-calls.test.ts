import { expect, test } from 'vitest'
import { WRITTEN_CALLS } from './written-calls.fixture.ts'
import { writtenCalls } from './written-calls.ts'

const CALL = WRITTEN_CALLS['a marked call']!('write_file', { path: 'a', content: '```\n{}\n```' })
const JSON_CALL = WRITTEN_CALLS['nothing but JSON']!('write_file', { path: 'a' })

test('several calls count together, behind what the model says first', () => {
  const text = `The sign is 5" wide.\n${CALL}\n${CALL}`
  expect(writtenCalls(text, ['write_file'])).toMatchObject({ start: text.indexOf(CALL), calls: [{}, {}] })
})

test('a call in Python keeps all signs of its texts', () => {
  const written = String.raw`[write_file(path='it\'s "a".txt', content="b=(1)\n'c'", is_new=True, size=None)]`
  expect(writtenCalls(written, ['write_file'])?.calls).toMatchObject([
    { name: 'write_file', arguments: { path: 'it\'s "a".txt', content: "b=(1)\n'c'", is_new: true, size: null } },
  ])
})

test.each([
  ['in a fence', `Like this:\n\`\`\`xml\n${CALL}\n\`\`\``],
  ['in a fence that is still open', `Like this:\n\`\`\`xml\n${CALL}`],
  ['in code', `Like this: \`${CALL}\``],
  ['in a quotation', `It says “${CALL}”`],
  ['in a quotation that is still open', `It says "please ${CALL}`],
  ['in a quoted line', `It says:\n> ${CALL}`],
  ['with words behind it', `${CALL}\nThat’s how.`],
  ['without a mark behind words', `Like this:\n${JSON_CALL}`],
  ['of a tool that isn’t there', CALL.replace('write_file', 'format_disk')],
  ['beside one of a tool that isn’t there', `${CALL}${CALL.replace('write_file', 'format_disk')}`],
  ['that broke off', CALL.slice(0, 60)],
  ['that only describes a tool', '{"name":"write_file","description":"Writes","parameters":{"type":"object"}}'],
])('a call %s stays text', (_, text) => {
  expect(writtenCalls(text, ['write_file'])).toBeNull()
})
