/*
 * Turns what is clicked in the timeline into navigation, an external page or a panel beside the
 * conversation. Every listener starts its operation and returns at once, and a shared helper takes
 * care of the promise.
 */
import type { Router } from 'vue-router'
import { openExternalUrl } from '../../../shell/support/external-link.ts'
import { isSurfaceKind } from '../../../workbench-surfaces/surfaces/surface-kinds.ts'
import type { SurfaceInput, SurfaceKind } from '../../../workbench-surfaces/surfaces/surface-types.ts'
import type { TimelineBlockListeners } from '../timeline/timeline-events.ts'
import type { Workbench } from './use-workbench.ts'

/** What entries lead to, in the conversation as in the panels beside it. */
export function timelineOpeners({ conversationSurfaces }: Workbench, router: Router): TimelineBlockListeners {
  const open = (kind: SurfaceKind, resourceId?: string, more?: Partial<SurfaceInput>) =>
    follow(conversationSurfaces.openSurface(kind, resourceId, more))
  return {
    openConversation: (id) => follow(router.push(`/workbench/conversations/${id}`)),
    openExternalUrl: (url) => follow(openExternalUrl(url)),
    openSurface({ kind, path, resourceId, resultItemKey }) {
      // The kind comes from an entry and may be unknown here. Such a request is dropped without a
      // word.
      if (!isSurfaceKind(kind)) return
      // Files are known by their path, other surfaces by their resource id.
      open(kind, kind === 'files' ? path : resourceId, resultItemKey ? { payload: { resultItemKey } } : {})
    },
    openActivity: (id) => open('activity', id),
    openArtifact: ({ id }) => open('artifact', id),
    openDiff: ({ id }) => open('diff', id),
    openSubagent: ({ selectedId }) => open('subagent', selectedId),
  }
}

/** The conversation says how it went. */
function follow(operation: Promise<unknown>) {
  // Without this a failed operation would end as an unhandled rejection, as no listener hands its
  // promise on.
  operation.catch(() => {})
}
