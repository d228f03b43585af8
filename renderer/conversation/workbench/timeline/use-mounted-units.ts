import { computed, onMounted, onScopeDispose, shallowRef, type Ref } from 'vue'
import type { TimelineRowUnit } from './row-units.ts'
import type { TimelineScroll } from './scroll-state.ts'

export interface MountedUnit {
  readonly unit: TimelineRowUnit
  /** From the top of the rows, in pixels. */
  readonly offset: number
}

/** How far above and below the view rows are drawn. */
const OVERSCAN_PIXELS = 700

/** The units in and near the view, and those that the user holds: an engine forgets focus and selection with the element. */
export function useMountedUnits(scroll: TimelineScroll, units: Ref<readonly TimelineRowUnit[]>) {
  const { viewport, metrics, scrollOffset, viewportSize, measurementRevision } = scroll
  const heldIds = shallowRef<readonly string[]>([])

  const mounted = computed<readonly MountedUnit[]>((before) => {
    void measurementRevision.value
    const window = metrics.buildWindow(scrollOffset.value, viewportSize.value, OVERSCAN_PIXELS)
    const held = heldIds.value
      .map((id) => metrics.indexOf(id))
      .filter((index) => index !== undefined)
      .filter((index) => index < window.startIndex || index >= window.endIndex)
    // In the order of the list, or elements would be moved about and lose what they are held for.
    const items = [...window.items, ...held.map((index) => metrics.itemAt(index))].sort((a, b) => a.index - b.index)
    const next = items.flatMap(({ index, offset }) => {
      const unit = units.value[index]
      return unit ? [{ unit, offset }] : []
    })
    return before && areSame(before, next) ? before : next
  })

  function findHeld(): void {
    const { anchorNode = null, focusNode = null, isCollapsed = true } = getSelection() ?? {}
    const nodes = [document.activeElement, ...(isCollapsed ? [] : [anchorNode, focusNode])]
    const ids = new Set(nodes.flatMap((node) => unitIdOf(node) ?? []))
    if (ids.size !== heldIds.value.length || heldIds.value.some((id) => !ids.has(id))) heldIds.value = [...ids]
  }

  function unitIdOf(node: Node | null): string | undefined {
    if (!node || !viewport.value?.contains(node)) return undefined
    const element = node instanceof Element ? node : node.parentElement
    return element?.closest<HTMLElement>('[data-timeline-entry-id]')?.dataset.timelineEntryId
  }

  const EVENTS = ['selectionchange', 'focusin', 'focusout'] as const
  onMounted(() => {
    for (const event of EVENTS) document.addEventListener(event, findHeld)
  })
  onScopeDispose(() => {
    for (const event of EVENTS) document.removeEventListener(event, findHeld)
  })

  return { mounted }
}

function areSame(left: readonly MountedUnit[], right: readonly MountedUnit[]): boolean {
  return (
    left.length === right.length &&
    left.every(({ unit, offset }, index) => unit === right[index]!.unit && offset === right[index]!.offset)
  )
}
