/*
 * Measures the viewport element from mounting until the scope is disposed, and clears leftovers
 * out of the view whenever the graph changes in a way that matters to it.
 */
import { onMounted, onScopeDispose, ref, type Ref, watch } from 'vue'
import type { MissionGraph } from '../../conversation/projections/mission-graph.ts'
import { dropGone, type MissionView } from './stored-view.ts'

/** Keeps the view in step with the graph, and knows how large the viewport is. */
export function useFrameTracker(
  graph: () => MissionGraph | undefined,
  view: MissionView,
  viewportElement: Readonly<Ref<HTMLElement | null>>,
) {
  const viewport = ref({ width: 0, height: 0 })
  const observer = new ResizeObserver(([entry]) => {
    const { width, height } = entry!.contentRect
    viewport.value = { width, height }
  })
  onMounted(() => observer.observe(viewportElement.value!))
  onScopeDispose(() => observer.disconnect())

  // A string compares by value, so a new graph object with the same ids, statuses and
  // expandability does not set off the watcher.
  const signature = () => {
    const { frames = [], nodes = [] } = graph() ?? {}
    return JSON.stringify([
      frames.map(({ id }) => id),
      nodes.map(({ id, expandable, status }) => [id, expandable, status]),
    ])
  }
  // Runs once at setup too, for a view restored from storage; without a graph nothing is dropped.
  watch(signature, () => void (graph() && dropGone(view, graph()!)), { immediate: true })

  return { viewport }
}
