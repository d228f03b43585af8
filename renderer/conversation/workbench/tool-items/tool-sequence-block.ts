import type { ToolCallView } from '../../../workbench-surfaces/tool-results/types/calls.ts'

/** A step as a run of steps takes it. */
export interface ToolSequenceBlock {
  /** Stays the same, whatever becomes of the step. */
  readonly id: string
  readonly toolItem: ToolCallView
  /** Counted from 1 in its row. */
  readonly toolStepNumber: number
}
