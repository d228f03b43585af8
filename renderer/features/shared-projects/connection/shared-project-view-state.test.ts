/*
 * Follows drafts through SharedProjectViewState as they are retained, taken, replaced and finally
 * closed, with stub drafts that have only a number of changes and a spied close.
 */
import { expect, test, vi } from 'vitest'
import type { FileDraft } from '../hosted/drafts/file-draft.ts'
import { SharedProjectViewState } from './shared-project-view-state.ts'

const draftWith = (changes: number) =>
  ({ changes: () => Array.from({ length: changes }), close: vi.fn<() => void>() }) as unknown as FileDraft

test('keeps a draft until somebody takes it, and closes what nobody will', () => {
  const state = new SharedProjectViewState()
  const [first, second, late] = [draftWith(1), draftWith(0), draftWith(2)]
  state.retainFiles({ draft: first })
  expect(state.hasUnpublishedFiles).toBe(true)
  // Once taken, the files are judged by the callback passed here, which says that nothing has
  // changed, although the draft itself has one change.
  expect(state.takeFiles(() => false)?.draft).toBe(first)
  expect(state.hasUnpublishedFiles).toBe(false)
  state.retainFiles({ draft: first })
  state.retainFiles({ draft: second })
  expect(first.close).toHaveBeenCalledOnce()

  state.close()
  expect(second.close).toHaveBeenCalledOnce()
  const requestDigest = new Uint8Array(32).fill(7)
  const record = {
    kind: 'publish_workspace',
    commandId: '',
    contextRevision: '1',
    createdAt: 1,
    requestDigest,
  } as const
  // Retaining after close keeps nothing: the draft is closed and the digest of its record is
  // overwritten with zeros.
  state.retainFiles({ draft: late, source: { kind: 'publication', record } })
  expect(late.close).toHaveBeenCalledOnce()
  expect(requestDigest).toEqual(new Uint8Array(32))
  state.selectTab('files')
  expect(state.tab).toBe('conversation')
})
