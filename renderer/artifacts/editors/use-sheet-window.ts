import { onBeforeUnmount, onMounted, shallowRef, type Ref } from 'vue'

/** The rows and columns that are drawn: those in view, and a few around them. `end` is the first that isn't. */
export interface SheetWindow {
  rows: { start: number; end: number }
  columns: { start: number; end: number }
}

export const ROW_HEIGHT = 30
const ROWS_AROUND = 8
/** Rows come and go together, not with each pixel. */
const ROWS_AT_ONCE = 4
/** Before there is a layout. */
const FIRST_ROWS = 50

export function useSheetWindow(
  scroller: Readonly<Ref<HTMLElement | null>>,
  size: () => { rowCount: number; widths: readonly number[] },
): { shown: Readonly<Ref<SheetWindow>>; update(): void } {
  const shown = shallowRef(measure())

  function measure(): SheetWindow {
    const { rowCount, widths } = size()
    const { clientHeight = 0, clientWidth = 0, scrollTop = 0, scrollLeft = 0 } = scroller.value ?? {}
    if (clientHeight === 0) {
      return { rows: { start: 0, end: Math.min(rowCount, FIRST_ROWS) }, columns: { start: 0, end: widths.length } }
    }
    const top = Math.floor(scrollTop / ROW_HEIGHT / ROWS_AT_ONCE) * ROWS_AT_ONCE
    const first = Math.max(0, top - ROWS_AROUND)
    const count = Math.ceil(clientHeight / ROW_HEIGHT) + 2 * ROWS_AROUND + ROWS_AT_ONCE
    // In Arabic the place is negative.
    const columns = columnsWithin(widths, Math.abs(scrollLeft), clientWidth)
    return { rows: { start: Math.min(first, rowCount), end: Math.min(rowCount, first + count) }, columns }
  }

  function update() {
    const next = measure()
    if (JSON.stringify(next) !== JSON.stringify(shown.value)) shown.value = next
  }

  const observer = new ResizeObserver(update)
  onMounted(() => {
    update()
    observer.observe(scroller.value!)
  })
  onBeforeUnmount(() => observer.disconnect())
  return { shown, update }
}

function columnsWithin(widths: readonly number[], from: number, width: number): SheetWindow['columns'] {
  let position = 0
  let start = 0
  let end = 0
  for (const [column, own] of widths.entries()) {
    if (position + own < from - width / 2) start = column + 1
    if (position < from + 1.5 * width) end = column + 1
    position += own
  }
  return { start, end }
}
