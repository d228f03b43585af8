import type { EditableParts } from '@quillstead/office-package/editable-parts'
import type { Setting } from '../deck/lay-paragraphs.ts'

/** Where a slide lies, and what its tables, charts and pictures are made of. */
export interface VisualSetting extends Setting {
  parts: EditableParts
  path: string
  pictures: ReadonlyMap<string, Uint8Array>
  /** Of the slides, in points. */
  size: { width: number; height: number }
}
