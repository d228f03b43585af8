import { onScopeDispose, shallowRef, watch } from 'vue'
import type { SharingStatus } from '../sharing/read-sharing-status.ts'

export interface EndedSharingsOptions {
  /** Why the service didn't list the projects the last time, if it didn't. */
  failure(): string
  /** The projects of this device's folders, with the ids under which the agent knows these. */
  shared(): readonly { projectId: string; workspaceId: string }[]
  readStatus(workspaceId: string): Promise<SharingStatus>
}

/**
 * The projects whose sharing this device has ended while the service is away, and can't say so. The service hears of it
 * when it is back.
 */
export function useEndedSharings({ failure, shared, readStatus }: EndedSharingsOptions) {
  const ended = shallowRef<ReadonlySet<string>>(new Set())
  let isOver = false
  onScopeDispose(() => (isOver = true))

  watch(failure, async (error) => {
    if (!error) return
    for (const { projectId, workspaceId } of shared()) {
      // A device that doesn't answer has ended nothing.
      const status = await readStatus(workspaceId).catch(() => undefined)
      if (isOver) return
      const isShared = !status || (status.projectId === projectId && status.phase === 'active')
      if (!isShared) ended.value = new Set([...ended.value, projectId])
    }
  })
  return ended
}
