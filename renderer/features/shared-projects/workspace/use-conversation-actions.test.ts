/*
 * Checks that a stop refused because the run has changed ends as a notice, while another refusal
 * ends as an error.
 */
import type { ProductProjection } from '@quillstead/types/projection'
import { expect, test, vi } from 'vitest'
import { FAILURE, SharedProjectError } from '../hosted/shared-errors.ts'
import type { SharedCommand } from './shared-commands.ts'
import { useConversationActions } from './use-conversation-actions.ts'

test('whoever stops work that has just ended hears so, and not of a failure', async () => {
  const [run_id, activity_id, principalId] = [crypto.randomUUID(), crypto.randomUUID(), crypto.randomUUID()]
  // Only what stopping reads is filled in; the computed values that need `runs` or `messages` are
  // lazy and aren't touched.
  const snapshot = {
    conversation_id: crypto.randomUUID(),
    active_runs: [{ run_id, activity_id, status: 'running' }],
    activities: [{ activity_id, requested_by_participant_id: principalId }],
  } as unknown as ProductProjection
  const send = vi.fn<(command: SharedCommand) => Promise<'done'>>()
  const actions = useConversationActions({
    snapshot: () => snapshot,
    // A collaborator may stop only their own work, so this id must match the participant who
    // requested the activity.
    membership: () => ({ role: 'collaborator', principalId }),
    commands: { send },
  })
  send.mockRejectedValueOnce(new SharedProjectError(FAILURE.changed))
  expect(await actions.stop()).toBe(true)
  expect([actions.notice.value, actions.error.value]).toEqual(['sharedProject.taskHasEnded', ''])
  // The snapshot still shows the run as running, so the second stop is sent too, and clears the
  // earlier notice first.
  send.mockRejectedValueOnce(new SharedProjectError(FAILURE.notAllowed))
  expect(await actions.stop()).toBe(false)
  expect([actions.notice.value, actions.error.value]).toEqual(['', 'sharedProject.failureNotAllowed'])
})
