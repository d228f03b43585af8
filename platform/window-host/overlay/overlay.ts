import type { HostOverlay, OverlayOptions } from '../../../shell/host/desktop-host.ts'

export function createOverlay(_options: OverlayOptions): HostOverlay {
  const error = new Error('This system lets nobody draw over its screens')
  throw Object.assign(error, { code: 'CAPABILITY_UNAVAILABLE' })
}
