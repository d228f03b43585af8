import { inject, provide, type InjectionKey } from 'vue'
import type { SurfaceKind } from '../../../workbench-surfaces/surfaces/surface-types.ts'
import type { ToolSurfaceTarget } from '../../../workbench-surfaces/tool-results/types/calls.ts'

/** Whether there is a panel for it. What leads nowhere is shown as text, not as a button. */
export type CanOpenSurface = (target: {
  readonly kind: SurfaceKind | ToolSurfaceTarget['kind']
  readonly path?: string
  readonly artifactId?: string
}) => boolean

const CAN_OPEN: InjectionKey<CanOpenSurface> = Symbol('can open surface')

/** Tells everything below the calling component what it can ask for. */
export function provideSurfaceOpening(canOpen: CanOpenSurface): void {
  provide(CAN_OPEN, canOpen)
}

export function useSurfaceOpening(): CanOpenSurface {
  return inject(CAN_OPEN, () => () => false, true)
}
