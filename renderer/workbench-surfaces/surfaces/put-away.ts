import type { SurfaceRuntime } from './surface-types.ts'

/** Hides the panel that is shown. One that has failed has nothing to keep, so it is closed. */
export function putAwaySurface(runtime: Pick<SurfaceRuntime, 'snapshot' | 'close' | 'collapse'>): void {
  if (runtime.snapshot.active?.lifecycle === 'error') runtime.close({ discardDirty: true })
  else runtime.collapse()
}
