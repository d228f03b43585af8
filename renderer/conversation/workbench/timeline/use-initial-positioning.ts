/*
 * Jumps to the newest content when a viewport appears, then compares a signature of the rows and
 * the view's height frame by frame. Once it has stayed the same for long enough, with nothing
 * loading and the view at the end, the loop stops and onSettled is called. Calling begin starts it
 * over, and cancel ends it without that call.
 */
import { onScopeDispose, readonly, ref, watch } from 'vue'
import { isEntryInProgress } from '../../domain/status-tests.ts'
import type { TimelineRow } from '../../projections/timeline-rows.ts'
import { FOLLOW_LATEST_THRESHOLD, type TimelineScroll } from './scroll-state.ts'

export interface InitialPositioningOptions {
  loading(): boolean
  loadingOlder(): boolean
  rows(): readonly TimelineRow[]
  /** The view has come to rest at the newest content. */
  onSettled(): void
}

const STABLE_FRAMES = 4

/** Begins a conversation at its newest content, and tells when texts and pictures have found their places there. */
export function useInitialPositioning(scroll: TimelineScroll, options: InitialPositioningOptions) {
  const { viewport, metrics, measurementRevision, distanceToLatest } = scroll
  const isPending = ref(true)
  let stableFrames = 0
  let signature = ''
  let frame: number | undefined

  watch(viewport, (element) => element && begin(), { flush: 'post' })
  onScopeDispose(cancel)

  function begin(): void {
    cancel()
    // Has to follow cancel, which sets it to false.
    isPending.value = true
    scroll.toLatest('auto')
    frame = requestAnimationFrame(compareFrames)
  }

  /** The user goes elsewhere. */
  function cancel(): void {
    isPending.value = false
    stableFrames = 0
    signature = ''
    if (frame !== undefined) cancelAnimationFrame(frame)
    frame = undefined
  }

  function compareFrames(): void {
    const next = signatureOf()
    const isStable = next === signature && !options.loading() && !options.loadingOlder()
    // One differing frame starts the count again. The first never matches the empty signature, so
    // settling takes five frames at least.
    stableFrames = isStable && distanceToLatest.value <= FOLLOW_LATEST_THRESHOLD ? stableFrames + 1 : 0
    signature = next
    if (stableFrames < STABLE_FRAMES) {
      frame = requestAnimationFrame(compareFrames)
      return
    }
    // Comes first, so that isPending is already false in onSettled and a begin called from there
    // isn't undone.
    cancel()
    options.onSettled()
  }

  function signatureOf(): string {
    const rows = options.rows()
    const last = rows.at(-1)
    const parts = [rows.length, rows[0]?.id, last?.id, viewport.value?.clientHeight]
    // An answer that grows would never come to rest.
    if (last && !isEntryInProgress(last.status, last.runStatus)) {
      parts.push(last.updatedAt, measurementRevision.value, Math.round(metrics.totalSize))
    }
    return parts.join(':')
  }

  return { isPending: readonly(isPending), begin, cancel }
}
