import type { SurfaceInstance, SurfaceLifecycle } from './surface-types.ts'

export type SurfaceEventType = 'open' | 'activate' | 'suspend' | 'begin-close' | 'close' | 'fail' | 'retry'

export interface SurfaceTransition {
  readonly type: SurfaceEventType
  readonly now: number
  /** Of a failure. */
  readonly error?: string
}

/** The panel after the event. Throws when the event can't happen to it. */
export function transitionSurface(instance: SurfaceInstance, { type, now, error }: SurfaceTransition): SurfaceInstance {
  if (!SURFACE_TRANSITIONS[instance.lifecycle].includes(type)) {
    throw new Error(`Invalid Surface transition: ${instance.lifecycle} -> ${type}`)
  }
  const { error: _before, ...others } = instance
  const next = { ...others, lifecycle: TARGETS[type], updatedAt: now }
  return type === 'fail' ? { ...next, error: error || 'Surface unavailable' } : next
}

export const SURFACE_TRANSITIONS: Readonly<Record<SurfaceLifecycle, readonly SurfaceEventType[]>> = {
  closed: ['open'],
  opening: ['activate', 'close', 'fail'],
  active: ['begin-close', 'fail', 'suspend'],
  suspended: ['activate', 'begin-close', 'fail'],
  error: ['begin-close', 'close', 'retry'],
  closing: ['close', 'fail'],
}

const TARGETS: Readonly<Record<SurfaceEventType, SurfaceLifecycle>> = {
  open: 'opening',
  retry: 'opening',
  activate: 'active',
  suspend: 'suspended',
  'begin-close': 'closing',
  close: 'closed',
  fail: 'error',
}
