/*
 * Checks the validation of a JSON reply about several workspaces, and the mapping of a single
 * Protobuf summary, which ends in that same validation. Broken shapes and broken outcomes throw
 * different messages, and the cases tell them apart.
 */
import { create } from '@bufbuild/protobuf'
import { WorkspaceCatalogActivitySchema } from '@quillstead/agent-protocol/runtime'
import { describe, expect, it, test } from 'vitest'
import { id, uuid } from './messages.fixture.ts'
import { validateWorkspaceActivity } from './workspace-activity.ts'
import { productWorkspaceActivity } from './workspace-activity-wire.ts'

const RESPONSE = 'Invalid workspace activity response'
const OUTCOME = 'Invalid workspace outcome'

describe('validateWorkspaceActivity', () => {
  // Valid as it stands, with `unread` at the largest uint64, so one more in a case below is too
  // many.
  const activity = (workspace: number, part: object = {}) => ({
    workspace_id: uuid(workspace),
    active_executions: '0',
    action_required: '1',
    unread: '18446744073709551615',
    pending_projections: '0',
    latest_unread_outcome: null,
    ...part,
  })
  const page = (...workspaces: unknown[]) => ({ snapshot_position: '7', workspaces })

  it('answers the very reply', () => {
    const reply = page(activity(1, { latest_unread_outcome: 'failed' }), activity(2))
    // `toBe` asks for the same object, not an equal copy.
    expect(validateWorkspaceActivity(reply, [uuid(1), uuid(2)])).toBe(reply)
  })

  // Workspaces 1 and 2 are asked for, so a missing one and a swapped pair are both refused. Counts
  // must be decimal text, which rules out the number 1.
  test.each([
    [null, RESPONSE],
    [{ snapshot_position: '7' }, RESPONSE],
    [page(activity(1)), RESPONSE],
    [page(activity(2), activity(1)), RESPONSE],
    [page(activity(1), null), RESPONSE],
    [{ ...page(activity(1), activity(2)), snapshot_position: '' }, RESPONSE],
    [page(activity(1), activity(2, { unread: '18446744073709551616' })), RESPONSE],
    [page(activity(1), activity(2, { unread: 1 })), RESPONSE],
    [page(activity(1), activity(2, { unread: '0x10' })), RESPONSE],
    [page(activity(1), activity(2, { latest_unread_outcome: 'running' })), OUTCOME],
  ])('refuses %o', (reply, message) => {
    expect(() => validateWorkspaceActivity(reply, [uuid(1), uuid(2)])).toThrow(new Error(message))
  })
})

describe('productWorkspaceActivity', () => {
  // The part is spread last, so a case can replace the workspace identifier.
  const read = (part: object, workspaceId = uuid(1)) =>
    productWorkspaceActivity(create(WorkspaceCatalogActivitySchema, { workspaceId: id(1), ...part }), workspaceId)

  test.each([
    [
      { unread: 1n, latestUnreadOutcome: 2 },
      { unread: '1', latest_unread_outcome: 'failed' },
    ],
    [{ activeExecutions: 2n ** 64n - 1n }, { active_executions: '18446744073709551615', latest_unread_outcome: null }],
  ])('maps %o', (part, record) => {
    expect(read(part)).toMatchObject({ workspace_id: uuid(1), ...record })
  })

  // Outcome 2 passes above with one unread and fails here with none. An explicit 0 is refused,
  // whereas an absent outcome gives null.
  test.each([
    [{ unread: 0n, latestUnreadOutcome: 2 }, OUTCOME],
    [{ unread: 1n, latestUnreadOutcome: 0 }, OUTCOME],
    [{ unread: 1n, latestUnreadOutcome: 5 }, OUTCOME],
    [{ workspaceId: id(2) }, RESPONSE],
  ])('refuses %o', (part, message) => {
    expect(() => read(part)).toThrow(new Error(message))
  })

  // A missing identifier is mapped to '', which would match the empty one asked for, so the
  // mapping has to refuse that request at the start.
  it('takes nothing for the activity of no workspace', () => {
    expect(() => read({ workspaceId: undefined }, '')).toThrow(new Error(RESPONSE))
  })
})
