/*
 * Estimates, without drawing anything, whether value labels fit: along the ring for pies and
 * doughnuts, and within one category's share of the plot for the other kinds.
 */
import { type ChartData, formatValue, type TextLook } from './chart-data.ts'

/** Whether the values that are written into a chart of this size, in pixels, keep clear of each other. */
export function haveValuesRoom(
  { kind, series, categories, stacking, hole }: ChartData,
  { width, height }: { width: number; height: number },
  widthOf: (text: string, look: TextLook) => number,
): boolean {
  const labelled = series.filter(({ labels }) => labels !== undefined)
  if (kind === 'pie' || kind === 'doughnut') {
    const [one] = labelled
    const total = one?.values.reduce<number>((sum, value = 0) => sum + value, 0) ?? 0
    // At 480 × 300 without a hole this is π × 300 × 0.8, about 754 pixels. A hole of 0.5 leaves
    // three quarters of it, about 565.
    const around = Math.PI * Math.min(width, height) * ROUND_PART * (hole > 0 ? (1 + hole) / 2 : 1)
    return (one?.values ?? []).every((value = 0, index, values) => {
      const next = values[(index + 1) % values.length] ?? 0
      // Neighbouring labels lie half of both slices apart, and the modulo pairs the last slice
      // with the first.
      return value === 0 || next === 0 || ((value + next) / 2 / total) * around >= one!.labels!.look.size * LINE
    })
  }
  const slot = ((kind === 'bar' ? height : width) * PLOT_PART) / categories.length
  // Unstacked bars share the slot among the labelled series.
  const besides = stacking === 'none' && kind !== 'line' ? labelled.length : 1
  return labelled.every(({ values, labels }) => {
    const { look, format } = labels!
    const needed = values.map((value) =>
      value === undefined ? 0 : kind === 'bar' ? look.size * LINE : widthOf(formatValue(value, format), look),
    )
    return Math.max(0, ...needed) <= slot / besides
  })
}

const LINE = 1.2
/** What the names beside it leave of a chart. */
const PLOT_PART = 0.95
const ROUND_PART = 0.8
