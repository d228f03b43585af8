import type { EditableParts } from '@quillstead/office-package/editable-parts'
import type { Setting } from '../deck/lay-paragraphs.ts'
import type { ChartCell } from './chart-values.ts'

/** Where a slide lies, and what its tables, charts and pictures are made of. */
export interface VisualSetting extends Setting {
  parts: EditableParts
  path: string
  pictures: ReadonlyMap<string, Uint8Array>
  /** Of the slides, in points. */
  size: { width: number; height: number }
  /** For each changed chart, by its path, what its workbook has to learn. Nothing when workbooks can't be changed. */
  changedCharts: Map<string, readonly ChartCell[]> | undefined
}
