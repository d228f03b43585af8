/*
 * Edits a text as the editor writes it, and checks that `keepUntouchedBlocks` gives back the
 * original letters of the other blocks.
 */
import { expect, test } from 'vitest'
import { keepUntouchedBlocks } from './untouched-blocks.ts'

/**
 * Both have the same five blocks, which is what lets them be paired by position.
 */
const original = '# Roof\n* slate\n* labour\n\n\nPay *now*.\n___\n* gutters'
const baseline = '# Roof\n\n- slate\n- labour\n\nPay *now*.\n\n***\n\n- gutters\n'

test.each([
  ['nothing', baseline, original],
  ['one block', baseline.replace('now', 'later'), original.replace('now', 'later').replace('.\n', '.\n\n')],
  ['a block less', baseline.replace('Pay *now*.\n\n', ''), original.replace('Pay *now*.\n', '')],
  [
    'a block more, where the text had no blank line',
    baseline.replace('- slate', 'New.\n\n- slate'),
    original.replace('* slate', '\nNew.\n\n* slate'),
  ],
  ['the last block', `${baseline}\nEnd.\n`, `${original}\n\nEnd.\n`],
])('an edit of %s', (_what, edited, expected) => {
  expect(keepUntouchedBlocks(edited, baseline, original)).toBe(expected)
})

// With its original "*" marks the first list would run into "* gutters" as one list. The count of
// blocks would then differ, so the edited text comes back whole.
test('lists that came together stay apart', () => {
  const edited = '- slate\n- labour\n\n* gutters\n'
  expect(keepUntouchedBlocks(edited, baseline, original)).toBe(edited)
})
