/*
 * Maps kinds of surface to the panels that show them, and each panel's code is loaded when it is
 * first rendered.
 */
import { type Component, defineAsyncComponent } from 'vue'
import type { SurfaceKind } from '../../../workbench-surfaces/surfaces/surface-types.ts'

/** The panels that there are. Others are neither offered nor opened. */
export const SURFACE_PANELS: Readonly<Partial<Record<SurfaceKind, Component>>> = {
  files: defineAsyncComponent(() => import('../../../workspace-files/WorkbenchFilesSurface.vue')),
  terminal: defineAsyncComponent(() => import('../../../workbench-surfaces/terminal/WorkbenchTerminalSurface.vue')),
}

/**
 * A kind without an entry above gives false, so adding a panel there is enough to allow it.
 */
export function canShowSurface(kind: SurfaceKind): boolean {
  return SURFACE_PANELS[kind] !== undefined
}
