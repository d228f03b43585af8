import type { SurfaceAction, SurfaceRuntime } from '../../renderer/workbench-surfaces/surfaces/surface-types.ts'

/** What the page of these tests offers them, of the panel that it shows last. */
export interface PanelPageControls {
  runtime: SurfaceRuntime
  /** What the panel has asked for. */
  actions: SurfaceAction[]
  /** Fills the panel of a sub-agent with so many finished calls and an answer that grows with each step. */
  growAnswer(step: number, calls: number, resultSize: number): void
}

declare global {
  interface Window {
    panels: PanelPageControls
  }
}
