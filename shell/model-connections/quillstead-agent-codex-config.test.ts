/*
 * Runs raw Codex settings through their normalizers and pins which ones come out as given, which
 * give way to the fallback and which become null.
 */
import { expect, test } from 'vitest'
import {
  normalizeCodexApprovalPolicy,
  normalizeCodexReasoningEffort,
  normalizeCodexSandboxMode,
  normalizeCodexSortOrder,
} from './quillstead-agent-codex-config.ts'

test.each([
  [normalizeCodexSandboxMode(' workspace-write '), 'workspace-write'],
  [normalizeCodexSandboxMode('Workspace-Write', 'read-only'), 'read-only'],
  [normalizeCodexSandboxMode('Workspace-Write'), null],
  [normalizeCodexApprovalPolicy('sometimes', 'never'), 'never'],
  [normalizeCodexApprovalPolicy('sometimes', 'seldom'), null],
  [normalizeCodexReasoningEffort('  ', ' high '), 'high'],
  [normalizeCodexReasoningEffort(undefined), null],
])('%j is %j', (normalized, expected) => {
  expect(normalized).toBe(expected)
})

// '2.5' and '+3' don't match the digits pattern, so they take the fallback 7; null and ' ' are
// blank and give null in spite of it. The fallback '7' is text, not an integer, and doesn't count.
test.each([
  [3, 7, 3],
  [' 3 ', 7, 3],
  ['-12', 7, -12],
  ['2.5', 7, 7],
  ['+3', 7, 7],
  [2.5, 7, 7],
  [[3], 7, 7],
  [null, 7, null],
  [' ', 7, null],
  [undefined, 7, 7],
  [undefined, '7', null],
])('the sort order %j, or else %j, is %j', (value, fallback, expected) => {
  expect(normalizeCodexSortOrder(value, fallback)).toBe(expected)
})
