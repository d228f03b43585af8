/*
 * Takes the composable through one failed listing with three shared projects, one for each thing a
 * device can do: report a closed sharing, report an active one, or not answer.
 */
import { expect, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import type { SharingStatus } from '../sharing/read-sharing-status.ts'
import { useEndedSharings } from './ended-sharings.ts'

test('while the service is away the device tells which sharings have ended', async () => {
  const failure = ref('')
  const phases: Record<string, SharingStatus['phase']> = { house: 'closed', yard: 'active' }
  const scope = effectScope()
  const ended = scope.run(() =>
    useEndedSharings({
      failure: () => failure.value,
      shared: () => ['house', 'yard', 'attic'].map((workspaceId) => ({ projectId: `${workspaceId}-1`, workspaceId })),
      async readStatus(workspaceId) {
        const phase = phases[workspaceId]
        if (!phase) throw new Error('The device sleeps')
        const pending = { runs: 0, attempts: 0, tools: 0, models: 0 }
        return { workspaceId, projectId: `${workspaceId}-1`, phase, pending }
      },
    }),
  )!
  // The watcher doesn't run at creation, so this change away from '' is what starts the round.
  // Only house ends up in the set: yard is still active, and the error for attic counts as no
  // answer.
  failure.value = 'The service is away'
  await vi.waitFor(() => expect([...ended.value]).toEqual(['house-1']))
  scope.stop()
})
