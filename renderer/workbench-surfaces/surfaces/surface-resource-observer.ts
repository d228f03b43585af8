import type { SurfaceInstance, SurfaceKind } from './surface-types.ts'

/** Their resource is an activity. */
export const RESOURCE_BOUND_SURFACE_KINDS: readonly SurfaceKind[] = [
  'activity',
  'async-result',
  'mission-graph',
  'subagent',
]

export interface SurfaceResourceObserver {
  /** The activity is the one that the panel shows; there is none while the conversation hasn't come yet. */
  observe(instance: SurfaceInstance | undefined, activityId: string | undefined, hasConversation: boolean): void
}

/** Tells once when the activity of the panel shown has gone. One that was never there may still come. */
export function createSurfaceResourceObserver(onGone: (instance: SurfaceInstance) => void): SurfaceResourceObserver {
  let seen = ''
  return {
    observe(instance, activityId, hasConversation) {
      const resourceId = instance?.input.resourceId
      if (!instance || !resourceId || !RESOURCE_BOUND_SURFACE_KINDS.includes(instance.kind)) {
        seen = ''
        return
      }
      if (!hasConversation) return
      const key = `${instance.id}::${resourceId}`
      if (activityId === resourceId) {
        seen = key
      } else if (seen === key) {
        seen = ''
        onGone(instance)
      }
    },
  }
}
