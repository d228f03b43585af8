/*
 * Checks how draftRows merges the entries a draft deletes with the files still there, in name,
 * depth and order.
 */
import { create } from '@bufbuild/protobuf'
import { WorkspaceTreeEntrySchema } from '@quillstead/agent-protocol/hosted_workspace'
import { expect, test } from 'vitest'
import { draftRows } from './draft-rows.ts'

const entry = (relativePath: string, kind: 'file' | 'directory' = 'file') =>
  create(WorkspaceTreeEntrySchema, { relativePath, node: { case: kind, value: {} } })

test('what a draft deletes stays among its files, so that nobody publishes that unseen', () => {
  const [notes, plan] = [entry('notes', 'directory'), entry('notes/plan.md')]
  const deleted = [notes, plan].map((before) => ({ path: before.relativePath, kind: 'deleted' as const, before }))
  // The rooms go in with 10 before 9 and come out with 9 first, so numbers in names count by
  // value, not character by character.
  const rows = draftRows([entry('rooms 10'), entry('rooms 9')], new Set(['notes']), deleted)
  expect(rows.map(({ name, depth, change }) => [name, depth, change])).toEqual([
    ['notes', 0, 'deleted'],
    ['plan.md', 1, 'deleted'],
    ['rooms 9', 0, undefined],
    ['rooms 10', 0, undefined],
  ])
})
